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
  /** Of dates, clocks and, outside English, lists. */
  readonly tag: string;
  readonly numberTag: string;
  readonly collation: string;
  readonly numbers: Map<string, Intl.NumberFormat>;
  /** Of dates in local time, for the time zone that `zone` tells. */
  readonly dates: Map<string, Intl.DateTimeFormat>;
  readonly utc: Map<string, Intl.DateTimeFormat>;
  readonly lists: Map<string, Intl.ListFormat>;
  zone: string;
  collator: Intl.Collator | null;
  percent: { readonly prefix: string; readonly suffix: string } | null;
  /** What separates the items of a plain list. */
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

/** An English interface writes dates as the system's own English does: day before month in Britain. */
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
 * English figures are those of `en-US`, whatever the system's English: 1,234.5, and not 1 234,5 as in South Africa. The
 * pseudo-locale has no forms of its own.
 */
function numberTagFor(ui: InterfaceLocale): string {
  return ui === 'en' || ui === PSEUDO_LOCALE ? 'en-US' : ui;
}

/**
 * The rule beside the other two: names sort as their own language sorts them, whatever the interface speaks. That
 * language's name is the tag already.
 */
function collationTagFor(data: Locale): string {
  return data;
}

/** Words that the platform made, accented under the pseudo-locale like every text of the catalogs. */
export function pseudoWords(text: string): string {
  if (current().ui !== PSEUDO_LOCALE || !/[A-Za-z]/.test(text)) return text;
  return PSEUDO_OPEN + accent(text) + PSEUDO_CLOSE;
}
