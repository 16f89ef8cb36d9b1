// What the English catalog settles for all languages: which messages there are, and the program's own game terms.
import { EN } from './en.ts';

type Namespace = keyof typeof EN;
export const NAMESPACES = Object.keys(EN) as Namespace[];

type KeysOf<N> = N extends Namespace ? `${N}.${keyof (typeof EN)[N] & string}` : never;

/** A namespace, a dot and a key. Game terms are no messages: the page takes them from the game data first. */
export type MessageKey = KeysOf<Exclude<Namespace, 'term'>>;

/** What stands behind a namespace in the keys that have it: "manual" for "capture.start.manual" within "capture.start". */
export type KeyWithin<Namespace extends string, Key = MessageKey> = Key extends `${Namespace}.${infer Rest}`
  ? Rest
  : never;

/** Game-term id to the English word that the program prefers to the game data's. */
export const TERM_OVERRIDES: Readonly<Record<string, string>> = EN.term;
