// The header row of a table that sorts by its columns.
import type { SortColumn, TableSorting } from './sorting.ts';
import { SortHead } from './Table.tsx';
import { type TipContent, tipProps } from './tips.ts';

export interface SortHeaderProps {
  column: Pick<SortColumn<never>, 'key' | 'first'>;
  label: string;
  sorting: TableSorting;
  tip?: TipContent | undefined;
  className?: string | undefined;
}

export function SortHeader({ column, label, sorting: { sort, onSort }, tip, className }: SortHeaderProps) {
  const dir = sort?.key === column.key ? sort.dir : null;
  return (
    <SortHead
      column={column.key}
      sorted={dir && (dir === 'asc' ? 'ascending' : 'descending')}
      className={className}
      onSort={() => onSort(column)}
    >
      <span {...(tip && tipProps(tip))}>{label}</span>
    </SortHead>
  );
}

export interface SortHeadersProps<Row> {
  columns: readonly SortColumn<Row>[];
  sorting: TableSorting;
}

/** All columns in their order; the head of a name begins where the names do, all others end with their figures. */
export function SortHeaders<Row>({ columns, sorting }: SortHeadersProps<Row>) {
  return columns.map((column) => (
    <SortHeader
      key={column.key}
      column={column}
      label={column.label ?? ''}
      sorting={sorting}
      tip={column.tip}
      className={column.key === 'unit' ? undefined : 'num'}
    />
  ));
}
