// A table whose columns are declared as data: what their heads say, how they sort and what their cells show.
import { type ComponentProps, type Key, memo, type ReactNode } from 'react';
import { LongRows } from './LongRows.tsx';
import { type SortColumn, sortRows, type TableSorting, thinUnder, useTableSort } from './sorting.ts';
import { Table, type TableProps } from './Table.tsx';
import { tipProps } from './tips.ts';

export interface TableColumn<Row> extends SortColumn<Row> {
  label: string;
  /** The label is heard and not seen. */
  spoken?: boolean;
  /** What a tip on the head explains. */
  help?: string;
  /** Words begin where their column begins; figures, as most cells hold, end where it ends. */
  words?: boolean;
  /** The figure that matters most. */
  strong?: boolean;
  cell(row: Row): ReactNode;
  /** `empty`, a zero or nothing known, steps back; `unknown` leaves out what some matches do not tell. */
  state?(row: Row): 'empty' | 'unknown' | null;
}

export interface ColumnTableProps<Row> extends Pick<TableProps, 'name' | 'label' | 'className'> {
  columns: readonly TableColumn<Row>[];
  rows: readonly Row[];
  rowKey(row: Row): Key;
  /** The marks and the tip of a row. */
  rowProps?(row: Row): ComponentProps<'tr'> & Record<`data-${string}`, unknown>;
  /** A further row that is open below this one. */
  below?(row: Row): ReactNode;
  /** Stands there in place of a table without rows. */
  none?: string;
  /** Says how many rows stand last because little is known of them. */
  thinNote?(count: number, total: number): string;
  /** In px, for a table that may hold thousands of rows: only those near the eye are drawn. */
  rowHeight?: number;
  /** Without it the rows keep the order in which they come. */
  sorting?: TableSorting;
}

/** A table with an order of its own: a click on a head draws nothing else. */
export function SortedTable<Row>(props: ColumnTableProps<Row>) {
  return <ColumnTable {...props} sorting={useTableSort()} />;
}

export function ColumnTable<Row>(props: ColumnTableProps<Row>) {
  const { columns, rows, rowKey, rowProps, below, none, thinNote, rowHeight, sorting, ...table } = props;
  if (rows.length === 0 && none !== undefined) return <p className="dim">{none}</p>;
  const sort = sorting?.sort ?? null;
  const sorted = sortRows(rows, columns, sort);
  const isThin = thinUnder(columns, sort);
  const thin = thinNote === undefined ? 0 : rows.filter(isThin).length;
  const draw = (row: Row) => (
    <TableRow key={rowKey(row)} row={row} columns={columns} rowProps={rowProps} thin={isThin(row)} />
  );
  return (
    <>
      <Table {...table}>
        <thead>
          <tr>
            {columns.map((column) => (
              <Head key={column.key} column={column} sorting={sorting} />
            ))}
          </tr>
        </thead>
        {rowHeight === undefined ? (
          <tbody>{sorted.map((row) => (below === undefined ? draw(row) : [draw(row), below(row)]))}</tbody>
        ) : (
          <LongRows rows={sorted} height={rowHeight}>
            {draw}
          </LongRows>
        )}
      </Table>
      {thin > 0 && (
        <p className="small dim" data-note="thin">
          {thinNote?.(thin, rows.length)}
        </p>
      )}
    </>
  );
}

const ARIA_SORT = { asc: 'ascending', desc: 'descending' } as const;

interface HeadProps {
  column: Pick<TableColumn<never>, 'key' | 'first' | 'value' | 'label' | 'spoken' | 'help' | 'words'>;
  sorting: TableSorting | undefined;
}

function Head({ column, sorting }: HeadProps) {
  const { key, value, label, spoken, help, words } = column;
  const tip = help === undefined ? {} : tipProps({ title: label, body: help });
  const className = words ? undefined : 'num';
  if (sorting === undefined || value === undefined)
    return (
      <th scope="col" className={className}>
        <span className={spoken ? 'spoken' : undefined} {...tip}>
          {label}
        </span>
      </th>
    );
  const { sort, onSort } = sorting;
  return (
    <th
      scope="col"
      className={className}
      data-sort={key}
      aria-sort={sort?.key === key ? ARIA_SORT[sort.dir] : undefined}
    >
      <button type="button" onClick={() => onSort(column)} {...tip}>
        {label}
      </button>
    </th>
  );
}

interface TableRowProps<Row> extends Pick<ColumnTableProps<Row>, 'columns'> {
  row: Row;
  rowProps: ColumnTableProps<Row>['rowProps'] | undefined;
  thin: boolean;
}

/** Drawn once: another order of the table only moves it. */
const TableRow = memo(function TableRow<Row>({ row, columns, rowProps, thin }: TableRowProps<Row>) {
  return (
    <tr data-thin={thin || undefined} {...rowProps?.(row)}>
      {columns.map(({ key, words, strong, cell, state }) => {
        const known = state?.(row) ?? null;
        return (
          <td
            key={key}
            className={words ? undefined : strong ? 'num strong' : 'num'}
            data-empty={known === 'empty' || undefined}
            data-unknown={known === 'unknown' || undefined}
          >
            {cell(row)}
          </td>
        );
      })}
    </tr>
  );
}) as <Row>(props: TableRowProps<Row>) => ReactNode;
