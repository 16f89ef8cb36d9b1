// The body of a long table. Only the rows near the view are drawn, so every row must be one line high.
import { useVirtualizer } from '@tanstack/react-virtual';
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { useSearched } from './page-search.ts';

/** The height of a row in px, as in the styles. */
const ROW_HEIGHT = 34;

interface LongRowsProps<Row> {
  rows: readonly Row[];
  children(row: Row, place: number): ReactNode;
}

export function LongRows<Row>({ rows, children }: LongRowsProps<Row>) {
  const body = useRef<HTMLTableSectionElement>(null);
  const findPane = () => body.current?.closest('.pane') ?? null;
  const [top, setTop] = useState(0);
  // Measured after every drawing, as the content above the table can change its height.
  useLayoutEffect(() => {
    const pane = findPane();
    if (!pane || !body.current) return;
    const distance = body.current.getBoundingClientRect().top - pane.getBoundingClientRect().top;
    setTop(Math.round(distance + pane.scrollTop));
  });
  const view = useVirtualizer({
    count: rows.length,
    getScrollElement: findPane,
    estimateSize: () => ROW_HEIGHT,
    scrollMargin: top,
    overscan: useSearched() ? rows.length : 5,
  });
  const shown = view.getVirtualItems();
  const before = shown[0]?.index ?? 0;
  const after = rows.length - 1 - (shown.at(-1)?.index ?? -1);
  return (
    <tbody ref={body}>
      <Gap rows={before} />
      {shown.map(({ index }) => children(rows[index]!, index))}
      <Gap rows={after} />
    </tbody>
  );
}

/** An empty row as high as the rows that are not drawn. */
function Gap({ rows }: { rows: number }) {
  // biome-ignore lint/a11y/noAriaHiddenOnFocusable: a row without cells takes no focus
  return rows > 0 && <tr aria-hidden="true" style={{ height: rows * ROW_HEIGHT }} />;
}
