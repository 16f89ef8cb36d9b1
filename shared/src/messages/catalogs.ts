// All message catalogs, loaded at once: for the main process, which reads them from the disk.
import type { Catalogs } from './core.ts';
import { EN } from './en.ts';
import { JA } from './ja.ts';
import { KO } from './ko.ts';
import { ZH_CN } from './zh-cn.ts';
import { ZH_TW } from './zh-tw.ts';

export const MESSAGES: Catalogs = { en: EN, ja: JA, ko: KO, 'zh-CN': ZH_CN, 'zh-TW': ZH_TW };
