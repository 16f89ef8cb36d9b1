// Words for the codes of enumerations. A new code that has no word yet is shown as it is.
import type { CodedParams, MessageKey } from '@orvane/shared';
import { has, t } from '../messages.tsx';

type EnumGroup = Extract<MessageKey, `enum.${string}`> extends `enum.${infer G}.${string}` ? G : never;

/** The code itself when there is a word for it, else null. Unlike the word, this needs no parameters. */
export function enumValue(group: EnumGroup, code: string): string | null {
  return has(`enum.${group}.${code}`) ? code : null;
}

/** The word for a code, or null when there is none. */
export function enumWord(group: EnumGroup, code: string, params?: CodedParams): string | null {
  return enumValue(group, code) === null ? null : t(`enum.${group}.${code}` as MessageKey, params);
}

/**
 * A read-only record, to be read like the records of tones and terms for the same keys. Its words are looked up at every
 * read, so that they follow a change of the language.
 */
export function wordsOf<K extends string>(
  keys: readonly K[],
  wordOf: (key: K) => string,
): Readonly<Record<K, string>> {
  const words = {} as Record<K, string>;
  for (const key of keys) Object.defineProperty(words, key, { enumerable: true, get: () => wordOf(key) });
  return words;
}
