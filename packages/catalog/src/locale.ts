// The languages of the game data: which one a language tag means, and which text of an entry is shown.
import { languageOfTag } from '@orvane/base';

/** The languages in which the game data names things. */
export const CATALOG_LOCALES = ['en', 'ko', 'ja', 'zh-CN', 'zh-TW', 'th', 'id', 'vi'] as const;
export type CatalogLocale = (typeof CATALOG_LOCALES)[number];

export const DEFAULT_LOCALE: CatalogLocale = 'en';

/** The game's own words by language. A missing, null or empty one is no text. */
export type LocalizedText = Readonly<Partial<Record<CatalogLocale, string | null>>>;

/** Each Chinese script stands in for the other. */
const OTHER_CHINESE: Readonly<Partial<Record<CatalogLocale, CatalogLocale>>> = {
  'zh-CN': 'zh-TW',
  'zh-TW': 'zh-CN',
};

function isCatalogLocale(tag: string): tag is CatalogLocale {
  return (CATALOG_LOCALES as readonly string[]).includes(tag);
}

/** The data language that a system's or a player's language tag means. */
export function normalizeLocale(tag: string | null | undefined): CatalogLocale {
  const language = languageOfTag(tag ?? '');
  return isCatalogLocale(language) ? language : DEFAULT_LOCALE;
}

/** The text in the language, else in the other Chinese script, else in English. */
export function pick(text: LocalizedText | null | undefined, locale: CatalogLocale): string | null {
  const other = OTHER_CHINESE[locale];
  return textIn(text, locale) ?? (other ? textIn(text, other) : null) ?? textIn(text, 'en');
}

/** The text in exactly that language. Nobody has checked the texts of a data pack, so it may be anything. */
export function textIn(text: LocalizedText | null | undefined, locale: CatalogLocale): string | null {
  const own: unknown = text?.[locale];
  return typeof own === 'string' && own !== '' ? own : null;
}
