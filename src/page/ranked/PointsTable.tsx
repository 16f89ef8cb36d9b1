// Every rating that was observed, also those that the chart leaves out.
import type { RatingPoint } from '@orvane/shared';
import { Button } from '../kit/controls.tsx';
import { formatInteger, formatWhen } from '../kit/formatters.ts';
import { rich, t } from '../kit/messages.tsx';
import { Table } from '../kit/Table.tsx';
import { NewestRows } from './NewestRows.tsx';
import { ChangeText } from './SessionsTable.tsx';

const POINTS_PAGE = 500;

export interface PointsTableProps {
  points: readonly RatingPoint[];
  onOpenMatch(matchId: string): void;
}

export function PointsTable({ points, onOpenMatch }: PointsTableProps) {
  return (
    <NewestRows
      rows={points}
      page={POINTS_PAGE}
      older={t('rating.points.older')}
      counted={(shown, total) =>
        t('rating.points.newest', { shown: formatInteger(shown), total: formatInteger(total) })
      }
    >
      {(newest) => (
        <Table name="points">
          <thead>
            <tr>
              <th scope="col">{t('rating.col.observed')}</th>
              <th scope="col" className="num">
                {t('rating.col.rating')}
              </th>
              <th scope="col" className="num">
                {t('rating.col.change')}
              </th>
              <th scope="col">{t('rating.col.source')}</th>
              <th scope="col">{t('common.screen.match')}</th>
            </tr>
          </thead>
          <tbody>
            {newest.map(({ row, index }) => (
              <tr key={index}>
                <td>{formatWhen(row.observedAt)}</td>
                <td className="num">{row.rating}</td>
                <Change now={row} before={points[index - 1]} />
                <td className="mute">{t(`rating.source.${row.source}`)}</td>
                <td>
                  {row.matchId === null ? (
                    <span className="dim">{t('rating.points.noMatch')}</span>
                  ) : (
                    <OpenMatch matchId={row.matchId} selfWon={row.selfWon} onOpenMatch={onOpenMatch} />
                  )}
                </td>
              </tr>
            ))}
          </tbody>
        </Table>
      )}
    </NewestRows>
  );
}

function Change({ now, before }: { now: RatingPoint; before: RatingPoint | undefined }) {
  if (before === undefined) return <td className="num dim">{t('rating.points.first')}</td>;
  return (
    <td className="num">
      <ChangeText change={now.rating - before.rating} />
    </td>
  );
}

interface OpenMatchProps extends Pick<PointsTableProps, 'onOpenMatch'> {
  matchId: string;
  selfWon: boolean | null;
}

function OpenMatch({ matchId, selfWon, onOpenMatch }: OpenMatchProps) {
  const verdict = selfWon === null ? 'match' : selfWon ? 'win' : 'loss';
  const id = (
    <code key="id" className="dim">
      {matchId}
    </code>
  );
  return (
    <Button look="text" onClick={() => onOpenMatch(matchId)}>
      <span>{rich(`rating.points.${verdict}`, { id })}</span>
    </Button>
  );
}
