// The languages of the game data and of the interface, and which interface language a player sees.

/** The languages in which the game data names things. */
export const LOCALES = ['en', 'ko', 'ja', 'zh-CN', 'zh-TW', 'th', 'id', 'vi'] as const;
export type Locale = (typeof LOCALES)[number];

/** The languages in which the interface has texts. */
const UI_LOCALES = ['en', 'ko', 'ja', 'zh-CN', 'zh-TW'] as const;
export type UiLocale = (typeof UI_LOCALES)[number];

/** Accented English that shows which texts bypass the catalogs; only a launch option sets it. */
export const PSEUDO_LOCALE = 'en-XA';
export type InterfaceLocale = UiLocale | typeof PSEUDO_LOCALE;

/** A draft is shown only to a player who asked for draft translations. */
export const UI_LOCALE_STATUS: Readonly<Record<UiLocale, 'released' | 'draft'>> = {
  en: 'released',
  ko: 'draft',
  ja: 'draft',
  'zh-CN': 'draft',
  'zh-TW': 'draft',
};

export function isLocale(tag: string): tag is Locale {
  return (LOCALES as readonly string[]).includes(tag);
}

export function isUiLocale(tag: string): tag is UiLocale {
  return (UI_LOCALES as readonly string[]).includes(tag);
}

/** The interface language: the override if there is one, else the data language if it has a translation to show. */
export function uiLocaleFor(
  data: Locale,
  { override = null, drafts }: { override?: InterfaceLocale | null; drafts: boolean },
): InterfaceLocale {
  if (override !== null) return override;
  return isUiLocale(data) && (drafts || UI_LOCALE_STATUS[data] === 'released') ? data : 'en';
}
