// The Break Skill that a side brought into the match, with its rules in a tip.
import type { BreakSkillSummary, SideName } from '@orvane/shared';
import { Icon } from '../../kit/layout.tsx';
import { rich, wrap } from '../../kit/messages.tsx';
import { gameText } from '../../kit/terms.ts';
import { TipButton } from '../TipButton.tsx';
import { breakSkillLabel, breakSkillState, breakSkillTip } from './break-skill-words.ts';
import './BreakSkillChip.css';

/**
 * Shows a side's Break Skill as a chip whose label, state and tip come from the word helpers,
 * which also take null for a missing skill.
 */
interface BreakSkillChipProps {
  skill: BreakSkillSummary | null;
  side: SideName;
}

/**
 * Made once for the module; it renders the `sr` part of the message in a span with the class for
 * spoken text.
 */
const sr = wrap('span', { className: 'spoken' });

export function BreakSkillChip({ skill, side }: BreakSkillChipProps) {
  // Null both without a skill and for a skill without a name; breakSkillLabel words the two cases.
  const name = skill?.name ?? null;
  return (
    <span className="break-chip" data-side={side}>
      <TipButton
        className="break-chip__words"
        tip={breakSkillTip(skill)}
        data-state={breakSkillState(skill)}
        data-skill={skill?.skillId}
      >
        <Icon src={skill?.icon ?? null} />
        {name === null
          ? breakSkillLabel(skill)
          : rich('match.breakSkill.named', { name: <span {...gameText()}>{name}</span> }, { sr })}
      </TipButton>
    </span>
  );
}
