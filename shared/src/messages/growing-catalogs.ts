// Message catalogs for a process that is downloaded: English at once, a translation when it is asked for.
import type { UiLocale } from '../app/locales.ts';
import type { Catalog, Catalogs } from './core.ts';
import { EN } from './en.ts';

interface GrowingCatalogs {
  /** What is there so far; a translation that has not come yet is an empty table, and English stands in. */
  readonly catalogs: Catalogs;
  /** Fetches a translation once; a failed try may be repeated. */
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
