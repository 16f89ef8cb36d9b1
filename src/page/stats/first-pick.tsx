// How the player fared with and without the first pick, and what opponents took with theirs.
import type { StatsReport } from '@orvane/shared';
import { useState } from 'react';
import { CountCell, FigureCell, NoRows, RecordBar, UnitCell } from '../kit/cells.tsx';
import { Button } from '../kit/controls.tsx';
import { formatInteger, joinSentences } from '../kit/formatters.ts';
import { formatWinRate } from '../kit/labels.ts';
import { t } from '../kit/messages.tsx';
import { Table } from '../kit/Table.tsx';
import { winRateLabel } from './win-rates.tsx';

type FirstPick = StatsReport['firstPick'];

/** The opener rows that are shown before the list is opened. */
const OPENERS_SHOWN = 8;

export function FirstPickTable({ usage }: { usage: FirstPick }) {
  return (
    <Table name="firstPick">
      <thead>
        <tr>
          <th scope="col">{t('stats.col.whoPickedFirst')}</th>
          <th scope="col" className="num">
            {t('common.col.matches')}
          </th>
          <th scope="col" className="num">
            {t('stats.col.yourRecord')}
          </th>
          <th scope="col" className="num">
            {winRateLabel('self')}
          </th>
        </tr>
      </thead>
      <tbody>
        {usage.rows.map(({ firstPick, matches, wins, losses, winRate }) => (
          <tr key={firstPick} data-first-pick={firstPick}>
            <td>{t(`stats.firstPick.${firstPick}`)}</td>
            <CountCell value={matches} />
            <td>
              <RecordBar wins={wins} losses={losses} undecided={matches - wins - losses} />
            </td>
            <FigureCell strong={winRate !== null} empty={winRate === null}>
              {formatWinRate(winRate)}
            </FigureCell>
          </tr>
        ))}
      </tbody>
    </Table>
  );
}

export function firstPickSentence({ denominators: { observed, qualifying, unknown } }: FirstPick): string {
  return joinSentences([
    unknown > 0
      ? t('stats-text.firstPick.unknown', { observed, qualifying, unknown })
      : t('stats-text.firstPick', { observed, qualifying }),
    t('stats-text.firstPick.record'),
  ]);
}

export function opponentFirst({ rows }: FirstPick): number {
  return rows.find(({ firstPick }) => firstPick === 'opponent')?.matches ?? 0;
}

export function OpenersTable({ usage }: { usage: FirstPick }) {
  const [open, setOpen] = useState(false);
  const { opponentOpeners: openers } = usage;
  if (openers.length === 0)
    return (
      <NoRows>
        {t(opponentFirst(usage) === 0 ? 'stats.openers.noneFirst' : 'stats.openers.noneObserved')}
      </NoRows>
    );
  const more = openers.length - OPENERS_SHOWN;
  return (
    <>
      <Table name="openers">
        <thead>
          <tr>
            <th scope="col">{t('common.col.unit')}</th>
            <th scope="col" className="num">
              {t('stats.col.times')}
            </th>
            <th scope="col" className="num">
              {t('stats.col.yourRecord')}
            </th>
          </tr>
        </thead>
        <tbody>
          {(open ? openers : openers.slice(0, OPENERS_SHOWN)).map((row) => (
            <tr key={row.templateId} data-unit={row.templateId}>
              <td>
                <UnitCell unit={row} side="opponent" />
              </td>
              <FigureCell>{formatInteger(row.matches)}</FigureCell>
              <td>
                <RecordBar
                  wins={row.wins}
                  losses={row.losses}
                  undecided={row.matches - row.wins - row.losses}
                />
              </td>
            </tr>
          ))}
        </tbody>
      </Table>
      {more > 0 && (
        <div>
          <Button look="quiet" small aria-expanded={open} onClick={() => setOpen(!open)}>
            {open ? t('stats.openers.showFewer') : t('stats.openers.showMore', { n: more })}
          </Button>
        </div>
      )}
    </>
  );
}

export function openersSentence(usage: FirstPick): string {
  const counted = usage.denominators.openersObserved;
  const left = opponentFirst(usage) - counted;
  return joinSentences([
    left > 0 ? t('stats-text.openers.leftOut', { counted, left }) : t('stats-text.openers', { counted }),
    t('stats-text.openers.record'),
  ]);
}
