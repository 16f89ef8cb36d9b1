// Everyone the player has faced in a stored match, with the record against them.
import type { OpponentSummary } from '@orvane/shared';
import { memo, useEffect, useRef } from 'react';
import { formatList, formatStarLink, shortened, timeAgo } from '../kit/formatters.ts';
import { Ghost, GhostPlates } from '../kit/Ghost.tsx';
import { playerFacts, recordLabel } from '../kit/labels.ts';
import { Empty, Notice, ScreenHeader, useNow } from '../kit/layout.tsx';
import { wholeCounts } from '../kit/line-ends.ts';
import { Rows } from '../kit/lists/Rows.tsx';
import { rich, t, wrap } from '../kit/messages.tsx';
import { orvane, useAsync, useIpcEvent } from '../kit/requests.ts';
import { tipProps } from '../kit/tips.ts';
import { TagLine } from '../kit/units.tsx';
import { Verbatim } from '../kit/Verbatim.tsx';
import { FieldedStrip } from './fielded-units.tsx';
import './Opponents.css';

interface OpponentsScreenProps {
  /** False while the screen of an opponent or of a match with them covers the list. */
  visible: boolean;
  onOpen(pseudonym: string): void;
}

/** The estimated height in px of a row that was not drawn yet. */
const ROW_HEIGHT = 91;

export function OpponentsScreen({ visible, onOpen }: OpponentsScreenProps) {
  const { data, error, reload } = useAsync(() => orvane().opponents.list(), 'opponents');
  useIpcEvent('matches:changed', reload);
  // Loads the list again on the way back from an opponent, whose note may have changed. An effect's cleanup does that, as
  // the effect itself would also run at first, when `useAsync` loads the list anyway.
  useEffect(() => (visible ? undefined : reload), [visible, reload]);
  const list = useRef<HTMLDivElement>(null);
  const now = useNow();
  return (
    <div className="screen-fixed">
      <ScreenHeader title={t('common.screen.opponents')}>
        {data === null ? error === null && t('common.loading') : t('opponents.faced', { n: data.total })}
      </ScreenHeader>
      <div className="screen-fixed__notices">
        {error !== null && <Notice tone="error">{t('opponents.loadFailed', { error })}</Notice>}
      </div>
      <div className="screen-fixed__list" ref={list} tabIndex={-1}>
        {data?.opponents.length === 0 && (
          <Empty title={t('opponents.empty.title')} shape={<GhostOpponents />}>
            {t('opponents.empty.body')}
          </Empty>
        )}
        {data !== null && data.opponents.length > 0 && (
          <Rows
            items={data.opponents}
            itemKey={({ pseudonym }) => pseudonym}
            height={ROW_HEIGHT}
            scroller={list}
            className="opponents"
          >
            {(opponent) => (
              <OpponentRow opponent={opponent} lastSeen={timeAgo(opponent.lastSeen, now)} onOpen={onOpen} />
            )}
          </Rows>
        )}
      </div>
    </div>
  );
}

function GhostOpponents() {
  return (
    <div className="opponents" data-side="opponent">
      {[1, 2].map((row) => (
        <div key={row} className="opponent-row">
          <Ghost chars={14} lines={3} />
          <GhostPlates count={5} />
          <Ghost chars={8} lines={2} />
          <Ghost chars={8} lines={2} />
          <Ghost chars={6} />
        </div>
      ))}
    </div>
  );
}

interface OpponentRowProps {
  opponent: OpponentSummary;
  /** How long ago, in words. */
  lastSeen: string;
  onOpen(pseudonym: string): void;
}

const OpponentRow = memo(({ opponent, lastSeen, onOpen }: OpponentRowProps) => {
  const { displayName, note, lastRating, wins, losses, undecided } = opponent;
  const record = recordLabel(wins, losses, undecided);
  const name =
    displayName === null
      ? t('opponents.row.ariaUnnamed', { record, lastSeen })
      : t('opponents.row.aria', { name: shortened(displayName), record, lastSeen });
  return (
    <button
      type="button"
      className="opponent-row open-row"
      aria-label={name}
      onClick={() => onOpen(opponent.pseudonym)}
    >
      <div className="opponent-row__player" data-side="opponent">
        <span>
          <span className="side strong">
            {displayName === null ? t('opponents.name.notCaptured') : <Verbatim>{displayName}</Verbatim>}
          </span>
          {note !== null && note.text !== '' && (
            <span
              className="opponent-row__note small dim"
              {...tipProps({ title: t('opponents.note.label'), body: note.text })}
            >
              {t('opponents.note.marker')}
            </span>
          )}
        </span>
        <span className="small mute">
          <Verbatim>{formatList(playerFacts(opponent), 'plain')}</Verbatim>
        </span>
        <span className="small dim dots">
          <span>{formatStarLink(opponent.starLinkLevel)}</span>
          <span>
            {lastRating === null
              ? t('opponents.rating.unknown')
              : t('opponents.rating.value', { rating: String(lastRating) })}
          </span>
        </span>
        {note !== null && note.tags.length > 0 && <TagLine tags={note.tags} />}
      </div>
      <FieldedStrip units={opponent.mostFielded} />
      <span className="opponent-row__figure">
        {/* 0, as undecided matches follow in smaller letters. */}
        <span className="strong">{recordLabel(wins, losses, 0)}</span>
        <span className="opponent-row__record small dim dots">
          <span>{t('opponents.row.record')}</span>
          {undecided > 0 && <span>{wholeCounts(t('stats.record.undecided', { n: undecided }))}</span>}
        </span>
      </span>
      <span className="opponent-row__figure">
        {rich(
          'opponents.row.matches',
          { n: opponent.matches },
          { count: wrap('span', { className: 'strong' }), label: wrap('span', { className: 'small dim' }) },
        )}
      </span>
      <span className="small mute">{lastSeen}</span>
    </button>
  );
});
