// Message catalogs for the page: English is there at once, and a translation is fetched when it is needed.
import type { UiLocale } from '../app/locales.ts';
import type { Catalog, Catalogs } from './core.ts';
import { EN } from './en.ts';

const TRANSLATIONS: Readonly<Record<Exclude<UiLocale, 'en'>, () => Promise<Catalog>>> = {
  ja: async () => (await import('./ja.ts')).JA,
  ko: async () => (await import('./ko.ts')).KO,
  'zh-CN': async () => (await import('./zh-cn.ts')).ZH_CN,
  'zh-TW': async () => (await import('./zh-tw.ts')).ZH_TW,
};

const catalogs: Record<UiLocale, Catalog> = { en: EN, ja: {}, ko: {}, 'zh-CN': {}, 'zh-TW': {} };

/** The catalogs so far. A translation that is not fetched yet is an empty table, and its texts appear in English. */
export const growingCatalogs: Catalogs = catalogs;

/** Fetches a translation, unless it is there already. After a failure it can be called again. */
export async function fetchCatalog(locale: UiLocale): Promise<void> {
  if (locale !== 'en') catalogs[locale] = await TRANSLATIONS[locale]();
}
