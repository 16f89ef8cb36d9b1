// Lists and sentences put together as the interface language joins them.
import { remember } from '@orvane/shared';
import { english, englishUi, t } from '../messages.tsx';
import { current, pseudoWords } from './locale-formatters.ts';

/** "and" and "or" put their word before the last item; "plain" only separates. */
export type ListKind = 'and' | 'or' | 'plain';

export function formatList(items: readonly string[], kind: ListKind = 'and'): string {
  if (kind === 'plain') return items.join(plainSeparator());
  return listFormat(kind)
    .formatToParts(items)
    .map((part) => (part.type === 'literal' ? pseudoWords(part.value) : part.value))
    .join('');
}

/** What stands between the items of a list whose items are elements: separator i follows item i. */
export function listSeparators(count: number, kind: ListKind = 'and'): string[] {
  if (count < 2) return [];
  if (kind === 'plain') return Array(count - 1).fill(plainSeparator());
  const parts = listFormat(kind).formatToParts(Array(count).fill('x'));
  return parts.filter(({ type }) => type === 'literal').map(({ value }) => pseudoWords(value));
}

/** What the script of the interface language sets between two sentences. */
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
  // British English sets no comma before the last "and".
  return remember(
    lists,
    kind,
    () => new Intl.ListFormat(englishUi() ? 'en-GB' : tag, { type, style: 'long' }),
  );
}

// In its message the separator stands between two items, where a translator sees what it does. Marks that no text holds
// cut it out.
const LIST_HEAD = '\u0001';
const LIST_ITEM = '\u0002';
const SEPARATOR = new RegExp(`${LIST_HEAD}(.*?)${LIST_ITEM}`, 's');

/** English stands in for a translation that has no place for both marks. */
function plainSeparator(): string {
  const formatters = current();
  formatters.plain ??= separatorBy(t) ?? separatorBy(english) ?? '';
  return formatters.plain;
}

function separatorBy(say: typeof t): string | null {
  const text = say('format.listSeparator', { list: LIST_HEAD, item: LIST_ITEM });
  return SEPARATOR.exec(text)?.[1] ?? null;
}
