// A list that may have thousands of rows. Only the rows near the view are drawn.
import { useVirtualizer } from '@tanstack/react-virtual';
import { type ReactNode, type RefObject, useCallback } from 'react';
import { useSearched } from './page-search.ts';

interface RowsProps<Item> {
  items: readonly Item[];
  itemKey(item: Item): string;
  /** The usual height of a row in px. The real height is measured when a row is drawn. */
  height: number;
  /** The element that scrolls. The list has to be at its top. */
  scroller: RefObject<HTMLElement | null>;
  className?: string;
  children(item: Item): ReactNode;
}

export function Rows<Item>({ items, itemKey, height, scroller, className, children }: RowsProps<Item>) {
  const view = useVirtualizer({
    count: items.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => height,
    // A new function at every drawing would make the virtualizer lay out the whole list again.
    getItemKey: useCallback((at: number) => itemKey(items[at]!), [items, itemKey]),
    overscan: useSearched() ? items.length : 5,
    // New rows are added at the top. If the player has scrolled down, the rows in view stay where they are.
    anchorTo: scroller.current?.scrollTop ? 'end' : 'start',
  });
  // If a row above the view is higher than expected, the view is scrolled by the difference. Not while it scrolls, as
  // that would end the scrolling.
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
