// A table of the play sessions. Each has a button that makes the chart show this session alone.
import { Button } from '../kit/controls.tsx';
import { formatCountdown, formatDelta } from '../kit/formatters.ts';
import { wholeTimes } from '../kit/line-ends.ts';
import { ColumnTable, type TableColumn } from '../kit/lists/ColumnTable.tsx';
import { countColumn } from '../kit/lists/cells.tsx';
import { t } from '../kit/messages.tsx';
import { tipItem } from '../kit/tips.ts';
import { type NewestRow, NewestRows } from './NewestRows.tsx';
import { type RatingSession, sessionWhen } from './sessions.ts';

const SESSIONS_PAGE = 20;

/**
 * `focus` and each table row's index must count sessions in the same way as `chartLayout`, which
 * matches `focus` against positions in its own session list.
 */
interface SessionsTableProps {
  sessions: readonly RatingSession[];
  /** The index of the session that is charted alone. */
  focus: number | null;
  /**
   * Null ends the lone view and brings back all sessions.
   */
  onFocus(index: number | null): void;
}

/**
 * Pairs a session with its index, so the cells can number it and compare it with `focus`.
 */
type Row = NewestRow<RatingSession>;

export function SessionsTable({ sessions, focus, onFocus }: SessionsTableProps) {
  // Built anew on each render, because the cells of the last column close over `focus` and
  // `onFocus`.
  const columns: TableColumn<Row>[] = [
    {
      key: 'session',
      label: t('rating.col.session'),
      words: true,
      cell: ({ row, index }) => (
        <>
          <span className="dim">{`#${index + 1}`}</span> {wholeTimes(sessionWhen(row))}
        </>
      ),
    },
    {
      key: 'length',
      label: t('rating.col.length'),
      // `to` is the index after the last point, so a difference of 1 means a single point. Its
      // start and end are the same moment, and a length would read as zero.
      cell: ({ row: { from, to, startAt, endAt } }) =>
        to - from === 1 ? t('rating.sessions.oneObservation') : formatCountdown(endAt - startAt),
    },
    countColumn('matches', t('common.col.matches'), ({ row }) => row.matches),
    { key: 'wonLost', label: t('rating.col.wonLost'), cell: ({ row }) => <WonLost session={row} /> },
    {
      key: 'rating',
      label: t('rating.col.rating'),
      cell: ({ row: { startRating, endRating } }) => `${startRating} → ${endRating}`,
    },
    {
      key: 'change',
      label: t('rating.col.change'),
      // Measured from the session's own first point. A session that runs 100, 90, 120 shows a
      // change of 20, and one with a single point shows 0, whatever the rating was in the session
      // before.
      cell: ({ row: { startRating, endRating } }) => <ChangeText change={endRating - startRating} />,
    },
    {
      key: 'range',
      label: t('rating.col.lowHigh'),
      // Taken over all points of the session, drawn or not, so 100, 90, 120 gives 90–120 here but
      // 100 → 120 under the rating.
      cell: ({ row: { low, high } }) => <span className="mute">{`${low}–${high}`}</span>,
    },
    {
      key: 'chart',
      label: t('rating.col.chart'),
      spoken: true,
      // `charted` is 0 when no point of the session changed the rating or ended a match.
      cell: ({ row, index }) => (
        <ChartAlone charted={row.charted > 0} focused={index === focus} index={index} onFocus={onFocus} />
      ),
    },
  ];
  // `startAt` can serve as the key, since a pause lies between any two sessions and no two start
  // together. `data-focused` is undefined rather than false, because React would write false out
  // as an attribute and a selector for its mere presence would then match every row.
  return (
    <NewestRows rows={sessions} page={SESSIONS_PAGE} of="sessions">
      {(newest) => (
        <ColumnTable
          name="sessions"
          className="rating-sessions"
          columns={columns}
          rows={newest}
          rowKey={({ row }) => row.startAt}
          rowProps={({ index }) => ({
            'data-session': index,
            'data-focused': index === focus || undefined,
          })}
        />
      )}
    </NewestRows>
  );
}

function WonLost({ session: { matches, wins, losses } }: { session: RatingSession }) {
  // Matches whose verdict is null are in `matches` but in neither count: 5 matches with 2 wins and
  // 2 losses leave 1.
  const undecided = matches - wins - losses;
  return (
    <>
      {`${wins}–${losses}`}
      {undecided > 0 && (
        <span
          className="rating-sessions__undecided dim"
          {...tipItem({
            title: t('rating.sessions.noVerdict'),
            body: t('rating.sessions.noVerdict.tip', { n: undecided }),
          })}
        >
          {` ${t('rating.sessions.undecided', { n: undecided })}`}
        </span>
      )}
    </>
  );
}

interface ChartAloneProps {
  charted: boolean;
  focused: boolean;
  index: number;
  onFocus(index: number | null): void;
}

function ChartAlone({ charted, focused, index, onFocus }: ChartAloneProps) {
  // A session that is charted alone always keeps its button, the way back to all sessions.
  if (!charted && !focused) {
    const title = t('rating.sessions.notCharted');
    return (
      <span className="dim" {...tipItem({ title, body: t('rating.sessions.notCharted.tip') })}>
        {title}
      </span>
    );
  }
  // A press on the focused session passes null; a press on another replaces the focus, as there is
  // only one.
  return (
    <Button look="text" aria-pressed={focused} onClick={() => onFocus(focused ? null : index)}>
      {t(focused ? 'rating.sessions.showAll' : 'rating.sessions.chartAlone')}
    </Button>
  );
}

/** A change of the rating, coloured as a gain or a loss. */
export function ChangeText({ change }: { change: number }) {
  // No change gets no tone, and React then leaves the attribute out.
  const tone = change === 0 ? undefined : change > 0 ? 'victory' : 'defeat';
  return (
    <span className="tone" data-tone={tone}>
      {formatDelta(change)}
    </span>
  );
}
