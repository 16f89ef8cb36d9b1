// What both sides banned, before the draft and in it.
import type { BanRow, StatsReport } from '@orvane/shared';
import { CountCell, NoRows, UnitCell } from '../kit/cells.tsx';
import { joinSentences } from '../kit/formatters.ts';
import { t } from '../kit/messages.tsx';
import { SortHeaders } from '../kit/SortHeaders.tsx';
import { type SortColumn, sortRows, type TableSorting } from '../kit/sorting.ts';
import { Table } from '../kit/Table.tsx';

type Bans = StatsReport['bans'];

export function banTableColumns(): SortColumn<BanRow>[] {
  return [
    { key: 'unit', label: t('common.col.unit'), value: ({ unit }) => unit.name, first: 'asc' },
    { key: 'self', label: t('stats.col.bannedBySelf'), value: ({ self }) => self, first: 'desc' },
    {
      key: 'opponent',
      label: t('stats.col.bannedByOpponent'),
      value: ({ opponent }) => opponent,
      first: 'desc',
    },
    { key: 'total', label: t('stats.col.total'), value: ({ total }) => total, first: 'desc' },
  ];
}

export interface BansTableProps {
  usage: Bans;
  phase: BanRow['phase'];
  sorting: TableSorting;
}

export function BansTable({ usage, phase, sorting }: BansTableProps) {
  const rows = usage.rows.filter((row) => row.phase === phase);
  if (rows.length === 0)
    return <NoRows>{t(phase === 'preBan' ? 'stats.bans.noPreBan' : 'stats.bans.noDraftBan')}</NoRows>;
  const columns = banTableColumns();
  return (
    <Table name={phase}>
      <thead>
        <tr>
          <SortHeaders columns={columns} sorting={sorting} />
        </tr>
      </thead>
      <tbody>
        {sortRows(rows, columns, sorting.sort).map(({ unit, self, opponent, total }) => (
          <tr key={unit.templateId} data-unit={unit.templateId}>
            <td>
              <UnitCell unit={unit} />
            </td>
            <CountCell value={self} />
            <CountCell value={opponent} />
            <CountCell value={total} />
          </tr>
        ))}
      </tbody>
    </Table>
  );
}

export function bansSentence({ denominators: { preBan, draftBan } }: Bans): string {
  const sentence = (phase: 'pre' | 'draft', { complete, unknownOrPartial: leftOut }: typeof preBan) =>
    leftOut > 0
      ? t(`stats-text.bans.${phase}.leftOut`, { complete, leftOut })
      : t(`stats-text.bans.${phase}`, { complete });
  return joinSentences([sentence('pre', preBan), sentence('draft', draftBan)]);
}
