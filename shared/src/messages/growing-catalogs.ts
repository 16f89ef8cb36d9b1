// Message catalogs for the page: English is there at once, and a translation is fetched when it is needed.
import type { UiLocale } from '../app/locales.ts';
import type { Catalog, Catalogs } from './core.ts';
import { EN } from './en.ts';

interface GrowingCatalogs {
  /** The catalogs so far. A translation that is not fetched yet is an empty table, and its texts appear in English. */
  readonly catalogs: Catalogs;
  /** Fetches a translation, unless it is there already. After a failure it can be called again. */
  fetch(locale: UiLocale): Promise<void>;
}

const TRANSLATIONS: Readonly<Record<Exclude<UiLocale, 'en'>, () => Promise<Catalog>>> = {
  ja: async () => (await import('./ja.ts')).JA,
  ko: async () => (await import('./ko.ts')).KO,
  'zh-CN': async () => (await import('./zh-cn.ts')).ZH_CN,
  'zh-TW': async () => (await import('./zh-tw.ts')).ZH_TW,
};

export function growingCatalogs(): GrowingCatalogs {
  const catalogs: Record<UiLocale, Catalog> = { en: EN, ja: {}, ko: {}, 'zh-CN': {}, 'zh-TW': {} };
  return {
    catalogs,
    async fetch(locale) {
      if (locale !== 'en') catalogs[locale] = await TRANSLATIONS[locale]();
    },
  };
}
