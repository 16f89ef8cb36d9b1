// A unit's skills as small tiles with their levels.
import { type PairedSkill, type UnitDetail, WIRE_SKILL_LEVEL_POSITIONS } from '@orvane/shared';
import { formatInteger } from '../../kit/formatters.ts';
import { skillSlotLabel, skillSlotLetter, skillSlotRank, skillSlotTerm } from '../../kit/labels.ts';
import { Icon } from '../../kit/layout.tsx';
import { t } from '../../kit/messages.tsx';
import { gameText } from '../../kit/terms.ts';
import { type TipContent, tipProps } from '../../kit/tips.ts';
import './SkillTiles.css';

/** The slots whose levels are in the captured list. */
const LEVELLED_SLOTS: ReadonlySet<string | null> = new Set(Object.keys(WIRE_SKILL_LEVEL_POSITIONS));

/** The captured skill levels as text. The first entry and entries of 0 belong to no skill. */
export function wireLevelsText(levels: readonly (number | null)[]): string {
  // For example, 7, 5, 0, null becomes "5 / ?": the 7 goes with the first entry, the 0 is filtered
  // out, and the null stays as a question mark. An empty list, or one with nothing but zeros after
  // its first entry, gives an empty text, which SkillTiles takes to mean that no levels were
  // captured.
  return levels
    .slice(1)
    .filter((level) => level === null || level > 0)
    .map((level) => (level === null ? '?' : formatInteger(level)))
    .join(' / ');
}

export function SkillTiles({ unit: { skills, skillLevels } }: { unit: UnitDetail }) {
  // Without paired skills there is nothing to draw as tiles, but levels may still have been
  // captured. They are then shown as bare numbers.
  if (skills.length === 0) {
    const levels = wireLevelsText(skillLevels);
    return (
      <p className="dim">
        {levels === '' ? t('unit.skills.notCaptured') : t('unit.skills.notInCatalog', { levels })}
      </p>
    );
  }
  // The sort makes a copy, because the array belongs to the unit passed in and must not be
  // reordered. Skills of equal rank keep their order.
  const ordered = skills.toSorted((a, b) => skillSlotRank(a.slot) - skillSlotRank(b.slot));
  return (
    <ul className="skill-tiles" aria-label={t('unit.skills.aria')}>
      {ordered.map((skill) => (
        <li key={skill.skillId}>
          <SkillTile skill={skill} />
        </li>
      ))}
    </ul>
  );
}

/**
 * With the image role, assistive technology reads the label and not the letter or number inside,
 * so the label has to carry the name and level itself.
 */
function SkillTile({ skill }: { skill: PairedSkill }) {
  const { icon, slot, level } = skill;
  const { label, tip } = skillWords(skill);
  return (
    <span className="skill-tile" role="img" aria-label={label} {...tipProps(tip)}>
      <Icon src={icon}>
        <SkillLetter slot={slot} />
      </Icon>
      {level !== null && <b>{formatInteger(level)}</b>}
    </span>
  );
}

/** A skill's label and tip: its name, and its level as far as it is known. */
export function skillWords(skill: PairedSkill): { label: string; tip: TipContent } {
  // The label and the tip are built together, so that they agree on what is known about the level.
  const { skillId, slot, level } = skill;
  const name = skill.name ?? t('unit.skill.unnamed', { id: String(skillId) });
  const called = { slot: skillSlotLabel(slot), name };
  const title = t('unit.skill.title', called);
  // A null slot is accepted here but never found, since the set holds only the string keys of the
  // position table.
  const isLevelled = LEVELLED_SLOTS.has(slot);
  // A missing level has two meanings. For a slot in the captured list it was not captured; for
  // another slot, handled below, it is unknown because the list has no position for it.
  if (level === null && isLevelled)
    return {
      label: t('unit.skill.ariaNotCaptured', called),
      tip: { title, meta: [t('unit.levelNotCaptured')] },
    };
  const source = t(isLevelled ? 'unit.skill.source.wire' : 'unit.skill.source.noPosition');
  if (level === null)
    return {
      label: t('unit.skill.ariaUnknown', called),
      tip: { title, meta: [t('unit.skill.levelUnknown'), source] },
    };
  // Past both null checks the level is a number and can be formatted.
  const known = { level: formatInteger(level) };
  return {
    label: t('unit.skill.aria', { ...called, ...known }),
    tip: { title, meta: [t('unit.level', known), source] },
  };
}

/** The letter in place of a skill's missing picture. */
function SkillLetter({ slot }: { slot: string | null }) {
  return <span {...(skillSlotTerm(slot) !== null && gameText())}>{skillSlotLetter(slot)}</span>;
}
