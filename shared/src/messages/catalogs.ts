// All message catalogs, and the type of a key that the English one holds.
import type { Catalogs } from './core.ts';
import { EN } from './en.ts';
import { JA } from './ja.ts';
import { KO } from './ko.ts';
import { ZH_CN } from './zh-cn.ts';
import { ZH_TW } from './zh-tw.ts';

export const MESSAGES: Catalogs = { en: EN, ja: JA, ko: KO, 'zh-CN': ZH_CN, 'zh-TW': ZH_TW };

export type Namespace = keyof typeof EN;
export const NAMESPACES = Object.keys(EN) as Namespace[];

type KeysOf<N extends Namespace> = `${N}.${keyof (typeof EN)[N] & string}`;

/** A namespace, a dot and a key. Game terms are no messages: the page takes them from the game data first. */
export type MessageKey = { [N in Exclude<Namespace, 'term'>]: KeysOf<N> }[Exclude<Namespace, 'term'>];

/** Game-term id to the English word that the program prefers to the game data's. */
export const TERM_OVERRIDES: Readonly<Record<string, string>> = EN.term;
