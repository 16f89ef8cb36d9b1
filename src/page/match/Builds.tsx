// Both teams' builds: one card for each unit that fought.
import type { MatchDetailView, SideDetailView, SideName } from '@orvane/shared';
import { useState } from 'react';
import { type SideRef, sideRef, sideSelect } from '../kit/labels.ts';
import { t } from '../kit/messages.tsx';
import { Verbatim } from '../kit/Verbatim.tsx';
import { BreakSkillChip } from './unit/BreakSkillChip.tsx';
import { UnitCard } from './unit/UnitCard.tsx';
import './Builds.css';

/** For each side, the positions of its open cards. */
type OpenCards = Readonly<Record<SideName, ReadonlySet<number>>>;

export function Builds({ detail }: { detail: MatchDetailView }) {
  const [open, setOpen] = useState<OpenCards>({ self: new Set(), opponent: new Set() });
  const column = (side: SideName, other: SideName) => (
    <SideColumn
      side={side}
      owner={sideRef(side, detail.selfTeam)}
      detail={detail.sides[side]}
      matchId={detail.matchId}
      shared={open[other]}
      onToggle={(place, isOpen) =>
        setOpen((last) => {
          const places = new Set(last[side]);
          if (isOpen) places.add(place);
          else places.delete(place);
          return { ...last, [side]: places };
        })
      }
    />
  );
  return (
    <div className="builds">
      {column('self', 'opponent')}
      {column('opponent', 'self')}
    </div>
  );
}

interface SideColumnProps {
  side: SideName;
  owner: SideRef;
  detail: SideDetailView;
  matchId: string;
  /** The positions at which the other side's card is open. An open card there only takes half the width. */
  shared: ReadonlySet<number>;
  onToggle(place: number, open: boolean): void;
}

/** The cards of one team. */
function SideColumn({ side, owner, detail, matchId, shared, onToggle }: SideColumnProps) {
  const { displayName, units, breakSkill } = detail;
  return (
    <div className="builds__side" data-side={side}>
      <div className="builds__head">
        <h3 className="side">
          {displayName === null ? (
            t('match.side.name', sideSelect(owner))
          ) : (
            <Verbatim>{displayName}</Verbatim>
          )}
        </h3>
        <BreakSkillChip skill={breakSkill} side={side} />
      </div>
      {units.length === 0 && <p className="dim">{t('match.builds.noUnits')}</p>}
      {units.map((unit, place) => (
        <div
          // biome-ignore lint/suspicious/noArrayIndexKey: a team may field a unit twice, and its order never changes
          key={`${unit.templateId} ${place}`}
          className="builds__card"
          data-shared={shared.has(place) || undefined}
          style={{ '--place': place }}
        >
          <UnitCard
            unit={unit}
            side={side}
            tone={owner.placed ? side : null}
            defaultOpen={false}
            compare={{ matchId }}
            onToggle={(isOpen) => onToggle(place, isOpen)}
          />
        </div>
      ))}
    </div>
  );
}
