// Joins lists and sentences as the interface language does.
import { remember } from '@orvane/shared';
import { english, englishUi, t } from '../messages.tsx';
import { current, pseudoWords } from './locale-formatters.ts';

/** "and" and "or" put that word before the last item; "plain" only has separators. */
export type ListKind = 'and' | 'or' | 'plain';

export function formatList(items: readonly string[], kind: ListKind = 'and'): string {
  if (kind === 'plain') return items.join(plainSeparator());
  return listFormat(kind)
    .formatToParts(items)
    .map((part) => (part.type === 'literal' ? pseudoWords(part.value) : part.value))
    .join('');
}

/** The separators of a list, for items that are elements and not text. Separator i follows item i. */
export function listSeparators(count: number, kind: ListKind = 'and'): string[] {
  if (count < 2) return [];
  if (kind === 'plain') return Array(count - 1).fill(plainSeparator());
  const parts = listFormat(kind).formatToParts(Array(count).fill('x'));
  return parts.filter(({ type }) => type === 'literal').map(({ value }) => pseudoWords(value));
}

/** What stands between two sentences: a space, but nothing in Chinese and Japanese. */
export function sentenceGap(): string {
  return /^(ja|zh)/.test(current().ui) ? '' : ' ';
}

/** Sentences in one line; absent ones are left out. */
export function joinSentences(parts: readonly (string | null)[]): string {
  return parts.filter((part) => part !== null && part !== '').join(sentenceGap());
}

function listFormat(kind: 'and' | 'or'): Intl.ListFormat {
  const { lists, tag } = current();
  const type = kind === 'and' ? 'conjunction' : 'disjunction';
  // `en-GB`, as British English has no comma before the last "and".
  return remember(
    lists,
    kind,
    () => new Intl.ListFormat(englishUi() ? 'en-GB' : tag, { type, style: 'long' }),
  );
}

// The separator is translated in a message with an item on either side, so that translators see its use. To get the
// separator alone, the items are filled with characters that no text has, and cut off. Empty items would leave the
// brackets that the pseudo-locale puts around each message.
const LIST_HEAD = '\u0001';
const LIST_ITEM = '\u0002';
const SEPARATOR = new RegExp(`${LIST_HEAD}(.*?)${LIST_ITEM}`, 's');

/** The separator of a plain list. If a translation lacks one of the two items, the English separator is used. */
function plainSeparator(): string {
  const formatters = current();
  formatters.plain ??= separatorBy(t) ?? separatorBy(english) ?? '';
  return formatters.plain;
}

function separatorBy(say: typeof t): string | null {
  const text = say('format.listSeparator', { list: LIST_HEAD, item: LIST_ITEM });
  return SEPARATOR.exec(text)?.[1] ?? null;
}
