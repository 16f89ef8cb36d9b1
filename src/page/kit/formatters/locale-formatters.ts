// The platform's formatters for the active locale, each made once and thrown away when the locale changes.
import {
  type ActiveLocale,
  accent,
  activeLocale,
  type InterfaceLocale,
  type Locale,
  PSEUDO_CLOSE,
  PSEUDO_LOCALE,
  PSEUDO_OPEN,
} from '@orvane/shared';

export interface LocaleFormatters {
  readonly version: number;
  readonly ui: InterfaceLocale;
  /** The language tag for dates, times and lists. English lists have their own. */
  readonly tag: string;
  readonly numberTag: string;
  readonly collation: string;
  readonly numbers: Map<string, Intl.NumberFormat>;
  /** Date formatters in local time. They are only good for the time zone in `zone`. */
  readonly dates: Map<string, Intl.DateTimeFormat>;
  readonly utc: Map<string, Intl.DateTimeFormat>;
  readonly lists: Map<string, Intl.ListFormat>;
  zone: string;
  collator: Intl.Collator | null;
  percent: { readonly prefix: string; readonly suffix: string } | null;
  /** The separator of a plain list, once it was needed. */
  plain: string | null;
}

let record: LocaleFormatters | null = null;

export function current(): LocaleFormatters {
  const active = activeLocale();
  if (record === null || record.version !== active.version) record = formattersFor(active);
  return record;
}

function formattersFor({ version, ui, data, system }: ActiveLocale): LocaleFormatters {
  return {
    version,
    ui,
    tag: formatTagFor(ui, system),
    numberTag: numberTagFor(ui),
    collation: collationTagFor(data),
    numbers: new Map(),
    dates: new Map(),
    utc: new Map(),
    lists: new Map(),
    zone: '',
    collator: null,
    percent: null,
    plain: null,
  };
}

/** An English interface writes dates like the system's own English, with the day before the month in Britain. */
function formatTagFor(ui: InterfaceLocale, system: readonly string[]): string {
  if (ui === PSEUDO_LOCALE) return 'en-US';
  if (ui !== 'en') return ui;
  return system.map(englishTag).find((tag) => tag !== null) ?? 'en-US';
}

function englishTag(entry: string): string | null {
  try {
    const locale = new Intl.Locale(entry.trim().replaceAll('_', '-'));
    return locale.language === 'en' ? locale.baseName : null;
  } catch {
    return null;
  }
}

/**
 * English numbers are always written as in `en-US`: 1,234.5, even where the system's English would write 1 234,5. So
 * are those of the pseudo-locale.
 */
function numberTagFor(ui: InterfaceLocale): string {
  return ui === 'en' || ui === PSEUDO_LOCALE ? 'en-US' : ui;
}

/**
 * Names are sorted by the rules of the data language, in which they are written, whatever the interface language is.
 * The code of that language is a tag as it stands.
 */
function collationTagFor(data: Locale): string {
  return data;
}

/** Gives a text from the platform's formatters accents under the pseudo-locale, like the texts of the catalogs. */
export function pseudoWords(text: string): string {
  if (current().ui !== PSEUDO_LOCALE || !/[A-Za-z]/.test(text)) return text;
  return PSEUDO_OPEN + accent(text) + PSEUDO_CLOSE;
}
