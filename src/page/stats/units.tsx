// Which units a side fielded, and how it fared with them.
import type { SideName, StatsReport, UnitStatsRow } from '@orvane/shared';
import { formatFixed, joinSentences, NOTHING } from '../kit/formatters.ts';
import { unitLabel } from '../kit/labels.ts';
import { SortedTable, type TableColumn } from '../kit/lists/ColumnTable.tsx';
import { countColumn, unitColumn } from '../kit/lists/cells.tsx';
import { t } from '../kit/messages.tsx';
import { tipItem } from '../kit/tips.ts';
import { outcomeColumns, thinSentence } from './win-rates.tsx';

/**
 * Builds the table of units for one side, from how often each was fielded to its place in the
 * draft and the bans against or by that side. The outcome columns and the note on thin rows come
 * from `win-rates.tsx`, as for the compositions. Rows and side arrive together in the usage, so
 * headings and tips always match the rows.
 */
type Usage = StatsReport['units'][SideName];

function unitColumns(side: SideName): TableColumn<UnitStatsRow>[] {
  // The tips name the columns of the Bans table, which counts the same bans.
  const bySelf = t('stats.col.bannedBySelf');
  const byOpponent = t('stats.col.bannedByOpponent');
  // `own` is the heading for bans by the side shown, `other` for those by its opponent. For
  // 'self', the tip on draft bans names the opponent's column and the tip on bans before the draft
  // names the player's own. For 'opponent' the two swap.
  const [own, other] = side === 'self' ? [bySelf, byOpponent] : [byOpponent, bySelf];
  return [
    unitColumn(t('common.col.unit'), (row) => row, side),
    countColumn('fielded', t('stats.col.fielded'), ({ fielded }) => fielded),
    ...outcomeColumns<UnitStatsRow>(side, 'units', ({ fielded }) => fielded),
    {
      ...countColumn('openedWith', t('stats.col.openedWith'), ({ openedWith }) => openedWith),
      help: t('stats.col.openedWith.tip'),
    },
    {
      key: 'avgPick',
      label: t('stats.col.avgPick'),
      help: t('stats.col.avgPick.tip'),
      first: 'asc',
      // The raw average, so that sorting doesn't depend on the formatted text. It is null for a
      // unit without an average, which is marked 'empty'.
      value: ({ avgPick }) => avgPick,
      cell: (row) => <AvgPick row={row} />,
      state: ({ avgPick }) => (avgPick === null ? 'empty' : null),
    },
    {
      ...countColumn(
        'bannedInDraft',
        t('stats.col.bannedInDraft', { side }),
        ({ bannedInDraft }) => bannedInDraft,
      ),
      help: t('stats.col.bannedInDraft.tip', { side, column: other }),
    },
    {
      ...countColumn('preBanned', t('stats.col.preBanned', { side }), ({ preBanned }) => preBanned),
      help: t('stats.col.preBanned.tip', { side, column: own }),
    },
  ];
}

/**
 * The thin note gets the count and the total from the table and only words them.
 */
export function UnitsTable({ usage: { rows, side } }: { usage: Usage }) {
  return (
    <SortedTable
      name="units"
      long
      columns={unitColumns(side)}
      rows={rows}
      rowKey={({ templateId }) => templateId}
      rowProps={({ templateId }) => ({ 'data-unit': templateId })}
      none={t('stats.units.none')}
      thinNote={(count, total) => thinSentence('units', count, total)}
    />
  );
}

function AvgPick({ row }: { row: UnitStatsRow }) {
  const { avgPick, drafted, openedWith } = row;
  // Tested against null, as only null means that there is no average. The same test then decides
  // the dash in the cell and the text of the tip.
  const pick = avgPick === null ? null : formatFixed(avgPick, 1);
  // The average is given with the number of drafts behind it, so the reader can see how much it
  // rests on.
  const meta =
    pick === null
      ? [t('stats.units.pick.none')]
      : [
          t('stats.units.pick.average', { pick, drafts: drafted }),
          t('stats.units.pick.openedWith', { n: openedWith }),
        ];
  return <span {...tipItem({ title: unitLabel(row), meta })}>{pick ?? NOTHING}</span>;
}

export function unitsSentence({ side, denominators }: Usage): string {
  // Three different bases: rosters for the fielded counts, observed drafts for the picks and draft
  // bans, and observed bans before the draft for the last column.
  const { rosters, qualifying, draftObserved, preBanObserved } = denominators;
  return joinSentences([
    t('stats-text.units.over', { side, rosters, qualifying }),
    t('stats-text.units.record'),
    t('stats-text.units.counted', { side, draft: draftObserved, preBan: preBanObserved }),
  ]);
}
