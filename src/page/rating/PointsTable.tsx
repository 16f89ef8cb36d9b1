// A table of every observed rating, also those that the chart leaves out.
import type { RatingPoint } from '@orvane/shared';
import { Button } from '../kit/controls.tsx';
import { formatWhen } from '../kit/formatters.ts';
import { ColumnTable, type TableColumn } from '../kit/lists/ColumnTable.tsx';
import { rich, t } from '../kit/messages.tsx';
import { type NewestRow, NewestRows } from './NewestRows.tsx';
import { ChangeText } from './SessionsTable.tsx';

const POINTS_PAGE = 500;

interface PointsTableProps {
  points: readonly RatingPoint[];
  onOpenMatch(matchId: string): void;
}

export function PointsTable({ points, onOpenMatch }: PointsTableProps) {
  const columns: TableColumn<NewestRow<RatingPoint>>[] = [
    {
      key: 'observed',
      label: t('rating.col.observed'),
      words: true,
      cell: ({ row }) => formatWhen(row.observedAt),
    },
    { key: 'rating', label: t('rating.col.rating'), cell: ({ row }) => row.rating },
    {
      key: 'change',
      label: t('rating.col.change'),
      cell({ row, index }) {
        const before = points[index - 1];
        if (before === undefined) return <span className="dim">{t('rating.points.first')}</span>;
        return <ChangeText change={row.rating - before.rating} />;
      },
    },
    {
      key: 'source',
      label: t('rating.col.source'),
      words: true,
      cell: ({ row }) => <span className="mute">{t(`rating.source.${row.source}`)}</span>,
    },
    {
      key: 'match',
      label: t('common.screen.match'),
      words: true,
      cell: ({ row: { matchId, selfWon } }) =>
        matchId === null ? (
          <span className="dim">{t('rating.points.noMatch')}</span>
        ) : (
          <OpenMatch matchId={matchId} selfWon={selfWon} onOpenMatch={onOpenMatch} />
        ),
    },
  ];
  return (
    <NewestRows rows={points} page={POINTS_PAGE} of="points">
      {(newest) => (
        <ColumnTable name="points" columns={columns} rows={newest} rowKey={({ index }) => index} />
      )}
    </NewestRows>
  );
}

interface OpenMatchProps {
  matchId: string;
  selfWon: boolean | null;
  onOpenMatch(matchId: string): void;
}

function OpenMatch({ matchId, selfWon, onOpenMatch }: OpenMatchProps) {
  const verdict = selfWon === null ? 'match' : selfWon ? 'win' : 'loss';
  const id = <code className="dim">{matchId}</code>;
  return (
    <Button look="text" onClick={() => onOpenMatch(matchId)}>
      {/* The span keeps the pieces of the text together, as a button puts gaps between its children. */}
      <span>{rich(`rating.points.${verdict}`, { id })}</span>
    </Button>
  );
}
