// The play sessions in figures, each of which the chart can draw alone.
import { mark } from '@orvane/shared';
import { Button } from '../kit/controls.tsx';
import { formatDelta, formatInteger } from '../kit/formatters.ts';
import { t } from '../kit/messages.tsx';
import { Table } from '../kit/Table.tsx';
import { tipProps } from '../kit/tips.ts';
import { NewestRows } from './NewestRows.tsx';
import { formatCountdown, type RatingSession, sessionWhen } from './rating-model.ts';

const SESSIONS_PAGE = 20;

export interface SessionsTableProps {
  sessions: readonly RatingSession[];
  /** The index of the session that is charted alone. */
  focus: number | null;
  onFocus(index: number | null): void;
}

export function SessionsTable({ sessions, focus, onFocus }: SessionsTableProps) {
  return (
    <NewestRows
      rows={sessions}
      page={SESSIONS_PAGE}
      older={t('rating.sessions.older')}
      counted={(shown, total) =>
        t('rating.sessions.newest', { shown: formatInteger(shown), total: formatInteger(total) })
      }
    >
      {(newest) => (
        <Table name="sessions" className="rating-sessions">
          <thead>
            <tr>
              <th scope="col">{t('rating.col.session')}</th>
              <th scope="col" className="num">
                {t('rating.col.length')}
              </th>
              <th scope="col" className="num">
                {t('common.col.matches')}
              </th>
              <th scope="col" className="num">
                {t('rating.col.wonLost')}
              </th>
              <th scope="col" className="num">
                {t('rating.col.rating')}
              </th>
              <th scope="col" className="num">
                {t('rating.col.change')}
              </th>
              <th scope="col" className="num">
                {t('rating.col.lowHigh')}
              </th>
              <th scope="col">
                <span className="spoken">{t('rating.col.chart')}</span>
              </th>
            </tr>
          </thead>
          <tbody>
            {newest.map(({ row, index }) => (
              <SessionRow
                key={row.startAt}
                session={row}
                index={index}
                focused={index === focus}
                onFocus={onFocus}
              />
            ))}
          </tbody>
        </Table>
      )}
    </NewestRows>
  );
}

interface SessionRowProps extends Pick<SessionsTableProps, 'onFocus'> {
  session: RatingSession;
  index: number;
  focused: boolean;
}

function SessionRow({ session, index, focused, onFocus }: SessionRowProps) {
  const { from, to, startAt, endAt, matches, wins, losses, startRating, endRating, low, high } = session;
  const undecided = matches - wins - losses;
  const change = endRating - startRating;
  return (
    <tr {...mark('session', String(index))} data-focused={focused || undefined}>
      <td>
        <span className="dim">{`#${index + 1}`}</span> {sessionWhen(session)}
      </td>
      <td className="num">
        {to - from === 1 ? t('rating.sessions.oneObservation') : formatCountdown(endAt - startAt)}
      </td>
      <td className="num">{formatInteger(matches)}</td>
      <td className="num">
        {`${wins}–${losses}`}
        {undecided > 0 && (
          <span
            className="rating-sessions__undecided dim"
            {...tipProps({
              title: t('rating.sessions.noVerdict'),
              body: t('rating.sessions.noVerdict.tip', { n: undecided }),
            })}
          >
            {` ${t('rating.sessions.undecided', { n: undecided })}`}
          </span>
        )}
      </td>
      <td className="num">{`${startRating} → ${endRating}`}</td>
      <td className="num">
        <ChangeText change={change} />
      </td>
      <td className="num mute">{`${low}–${high}`}</td>
      <td className="num">
        {session.charted === 0 && !focused ? (
          <span
            className="dim"
            {...tipProps({
              title: t('rating.sessions.notCharted'),
              body: t('rating.sessions.notCharted.tip'),
            })}
          >
            {t('rating.sessions.notCharted')}
          </span>
        ) : (
          <Button look="text" aria-pressed={focused} onClick={() => onFocus(focused ? null : index)}>
            {t(focused ? 'rating.sessions.showAll' : 'rating.sessions.chartAlone')}
          </Button>
        )}
      </td>
    </tr>
  );
}

/** A change of the rating, in the colour of what it meant. */
export function ChangeText({ change }: { change: number }) {
  const tone = change === 0 ? undefined : change > 0 ? 'victory' : 'defeat';
  return (
    <span className="tone" data-tone={tone}>
      {formatDelta(change)}
    </span>
  );
}
