// How the player fared with and without the first pick, and what opponents took with theirs.
import type { StatsReport } from '@orvane/shared';
import { useState } from 'react';
import { Button } from '../kit/controls.tsx';
import { joinSentences } from '../kit/formatters.ts';
import { ColumnTable, type TableColumn } from '../kit/lists/ColumnTable.tsx';
import { countColumn, unitColumn } from '../kit/lists/cells.tsx';
import { t } from '../kit/messages.tsx';
import { recordColumn, winRateColumn } from './win-rates.tsx';

/**
 * Feeds two tables from one part of the report: the record by who picked first, and the units that
 * opponents opened with. Each has a sentence that says how many matches stand behind it. The
 * second table depends on the first, as the number of matches in which the opponent picked first
 * is read from the first table's rows.
 */
type FirstPick = StatsReport['firstPick'];

/** How many rows are shown before the player opens the whole list. */
const OPENERS_SHOWN = 8;

export function FirstPickTable({ usage }: { usage: FirstPick }) {
  const columns: TableColumn<FirstPick['rows'][number]>[] = [
    {
      key: 'firstPick',
      label: t('stats.col.whoPickedFirst'),
      words: true,
      // The value is part of the message key, so each kind of row in the report needs its own
      // message.
      cell: ({ firstPick }) => t(`stats.firstPick.${firstPick}`),
    },
    countColumn('matches', t('common.col.matches'), ({ matches }) => matches),
    recordColumn(t('stats.col.yourRecord'), ({ matches }) => matches),
    winRateColumn('self'),
  ];
  return (
    <ColumnTable
      name="firstPick"
      columns={columns}
      rows={usage.rows}
      rowKey={({ firstPick }) => firstPick}
      rowProps={({ firstPick }) => ({ 'data-first-pick': firstPick })}
    />
  );
}

/**
 * Matches in which nobody knows who picked first are mentioned only if there are any.
 */
export function firstPickSentence({ denominators: { observed, qualifying, unknown } }: FirstPick): string {
  return joinSentences([
    unknown > 0
      ? t('stats-text.firstPick.unknown', { observed, qualifying, unknown })
      : t('stats-text.firstPick', { observed, qualifying }),
    t('stats-text.firstPick.record'),
  ]);
}

function opponentFirst({ rows }: FirstPick): number {
  // The report may have no row for the opponent, for instance when there are no matches. That
  // counts as 0.
  return rows.find(({ firstPick }) => firstPick === 'opponent')?.matches ?? 0;
}

export function OpenersTable({ usage }: { usage: FirstPick }) {
  const [open, setOpen] = useState(false);
  const { opponentOpeners: openers } = usage;
  // With 11 openers, 8 are shown and the button offers 3 more. With 5 this is -3, so there is no
  // button and `slice` returns the whole list.
  const more = openers.length - OPENERS_SHOWN;
  const columns: TableColumn<FirstPick['opponentOpeners'][number]>[] = [
    unitColumn(t('common.col.unit'), (row) => row, 'opponent'),
    countColumn('times', t('stats.col.times'), ({ matches }) => matches),
    recordColumn(t('stats.col.yourRecord'), ({ matches }) => matches),
  ];
  // An empty list has two reasons, told apart by `opponentFirst`: the opponent never picked first,
  // or did but no opener was observed.
  return (
    <>
      <ColumnTable
        name="openers"
        columns={columns}
        rows={open ? openers : openers.slice(0, OPENERS_SHOWN)}
        rowKey={({ templateId }) => templateId}
        rowProps={({ templateId }) => ({ 'data-unit': templateId })}
        none={t(opponentFirst(usage) === 0 ? 'stats.openers.noneFirst' : 'stats.openers.noneObserved')}
      />
      {more > 0 && (
        <div>
          <Button small aria-expanded={open} onClick={() => setOpen(!open)}>
            {open ? t('stats.openers.showFewer') : t('stats.openers.showMore', { n: more })}
          </Button>
        </div>
      )}
    </>
  );
}

export function openersSentence(usage: FirstPick): string {
  const counted = usage.denominators.openersObserved;
  // The matches in which the opponent picked first but the opener was not observed. With 12 such
  // matches and 9 openers observed, 3 were left out.
  const left = opponentFirst(usage) - counted;
  return joinSentences([
    left > 0 ? t('stats-text.openers.leftOut', { counted, left }) : t('stats-text.openers', { counted }),
    t('stats-text.openers.record'),
  ]);
}
