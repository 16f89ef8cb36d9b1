// A list that may hold thousands of rows: only those near the eye are drawn.
import { observeElementOffset, observeElementRect, useVirtualizer } from '@tanstack/react-virtual';
import { type ReactNode, type RefObject, useCallback, useLayoutEffect, useMemo, useState } from 'react';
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
  // For the browser's search. Then it stays so: a list that is hidden for a while comes back as it was.
  const isSearched = useSearched();
  const [isWhole, setWhole] = useState(isSearched);
  if (isSearched && !isWhole) setWhole(true);
  /** In this window, where a row may have to take more lines. */
  const [usual, setUsual] = useState(height);
  // Each new one makes the list lay out all its rows again, which takes longer than a frame.
  // biome-ignore lint/correctness/useExhaustiveDependencies: rows that were never drawn are to be guessed again
  const getItemKey = useCallback((at: number) => itemKey(items[at]!), [items, itemKey, usual]);
  const view = useVirtualizer({
    count: items.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => usual,
    getItemKey,
    overscan: 5,
    enabled: !isWhole,
    // New rows come on top. Who has scrolled down goes on to see the same ones.
    anchorTo: scroller.current?.scrollTop ? 'end' : 'start',
    // While its screen is hidden nothing has a size. What is known stays, so that the list comes back as it was.
    observeElementRect: (instance, report) =>
      observeElementRect(instance, (rect) => rect.height > 0 && report(rect)),
    observeElementOffset: (instance, report) =>
      observeElementOffset(instance, (...offset) => scroller.current?.checkVisibility() && report(...offset)),
    measureElement: (row, _, instance) =>
      row.checkVisibility()
        ? row.getBoundingClientRect().height
        : (instance.measurementsCache[instance.indexFromElement(row)]?.size ?? usual),
  });
  const whole = useMemo(
    () =>
      isWhole &&
      items.map((item, at) => (
        <li
          key={itemKey(item)}
          className="whole-row"
          style={{ '--row': `${usual}px` }}
          aria-posinset={at + 1}
          aria-setsize={items.length}
        >
          {children(item)}
        </li>
      )),
    [isWhole, items, itemKey, children, usual],
  );
  const drawn = view.getVirtualItems();
  const seen = drawn[Math.floor(drawn.length / 2)]?.size ?? usual;
  const isUsual = drawn.some(({ size }) => size === usual);
  useLayoutEffect(() => {
    if (!isUsual) setUsual(seen);
  }, [isUsual, seen]);
  if (whole) return <ul className={className}>{whole}</ul>;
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
