// Draws only the newest rows of a long table at first, and older ones on request. All rows are loaded already.
import { type ReactNode, useState } from 'react';
import { Button } from '../kit/controls.tsx';
import { formatInteger } from '../kit/formatters.ts';
import { goToNewRows } from '../kit/lists/new-rows.ts';
import { t } from '../kit/messages.tsx';

export interface NewestRow<Row> {
  row: Row;
  /** The row's index in `rows`. */
  index: number;
}

interface NewestRowsProps<Row> {
  /** Oldest first. */
  rows: readonly Row[];
  page: number;
  /** What the rows are, for the texts of the button and the count. */
  of: 'points' | 'sessions';
  children(newest: readonly NewestRow<Row>[]): ReactNode;
}

export function NewestRows<Row>({ rows, page, of, children }: NewestRowsProps<Row>) {
  const [pages, setPages] = useState(1);
  const newest = rows
    .map((row, index) => ({ row, index }))
    .reverse()
    .slice(0, pages * page);
  return (
    <>
      {children(newest)}
      {newest.length < rows.length && (
        <div className="newest-rows__more">
          <Button
            onClick={(event) => {
              goToNewRows(event);
              setPages((count) => count + 1);
            }}
          >
            {t(`rating.${of}.older`)}
          </Button>
          <span className="small dim">
            {t(`rating.${of}.newest`, {
              shown: formatInteger(newest.length),
              total: formatInteger(rows.length),
            })}
          </span>
        </div>
      )}
    </>
  );
}
