// What all languages take from the English catalog: the list of message keys, and Orvane's own words for game terms.
import { EN } from './en.ts';

type Namespace = keyof typeof EN;
export const NAMESPACES = Object.keys(EN) as Namespace[];

type KeysOf<N> = N extends Namespace ? `${N}.${keyof (typeof EN)[N] & string}` : never;

/** A namespace, a dot and a key. Game terms are left out: the page looks them up in the game data first. */
export type MessageKey = KeysOf<Exclude<Namespace, 'term'>>;

/**
 * The rest of the keys that begin alike: "manual" for "capture.start.manual" within "capture.start". `Key` is never
 * given: TypeScript looks at each key by itself only where the keys are a parameter.
 */
export type KeyWithin<Start extends string, Key = MessageKey> = Key extends `${Start}.${infer Rest}`
  ? Rest
  : never;

/** Game-term id to the English word that the program prefers to the game data's. */
export const TERM_OVERRIDES: Readonly<Record<string, string>> = EN.term;
