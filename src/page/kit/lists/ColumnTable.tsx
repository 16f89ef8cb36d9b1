// A table whose columns are declared as data: what their heads say, how they sort and what their cells show.
import { type ComponentProps, type Key, memo, type ReactNode } from 'react';
import { tipItem, tipProps } from '../tips.ts';
import { LongRows } from './LongRows.tsx';
import {
  isThin,
  type SortColumn,
  type SortValue,
  sortRows,
  type TableSorting,
  thinUnder,
  useTableSort,
} from './sorting.ts';
import { Table, type TableProps } from './Table.tsx';

/** A table with at most this many rows is drawn whole, as these can be sorted within a frame. */
const DRAWN_WHOLE = 60;

export interface TableColumn<Row> extends SortColumn<Row> {
  label: string;
  /** Hides the label from the eye, but not from screen readers. */
  spoken?: boolean;
  /** The text of the tip on the column's head. */
  help?: string;
  /** For columns of words, which are aligned left. All others are aligned right, as figures are. */
  words?: boolean;
  /** Highlights the column with the most important figure. */
  strong?: boolean;
  cell(row: Row): ReactNode;
  /** `empty` dims the cell, for a zero or a dash. `unknown` marks a figure that leaves out some matches. */
  state?(row: Row): 'empty' | 'unknown' | null;
}

interface ColumnTableProps<Row> extends Pick<TableProps, 'name' | 'label' | 'className'> {
  columns: readonly TableColumn<Row>[];
  rows: readonly Row[];
  rowKey(row: Row): Key;
  /** Attributes of a row, such as `data-` marks or a tip. */
  rowProps?(row: Row): ComponentProps<'tr'> & Record<`data-${string}`, unknown>;
  /** An open row below this one, with a key of its own. Not for a `long` table. */
  below?(row: Row): ReactNode;
  /** The text in place of a table without rows. */
  none?: string;
  /** The note on how many rows come last because they count too few matches. */
  thinNote?(count: number, total: number): string;
  /** Draws only the rows near the view if there are many. Every row must be one line high. */
  long?: boolean;
  /** Lets the player sort the table. Without it the rows keep their order. */
  sorting?: TableSorting;
}

/** A table that keeps its own sorting, so that a click on a head draws nothing outside the table again. */
export function SortedTable<Row>(props: ColumnTableProps<Row>) {
  return <ColumnTable {...props} sorting={useTableSort()} />;
}

export function ColumnTable<Row>(props: ColumnTableProps<Row>) {
  const { columns, rows, rowKey, rowProps, below, none, thinNote, long, sorting, ...table } = props;
  if (rows.length === 0 && none !== undefined) return <p className="dim">{none}</p>;
  const sort = sorting?.sort ?? null;
  const sorted = sortRows(rows, columns, sort);
  const sinks = thinUnder(columns, sort);
  const thin = rows.filter(sinks).length;
  const inView = long && rows.length > DRAWN_WHOLE;
  const draw = (row: Row, place: number) => (
    <TableRow
      // In a long table, a row that scrolls into view reuses the element of one that scrolls out.
      key={inView ? place : rowKey(row)}
      row={row}
      columns={columns}
      rowProps={rowProps}
      thin={sinks(row)}
      // Rows count from 1, and the head is the first row.
      place={inView ? place + 2 : undefined}
    />
  );
  return (
    <>
      <Table {...table} aria-rowcount={inView ? rows.length + 1 : undefined}>
        <thead>
          <tr>
            {columns.map((column) => (
              <Head key={column.key} column={column} sorting={sorting} />
            ))}
          </tr>
        </thead>
        {inView ? (
          <>
            <LongRows rows={sorted}>{draw}</LongRows>
            <WidestCells rows={rows} columns={columns} />
          </>
        ) : (
          <tbody>{sorted.flatMap((row, at) => [draw(row, at), below?.(row)])}</tbody>
        )}
      </Table>
      {thinNote !== undefined && thin > 0 && (
        <p className="small dim" data-note="thin">
          {thinNote(thin, rows.length)}
        </p>
      )}
    </>
  );
}

const ARIA_SORT = { asc: 'ascending', desc: 'descending' } as const;

interface HeadProps {
  column: TableColumn<never>;
  sorting: TableSorting | undefined;
}

function Head({ column, sorting }: HeadProps) {
  const { key, value, label, spoken, help, words } = column;
  const tip = help === undefined ? null : { title: label, body: help };
  const className = words ? undefined : 'num';
  // In a narrow column the label breaks only between words, not after a hyphen or before a slash.
  const text = label.replaceAll(/[-–]/g, '$&\u2060').replaceAll(' /', '\u00A0/');
  if (sorting === undefined || value === undefined)
    return (
      <th scope="col" className={className} data-column={key}>
        <span className={spoken ? 'spoken' : undefined} {...(tip && tipItem(tip))}>
          {text}
        </span>
      </th>
    );
  const { sort, onSort } = sorting;
  return (
    <th
      scope="col"
      className={className}
      data-column={key}
      data-sort={key}
      aria-sort={sort?.key === key ? ARIA_SORT[sort.dir] : undefined}
    >
      <button type="button" onClick={() => onSort(column)} {...(tip && tipProps(tip))}>
        {text}
      </button>
    </th>
  );
}

interface TableRowProps<Row> extends Pick<ColumnTableProps<Row>, 'columns'> {
  row: Row;
  rowProps: ColumnTableProps<Row>['rowProps'] | undefined;
  thin: boolean;
  place: number | undefined;
}

/** Memoized, as sorting a short table only moves its rows. */
const TableRow = memo(function TableRow<Row>(props: TableRowProps<Row>) {
  const { row, columns, rowProps, thin, place } = props;
  return (
    <tr aria-rowindex={place} data-thin={thin || undefined} {...rowProps?.(row)}>
      {columns.map((column) => {
        const { key, cell, decided } = column;
        const state = column.state?.(row);
        return (
          <td
            key={key}
            className={cellClass(column)}
            data-empty={state === 'empty' || undefined}
            data-unknown={state === 'unknown' || undefined}
            data-few={(decided !== undefined && isThin(decided(row))) || undefined}
          >
            {cell(row)}
          </td>
        );
      })}
    </tr>
  );
}) as <Row>(props: TableRowProps<Row>) => ReactNode;

function cellClass({ words, strong }: TableColumn<never>): string | undefined {
  if (words) return undefined;
  return strong ? 'num strong' : 'num';
}

type WidestCellsProps<Row> = Pick<ColumnTableProps<Row>, 'rows' | 'columns'>;

/** Two rows without height that have the widest cells, so that no column changes its width while the table scrolls. */
const WidestCells = memo(function WidestCells<Row>({ rows, columns }: WidestCellsProps<Row>) {
  const widest = columns.map(({ value }) => (value === undefined ? [] : widestOf(rows, value)));
  return (
    <tfoot className="table__widest" aria-hidden="true">
      {[0, 1].map((nth) => (
        <tr key={nth}>
          {columns.map((column, at) => {
            const row = widest[at]?.[nth];
            return (
              <td key={column.key} className={cellClass(column)}>
                {row !== undefined && column.cell(row)}
              </td>
            );
          })}
        </tr>
      ))}
    </tfoot>
  );
}) as <Row>(props: WidestCellsProps<Row>) => ReactNode;

/** The row with the longest value, and one without a value, where words may stand that are longer still. */
function widestOf<Row>(rows: readonly Row[], value: (row: Row) => SortValue): (Row | undefined)[] {
  let most = -1;
  let widest: Row | undefined;
  for (const row of rows) {
    const size = sizeOf(value(row));
    if (size > most) [most, widest] = [size, row];
  }
  return [widest, rows.find((row) => value(row) === null)];
}

/** A rough measure of a value's width, to compare the values of one column. */
function sizeOf(value: SortValue): number {
  if (value === null) return -1;
  if (typeof value === 'number') return Math.abs(value);
  return typeof value === 'string' ? value.length : Math.max(...value.map(Math.abs));
}
