// Joins elements to a list, with the separators of the interface language.
import { Fragment, type ReactNode } from 'react';
import { type ListKind, listSeparators } from './formatters.ts';

export function nodeList(items: readonly ReactNode[], kind?: ListKind): ReactNode {
  const separators = listSeparators(items.length, kind);
  return items.map((item, at) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: the items keep no state, and one may stand there twice
    <Fragment key={at}>
      {item}
      {separators[at]}
    </Fragment>
  ));
}
