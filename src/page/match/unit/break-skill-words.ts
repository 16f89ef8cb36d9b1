// A side's Break Skill in words, as far as the match recorded it and the game data knows it.
import type { BreakSkillSummary } from '@orvane/shared';
import { joinSentences } from '../../kit/formatters.ts';
import { breakSkillLevel } from '../../kit/labels.ts';
import { t } from '../../kit/messages.tsx';
import type { TipContent } from '../../kit/tips.ts';

/**
 * Unrecorded means that the match holds nothing about the skill, while none means that it recorded
 * the absence of one. Unnamed has an id but no name.
 */
type BreakSkillState = 'unrecorded' | 'none' | 'unnamed' | 'named';

/**
 * The order matters: the id can be read only after the null check, and an id of 0 must be caught
 * before a missing name would make it unnamed.
 */
export function breakSkillState(skill: BreakSkillSummary | null): BreakSkillState {
  if (skill === null) return 'unrecorded';
  if (skill.skillId === 0) return 'none';
  return skill.name === null ? 'unnamed' : 'named';
}

/**
 * Tells the same four cases apart as breakSkillState, in the same order, so a change to one has to
 * be made in both.
 */
export function breakSkillLabel(skill: BreakSkillSummary | null): string {
  if (skill === null) return t('match.breakSkill.notRecorded');
  if (skill.skillId === 0) return t('match.breakSkill.none');
  return skill.name === null
    ? t('match.breakSkill.unnamed', { id: String(skill.skillId) })
    : t('match.breakSkill.named', { name: skill.name });
}

function rulesLine({ cooldown, breakPoints }: BreakSkillSummary): string | null {
  // The sentence needs both numbers, so one missing value drops the whole line. A 0 is kept.
  if (cooldown === null || breakPoints === null) return null;
  return t('match.breakSkill.rules', { cooldown, points: breakPoints });
}

function domainText({ domain }: BreakSkillSummary): string | null {
  if (domain === null) return null;
  const { name, desc, turns } = domain;
  // Without a number of turns the sentence about deployment cannot be formed, so the description
  // stands alone, even if the domain has a name.
  if (turns === null) return desc;
  const deployed =
    name === null
      ? t('match.breakSkill.domainUnnamed', { turns })
      : t('match.breakSkill.domain', { name, turns });
  return joinSentences([deployed, desc]);
}

export function breakSkillTip(skill: BreakSkillSummary | null): TipContent {
  const title = breakSkillLabel(skill);
  if (skill === null) return { title, body: t('match.breakSkill.notRecorded.tip') };
  if (skill.skillId === 0) return { title, body: t('match.breakSkill.none.tip') };
  const level = breakSkillLevel(skill.level, skill.maxLevel);
  // Without a name the tip keeps the level but leaves out the rules, description and domain.
  if (skill.name === null) return { title, meta: [level], body: t('match.breakSkill.unnamed.tip') };
  // The filter removes null and empty parts, so a missing one leaves no blank paragraph behind.
  // With both missing the body is empty.
  const body = [skill.desc, domainText(skill)].filter(Boolean).join('\n\n');
  return { title, meta: [rulesLine(skill), level], body };
}
