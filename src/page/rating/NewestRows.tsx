// A long table that begins with its newest rows and shows older ones on request: all are there, and only drawn later.
import { type ReactNode, useState } from 'react';
import { Button } from '../kit/controls.tsx';
import { goToNewRows } from '../kit/lists/new-rows.ts';

export interface NewestRow<Row> {
  row: Row;
  /** Its place among all rows. */
  index: number;
}

interface NewestRowsProps<Row> {
  /** Oldest first. */
  rows: readonly Row[];
  page: number;
  older: string;
  /** Says how many of all rows are shown. */
  counted(shown: number, total: number): string;
  children(newest: readonly NewestRow<Row>[]): ReactNode;
}

export function NewestRows<Row>({ rows, page, older, counted, children }: NewestRowsProps<Row>) {
  const [pages, setPages] = useState(1);
  const shown = Math.min(pages * page, rows.length);
  const newest = Array.from({ length: shown }, (_, at) => {
    const index = rows.length - 1 - at;
    return { row: rows[index]!, index };
  });
  return (
    <>
      {children(newest)}
      {shown < rows.length && (
        <div className="newest-rows__more">
          <Button
            onClick={(event) => {
              goToNewRows(event);
              setPages((count) => count + 1);
            }}
          >
            {older}
          </Button>
          <span className="small dim">{counted(shown, rows.length)}</span>
        </div>
      )}
    </>
  );
}
