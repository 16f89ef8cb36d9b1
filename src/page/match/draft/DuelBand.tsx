// Who played whom, who won, and what it did to the player's rating.
import type { MatchDetailView, SideName } from '@orvane/shared';
import { formatDelta, formatList, formatRating, formatStarLink, ratingAcross } from '../../kit/formatters.ts';
import {
  modeAndMap,
  playerFacts,
  sideRef,
  sideSelect,
  surrenderMark,
  teamLabel,
  VERDICT_TONE,
  VERDICT_WORD,
  verdictOf,
} from '../../kit/labels.ts';
import { t } from '../../kit/messages.tsx';
import { tipStop } from '../../kit/tips.ts';
import { TagChips } from '../../kit/units.tsx';
import { Verbatim } from '../../kit/Verbatim.tsx';
import './DuelBand.css';

export function DuelBand({ match }: { match: MatchDetailView }) {
  return (
    <div className="duel">
      <Player match={match} side="self" />
      <Outcome match={match} />
      <Player match={match} side="opponent" />
    </div>
  );
}

/**
 * Draws either side with the same layout. What differs hangs on two things: whether the side is
 * the player's, and whether it could be placed in a team.
 */
function Player({ match, side }: { match: MatchDetailView; side: SideName }) {
  const player = match[side];
  const owner = sideRef(side, match.selfTeam);
  // At most one of these two tips is attached in a render: `unplaced` needs an owner that is not
  // placed, `own` needs one that is and the player's side. Where the condition is false, spreading
  // it adds no props.
  const unplaced = { title: t('match.unplaced'), body: t('match.unplaced.tip') };
  const own = { title: t('match.rating.yours'), body: t('match.rating.band.tip') };
  // A null display name is replaced by the page's own words in a muted style, so it does not take
  // the side's colour class. The player's rating is shown together with its change, the opponent's
  // as a single rating.
  return (
    <div className="duel__player" data-side={side}>
      <span className="mute small" {...(!owner.placed && tipStop(unplaced))}>
        {t('match.side.name', sideSelect(owner))}
      </span>
      <span className={`duel__name ${player.displayName === null ? 'mute' : 'side'}`}>
        {player.displayName === null ? t('match.player.noName') : <Verbatim>{player.displayName}</Verbatim>}
      </span>
      <span className="mute">
        <Verbatim>{formatList(playerFacts(player), 'plain')}</Verbatim>
      </span>
      <TagChips tags={player.tags} small />
      <span className="dots">
        {side === 'self' ? (
          <span {...(owner.placed && tipStop(own))}>{ratingAcross(match.selfRating, match.ratingDelta)}</span>
        ) : (
          <span>{formatRating(match.opponentRating)}</span>
        )}
        <span className="dim">{formatStarLink(player.starLinkLevel)}</span>
      </span>
    </div>
  );
}

function Outcome({ match }: { match: MatchDetailView }) {
  // Tone and word are both looked up by this one verdict, so they cannot disagree.
  const verdict = verdictOf(match);
  const surrendered = surrenderMark(match);
  // The winning team is named only when the player's team is unknown and a winner is known. With
  // `selfTeam` set, the verdict stands without that line.
  const { winnerTeam, selfTeam } = match;
  // A null rating change is still passed to `formatDelta` and keeps its place, only dimmed. The
  // surrender mark is different: when it is null, its span is left out.
  return (
    <div className="duel__outcome">
      <strong className="duel__verdict tone" data-tone={VERDICT_TONE[verdict]}>
        {VERDICT_WORD[verdict]}
      </strong>
      {selfTeam === null && winnerTeam !== null && (
        <span className="dim">{t('match.band.winner', { team: teamLabel(winnerTeam) })}</span>
      )}
      <span className={match.ratingDelta === null ? 'dim' : 'duel__change'}>
        {formatDelta(match.ratingDelta)}
      </span>
      {surrendered !== null && <span className="dim">{surrendered}</span>}
      <span className="mute small">{modeAndMap(match)}</span>
    </div>
  );
}
