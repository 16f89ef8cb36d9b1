// A list that may hold thousands of rows: only those near the eye are drawn.
import { useVirtualizer } from '@tanstack/react-virtual';
import { type ReactNode, type RefObject, useCallback } from 'react';
import { useSearched } from './page-search.ts';

interface RowsProps<Item> {
  items: readonly Item[];
  itemKey(item: Item): string;
  /** How high a row is as a rule, in px; each is measured once it is drawn. */
  height: number;
  /** What scrolls: the list stands at its top. */
  scroller: RefObject<HTMLElement | null>;
  className?: string;
  children(item: Item): ReactNode;
}

export function Rows<Item>({ items, itemKey, height, scroller, className, children }: RowsProps<Item>) {
  const view = useVirtualizer({
    count: items.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => height,
    // Another function at each scroll would have the whole list laid out anew.
    getItemKey: useCallback((at: number) => itemKey(items[at]!), [items, itemKey]),
    overscan: useSearched() ? items.length : 5,
    // New rows come on top. Who has scrolled down goes on to see the same ones.
    anchorTo: scroller.current?.scrollTop ? 'end' : 'start',
  });
  // A row that is higher than expected keeps those below it in place, but never on the way: that would end the way there.
  view.shouldAdjustScrollPositionOnItemSizeChange = ({ start }, _, { isScrolling, scrollOffset }) =>
    !isScrolling && start < (scrollOffset ?? 0);
  const drawn = view.getVirtualItems();
  const above = drawn[0]?.start ?? 0;
  const below = view.getTotalSize() - (drawn.at(-1)?.end ?? 0);
  return (
    <ul className={className} style={{ paddingBlock: `${above}px ${below}px` }}>
      {drawn.map(({ index, key }) => (
        <li
          key={key}
          ref={view.measureElement}
          data-index={index}
          aria-posinset={index + 1}
          aria-setsize={items.length}
        >
          {children(items[index]!)}
        </li>
      ))}
    </ul>
  );
}
