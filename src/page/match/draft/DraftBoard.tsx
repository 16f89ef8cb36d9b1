// The draft of both sides: who was picked when, who was banned, and which needs the team that fought met.
import type { MatchDetailView, SideDetailView, SideName } from '@orvane/shared';
import { formatInteger } from '../../kit/formatters.ts';
import { type SideRef, sideRef, sideSelect, unitLabel } from '../../kit/labels.ts';
import { Facts } from '../../kit/layout.tsx';
import { t } from '../../kit/messages.tsx';
import { tipProps } from '../../kit/tips.ts';
import { RosterStrip, UnitBadge, UnitTile } from '../../kit/units.tsx';
import { DraftCoverageChips } from './DraftCoverageChips.tsx';
import { pickMarks, pickTip } from './picks.ts';
import './DraftBoard.css';

export function DraftBoard({ match }: { match: MatchDetailView }) {
  return (
    <div className="draft">
      <DraftLane match={match} side="self" />
      <DraftLane match={match} side="opponent" />
    </div>
  );
}

/**
 * Lays out one side: heading, picks, the two bans, then the needs that were met. All of it is read
 * from this side's own detail, and the other side is needed only to word the draft ban.
 */
function DraftLane({ match, side }: { match: MatchDetailView; side: SideName }) {
  const detail = match.sides[side];
  const owner = sideRef(side, match.selfTeam);
  // The two bans name different sides. The pre-ban is noted as chosen by this lane's owner, while
  // the draft ban is worded with the opposite side, which removed the unit from this roster.
  const other = sideRef(side === 'self' ? 'opponent' : 'self', match.selfTeam);
  // `find` gives the first banned unit, or undefined when no unit on the roster is marked. That
  // case gets the same words as a null pre-ban.
  const banned = detail.roster.find((unit) => unit.bannedInDraft);
  const unseen = t('match.draft.notObserved');
  const preBan =
    detail.preBan === null ? (
      unseen
    ) : (
      <UnitBadge unit={detail.preBan} side={side} note={t('match.draft.chosenBy', sideSelect(owner))} />
    );
  const draftBan =
    banned === undefined
      ? unseen
      : t('match.draft.removed', { ...sideSelect(other), unit: unitLabel(banned) });
  return (
    <div className="draft__lane" data-side={side}>
      <h3 className="draft__head">
        <span className="side">{t('match.draft.heading', sideSelect(owner))}</span>
        <FirstPickNote detail={detail} owner={owner} />
      </h3>
      <DraftStrip detail={detail} side={side} owner={owner} />
      <Facts
        rows={[
          [t('match.draft.preBan'), preBan],
          [t('match.draft.draftBan'), draftBan],
        ]}
      />
      <DraftCoverageChips coverage={detail.coverage} side={side} owner={owner} />
    </div>
  );
}

function FirstPickNote({ detail, owner }: { detail: SideDetailView; owner: SideRef }) {
  const { firstPick } = detail;
  if (firstPick === true) return <span className="dim">{t('match.side.firstPick')}</span>;
  // `firstPick` has three states. True is announced above, and a plain false says nothing. When it
  // is not known, the note appears only if there are pick marks, as without them no order is shown
  // that it could qualify.
  if (firstPick === false || pickMarks(detail) === null) return null;
  return <span className="dim">{t('match.draft.firstPickUnknown', sideSelect(owner))}</span>;
}

interface DraftStripProps {
  detail: SideDetailView;
  side: SideName;
  owner: SideRef;
}

/** A side's picks with their numbers. The first pick is at the outer edge. */
function DraftStrip({ detail, side, owner }: DraftStripProps) {
  const marks = pickMarks(detail);
  // With no marks there is no pick order to number, so the plain roster strip stands in.
  if (marks === null) return <RosterStrip roster={detail.roster} side={side} owner={owner} />;
  // Marks and roster are matched by position: the mark at 0 belongs to `roster[0]`. The `!` holds
  // only while there are no more marks than units.
  const picks = marks.map((mark, at) => ({ mark, unit: detail.roster[at]! }));
  // Picks A, B, C run A, B, C on the player's side and C, B, A on the opponent's. `toReversed`
  // gives a copy, so `picks` keeps its order, and each mark moves together with its unit.
  return (
    <ul className="picks" data-tips="" aria-label={t('match.roster.inPickOrder.aria', sideSelect(owner))}>
      {(side === 'self' ? picks : picks.toReversed()).map(({ mark, unit }) => {
        // The tile shows the number within the whole draft, or the side's own number when that is
        // null. The list key is the side's own number, which does not depend on that fallback.
        const { label, tip } = pickTip(mark, owner);
        return (
          <li key={mark.own} className="picks__item">
            <UnitTile unit={unit} side={side} />
            <span className="picks__number" role="img" aria-label={label} {...tipProps(tip)}>
              {formatInteger(mark.draft ?? mark.own)}
            </span>
          </li>
        );
      })}
    </ul>
  );
}
