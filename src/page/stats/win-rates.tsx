// The columns that several statistics share: how a side fared, and how much of that is known.
import type { SideName } from '@orvane/shared';
import { formatWinRate } from '../kit/labels.ts';
import type { TableColumn } from '../kit/lists/ColumnTable.tsx';
import { NoFigure, RecordBar } from '../kit/lists/cells.tsx';
import { THIN_DECIDED } from '../kit/lists/sorting.ts';
import { t } from '../kit/messages.tsx';

interface Outcomes {
  wins: number;
  losses: number;
  winRate: number | null;
}

export function recordColumn<Row extends Outcomes>(
  label: string,
  matches: (row: Row) => number,
): TableColumn<Row> {
  return {
    key: 'record',
    label,
    value: ({ wins, losses }) => [wins, -losses],
    cell: (row) => (
      <RecordBar wins={row.wins} losses={row.losses} undecided={matches(row) - row.wins - row.losses} />
    ),
  };
}

export function winRateColumn<Row extends Outcomes>(side: SideName): TableColumn<Row> {
  return {
    key: 'winRate',
    label: t('stats.col.winRate', { side }),
    strong: true,
    value: ({ winRate }) => winRate,
    decided: ({ wins, losses }) => wins + losses,
    cell: ({ winRate }) =>
      winRate === null ? <NoFigure>{formatWinRate(null)}</NoFigure> : formatWinRate(winRate),
    state: ({ winRate }) => (winRate === null ? 'empty' : null),
  };
}

/** The columns for record and win rate, with tips. */
export function outcomeColumns<Row extends Outcomes>(
  side: SideName,
  counted: 'units' | 'compositions',
  matches: (row: Row) => number,
): TableColumn<Row>[] {
  return [
    { ...recordColumn(t('common.record'), matches), help: t('stats.col.record.tip') },
    {
      ...winRateColumn(side),
      help: t(`stats.col.winRate.${counted}.tip`, { side, gate: THIN_DECIDED }),
    },
  ];
}

/** The note on how many rows come last because they count too few matches. */
export function thinSentence(counted: 'units' | 'compositions', count: number, total: number): string {
  const all = count >= total ? '.all' : '';
  return t(`stats.thin.${counted}${all}`, { n: count, gate: THIN_DECIDED });
}
