// The units on the weekly rotation lists, and how often they were fielded all the same.
import type { RotationRow, StatsReport } from '@orvane/shared';
import { CountCell, NoRows, UnitCell } from '../kit/cells.tsx';
import { t } from '../kit/messages.tsx';
import { SortHeaders } from '../kit/SortHeaders.tsx';
import { type SortColumn, sortRows, type TableSorting } from '../kit/sorting.ts';
import { Table } from '../kit/Table.tsx';

type Rotation = StatsReport['rotation'];

export function rotationColumns(): SortColumn<RotationRow>[] {
  return [
    { key: 'unit', label: t('stats.col.rotationUnit'), value: ({ unit }) => unit.name, first: 'asc' },
    { key: 'level', label: t('stats.col.stacks'), value: ({ level }) => level, first: 'desc' },
    { key: 'weeks', label: t('stats.col.weeks'), value: ({ weeks }) => weeks, first: 'desc' },
    { key: 'matches', label: t('stats.col.matchesUnder'), value: ({ matches }) => matches, first: 'desc' },
    {
      key: 'fieldedBySelf',
      label: t('stats.col.fieldedBySelf'),
      value: (row) => row.fieldedBySelf,
      first: 'desc',
    },
    {
      key: 'fieldedByOpponent',
      label: t('stats.col.fieldedByOpponent'),
      value: (row) => row.fieldedByOpponent,
      first: 'desc',
    },
  ];
}

export function RotationTable({ usage, sorting }: { usage: Rotation; sorting: TableSorting }) {
  const { rows } = usage;
  if (rows.length === 0) return <NoRows>{t('stats.rotation.none')}</NoRows>;
  const columns = rotationColumns();
  return (
    <Table name="rotation">
      <thead>
        <tr>
          <SortHeaders columns={columns} sorting={sorting} />
        </tr>
      </thead>
      <tbody>
        {sortRows(rows, columns, sorting.sort).map((row) => (
          <tr key={`${row.unit.templateId} ${row.level}`} data-unit={row.unit.templateId}>
            <td>
              <UnitCell unit={row.unit} />
            </td>
            <CountCell value={row.level} />
            <CountCell value={row.weeks} />
            <CountCell value={row.matches} />
            <CountCell value={row.fieldedBySelf} />
            <CountCell value={row.fieldedByOpponent} />
          </tr>
        ))}
      </tbody>
    </Table>
  );
}

export function rotationSentence({
  denominators: { withRotation, qualifying, weeks, rotationUnknown: unknown },
}: Rotation): string {
  const counted = { withRotation, qualifying, weeks };
  return unknown > 0
    ? t('stats-text.rotation.unknown', { ...counted, unknown })
    : t('stats-text.rotation', counted);
}
