// Which units a side fielded, and how it fared with them.
import type { SideName, StatsReport, UnitStatsRow } from '@orvane/shared';
import { CountCell, DASH, FigureCell, NoRows, RecordBar, UnitCell } from '../kit/cells.tsx';
import { formatFixed, joinSentences } from '../kit/formatters.ts';
import { formatWinRate, unitLabel } from '../kit/labels.ts';
import { t } from '../kit/messages.tsx';
import { SortHeaders } from '../kit/SortHeaders.tsx';
import { type SortColumn, sortRows, type TableSorting, thinUnder } from '../kit/sorting.ts';
import { Table } from '../kit/Table.tsx';
import { tipProps } from '../kit/tips.ts';
import { recordTip, ThinNote, winRateLabel, winRateTip } from './win-rates.tsx';

type Usage = StatsReport['units'][SideName];

/** The two ban columns, which point to the columns of the Bans table that count the same bans. */
export function banColumns(side: SideName) {
  const [own, other] =
    side === 'self'
      ? [t('stats.col.bannedBySelf'), t('stats.col.bannedByOpponent')]
      : [t('stats.col.bannedByOpponent'), t('stats.col.bannedBySelf')];
  const column = (name: 'bannedInDraft' | 'preBanned', counted: string) => {
    const label = t(`stats.col.${name}`, { side });
    return { label, tip: { title: label, body: t(`stats.col.${name}.tip`, { side, column: counted }) } };
  };
  return { draft: column('bannedInDraft', other), preBan: column('preBanned', own) };
}

export function unitColumns(side: SideName): SortColumn<UnitStatsRow>[] {
  const bans = banColumns(side);
  const [openedWith, avgPick] = [t('stats.col.openedWith'), t('stats.col.avgPick')];
  return [
    { key: 'unit', label: t('common.col.unit'), value: ({ name }) => name, first: 'asc' },
    { key: 'fielded', label: t('stats.col.fielded'), value: (row) => row.fielded, first: 'desc' },
    {
      key: 'record',
      label: t('common.record'),
      value: ({ wins, losses }) => [wins, -losses],
      first: 'desc',
      tip: recordTip(),
    },
    {
      key: 'winRate',
      label: winRateLabel(side),
      value: (row) => row.winRate,
      first: 'desc',
      decided: ({ wins, losses }) => wins + losses,
      tip: winRateTip(side, 'unit'),
    },
    {
      key: 'openedWith',
      label: openedWith,
      value: (row) => row.openedWith,
      first: 'desc',
      tip: { title: openedWith, body: t('stats.col.openedWith.tip') },
    },
    {
      key: 'avgPick',
      label: avgPick,
      value: (row) => row.avgPick,
      first: 'asc',
      tip: { title: avgPick, body: t('stats.col.avgPick.tip') },
    },
    { key: 'bannedInDraft', value: (row) => row.bannedInDraft, first: 'desc', ...bans.draft },
    { key: 'preBanned', value: (row) => row.preBanned, first: 'desc', ...bans.preBan },
  ];
}

export function UnitsTable({ usage, sorting }: { usage: Usage; sorting: TableSorting }) {
  const { rows, side } = usage;
  if (rows.length === 0) return <NoRows>{t('stats.units.none')}</NoRows>;
  const columns = unitColumns(side);
  const thin = thinUnder(columns, sorting.sort);
  return (
    <>
      <Table name="units">
        <thead>
          <tr>
            <SortHeaders columns={columns} sorting={sorting} />
          </tr>
        </thead>
        <tbody>
          {sortRows(rows, columns, sorting.sort).map((row) => (
            <tr key={row.templateId} data-unit={row.templateId} data-thin={thin(row) || undefined}>
              <td>
                <UnitCell unit={row} side={side} />
              </td>
              <CountCell value={row.fielded} />
              <td>
                <RecordBar
                  wins={row.wins}
                  losses={row.losses}
                  undecided={row.fielded - row.wins - row.losses}
                />
              </td>
              <FigureCell strong={row.winRate !== null} empty={row.winRate === null}>
                {formatWinRate(row.winRate)}
              </FigureCell>
              <CountCell value={row.openedWith} />
              <AvgPickCell row={row} />
              <CountCell value={row.bannedInDraft} />
              <CountCell value={row.preBanned} />
            </tr>
          ))}
        </tbody>
      </Table>
      <ThinNote count={rows.filter(thin).length} total={rows.length} noun="unit" />
    </>
  );
}

function AvgPickCell({ row }: { row: UnitStatsRow }) {
  const { avgPick, drafted, openedWith } = row;
  const pick = avgPick === null ? null : formatFixed(avgPick, 1);
  const meta =
    pick === null
      ? [t('stats.units.pick.none')]
      : [
          t('stats.units.pick.average', { pick, drafts: drafted }),
          t('stats.units.pick.openedWith', { n: openedWith }),
        ];
  return (
    <FigureCell empty={pick === null}>
      <span {...tipProps({ title: unitLabel(row), meta })}>{pick ?? DASH}</span>
    </FigureCell>
  );
}

export function unitsSentence({ side, denominators }: Usage): string {
  const { rosters, qualifying, draftObserved, preBanObserved } = denominators;
  return joinSentences([
    t('stats-text.units.over', { side, rosters, qualifying }),
    t('stats-text.units.record'),
    t('stats-text.units.counted', { side, draft: draftObserved, preBan: preBanObserved }),
  ]);
}
