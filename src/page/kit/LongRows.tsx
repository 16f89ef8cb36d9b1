// The body of a table that may hold thousands of rows: only those near the eye are drawn.
import { useVirtualizer } from '@tanstack/react-virtual';
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react';

/** So many rows are drawn at once without anyone noticing. */
const DRAWN_WHOLE = 120;

export interface LongRowsProps<Row> {
  rows: readonly Row[];
  /** All rows are this high, in px. */
  height: number;
  children(row: Row): ReactNode;
}

export function LongRows<Row>(props: LongRowsProps<Row>) {
  const { rows, children } = props;
  return rows.length <= DRAWN_WHOLE ? <tbody>{rows.map(children)}</tbody> : <RowsInView {...props} />;
}

function RowsInView<Row>({ rows, height, children }: LongRowsProps<Row>) {
  const body = useRef<HTMLTableSectionElement>(null);
  const [pane, setPane] = useState<{ element: Element; top: number } | null>(null);
  // Each time anew: what stands above the table grows and shrinks with every answer.
  useLayoutEffect(() => {
    const element = body.current?.closest('.pane');
    if (!element || !body.current) return;
    const top = Math.round(
      body.current.getBoundingClientRect().top - element.getBoundingClientRect().top + element.scrollTop,
    );
    setPane((known) => (known?.element === element && known.top === top ? known : { element, top }));
  });
  const view = useVirtualizer({
    count: rows.length,
    getScrollElement: () => pane?.element ?? null,
    estimateSize: () => height,
    scrollMargin: pane?.top ?? 0,
    overscan: 20,
  });
  const shown = view.getVirtualItems();
  const before = shown[0]?.index ?? 0;
  const after = rows.length - 1 - (shown.at(-1)?.index ?? -1);
  return (
    <tbody ref={body}>
      <Gap rows={before} height={height} />
      {shown.map(({ index }) => children(rows[index] as Row))}
      <Gap rows={after} height={height} />
    </tbody>
  );
}

/** Keeps the place of the rows that are not drawn. */
function Gap({ rows, height }: { rows: number; height: number }) {
  return rows > 0 && <tr style={{ height: rows * height }} />;
}
