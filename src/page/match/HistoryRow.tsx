// One stored match in a list: who, won or lost, by how much, and with which units.
import type { MatchSummaryView, SideName, SideView } from '@orvane/shared';
import { memo } from 'react';
import {
  formatDelta,
  formatList,
  formatRating,
  formatStarLink,
  type OwnRating,
  ownRating,
  shortened,
  timeAgo,
} from '../kit/formatters.ts';
import {
  playerFacts,
  sideRef,
  surrenderMark,
  teamLabel,
  VERDICT_TONE,
  VERDICT_WORD,
  verdictOf,
} from '../kit/labels.ts';
import { t } from '../kit/messages.tsx';
import { type TipContent, tipProps } from '../kit/tips.ts';
import { RosterStrip, StatusBadge, TagLine } from '../kit/units.tsx';
import { Verbatim } from '../kit/Verbatim.tsx';
import './HistoryRow.css';

/**
 * The height of a row in px, which depends on the width of the window. With a wrong one, the list would change its length
 * while it is scrolled. The styles have the same limits, but for the width of the list, which is 264 px less.
 */
export function historyRowHeight(): number {
  if (innerWidth < 1224) return 166;
  return innerWidth < 1564 ? 99 : 115;
}

interface HistoryRowProps {
  match: MatchSummaryView;
  /** The present time in milliseconds. */
  now: number;
  onOpen(matchId: string): void;
}

function HistoryRow({ match, now, onOpen }: HistoryRowProps) {
  const { self, opponent, selfTeam } = match;
  const own = ownRating(match);
  const verdict = verdictOf(match);
  const surrendered = surrenderMark(match);
  const when = timeAgo(match.playedAt, now);
  const placed = selfTeam !== null;
  return (
    <div className="history-row" data-unplaced={!placed || undefined}>
      <button
        type="button"
        className="open-row"
        aria-label={rowLabel(match, when)}
        onClick={() => onOpen(match.matchId)}
      >
        <span className="history-row__when mute small">{when}</span>
        <Player
          side="self"
          player={self}
          rating={own.rating}
          tip={placed ? ownRatingTip(own.instant) : null}
        />
        <div className="history-row__roster" data-side="self">
          <RosterStrip roster={self.roster} side="self" owner={sideRef('self', selfTeam)} />
        </div>
        <div className="history-row__result">
          <span className="history-row__verdict tone" data-tone={VERDICT_TONE[verdict]}>
            {VERDICT_WORD[verdict]}
          </span>
          <span>{formatDelta(match.ratingDelta)}</span>
          {surrendered !== null && <span className="dim small">{surrendered}</span>}
          {/* The verdict of an unfinished match says so already. */}
          {verdict !== 'unfinished' && <StatusBadge status={match.status} />}
        </div>
        <div className="history-row__roster" data-side="opponent">
          <RosterStrip roster={opponent.roster} side="opponent" owner={sideRef('opponent', selfTeam)} />
        </div>
        <Player
          side="opponent"
          player={opponent}
          rating={match.opponentRating}
          tip={placed ? opponentRatingTip() : null}
        />
      </button>
    </div>
  );
}

/** Compares the time as text ("5 minutes ago"), as `now` changes all the time. */
export const MemoHistoryRow = memo(
  HistoryRow,
  (before, after) =>
    before.match === after.match &&
    before.onOpen === after.onOpen &&
    timeAgo(before.match.playedAt, before.now) === timeAgo(after.match.playedAt, after.now),
);

interface PlayerProps {
  side: SideName;
  player: SideView;
  rating: number | null;
  /** Explains the rating; null when it is unknown which side was the player's. */
  tip: TipContent | null;
}

function Player({ side, player, rating, tip }: PlayerProps) {
  const { displayName, starLinkLevel, firstPick, tags } = player;
  return (
    <div className="history-row__player" data-side={side}>
      <span className="history-row__name side">
        {displayName === null ? t('match.player.noName') : <Verbatim>{displayName}</Verbatim>}
      </span>
      <span className="mute small">
        <Verbatim>{formatList(playerFacts(player), 'plain')}</Verbatim>
      </span>
      <span className="small dots">
        <span {...(tip && tipProps(tip))}>{formatRating(rating)}</span>
        <span className="dim">{formatStarLink(starLinkLevel)}</span>
      </span>
      {(firstPick === true || tags.length > 0) && (
        <span className="history-row__marks small">
          {firstPick === true && <span className="dim">{t('match.side.firstPick')}</span>}
          {tags.length > 0 && <TagLine tags={tags} />}
        </span>
      )}
    </div>
  );
}

function ownRatingTip(instant: OwnRating['instant']): TipContent {
  switch (instant) {
    case 'after':
      return { title: t('match.rating.after'), body: t('match.rating.after.tip') };
    case 'going-in':
      return { title: t('match.rating.goingIn'), body: t('match.rating.goingIn.tip') };
    case 'unknown':
      return { title: t('match.rating.yours'), body: t('match.rating.unknown.tip') };
  }
}

function opponentRatingTip(): TipContent {
  return { title: t('match.rating.opponent'), body: t('match.rating.opponent.tip') };
}

const nameOr = ({ displayName }: SideView, unnamed: string): string =>
  displayName === null ? unnamed : shortened(displayName);

/** The row's accessible name. */
function rowLabel(match: MatchSummaryView, when: string): string {
  const { self, opponent, selfTeam } = match;
  const verdict = VERDICT_WORD[verdictOf(match)];
  if (selfTeam !== null)
    return t('match.row.aria', {
      verdict,
      opponent: nameOr(opponent, t('match.row.unnamedOpponent')),
      when,
    });
  return t('match.row.unplaced.aria', {
    verdict,
    first: nameOr(self, t('match.row.unnamedPlayer')),
    firstTeam: teamLabel(self.team),
    second: nameOr(opponent, t('match.row.unnamedPlayer')),
    secondTeam: teamLabel(opponent.team),
    when,
  });
}
