// A unit's skills as small tiles with their levels.
import type { PairedSkill, UnitDetail } from '@orvane/shared';
import { firstGrapheme, formatInteger } from '../../kit/formatters.ts';
import { CATALOG_SLOTS, skillSlotLabel, skillSlotRank } from '../../kit/labels.ts';
import { Icon } from '../../kit/layout.tsx';
import { has, t } from '../../kit/messages.tsx';
import { gameText } from '../../kit/terms.ts';
import { type TipContent, tipProps } from '../../kit/tips.ts';
import './SkillTiles.css';

/** The slots that the captured list of levels has a place for. */
const LEVELLED_SLOTS: ReadonlySet<string | null> = new Set(['basic', 'special', 'hyper', 'astand']);

/** The captured levels behind the first entry, which is no skill's. */
export function wireLevelsText(levels: readonly (number | null)[]): string {
  return levels
    .slice(1)
    .filter((level) => level === null || level > 0)
    .map((level) => (level === null ? '?' : formatInteger(level)))
    .join(' / ');
}

export function SkillTiles({ unit: { skills, skillLevels } }: { unit: UnitDetail }) {
  if (skills.length === 0) {
    const levels = wireLevelsText(skillLevels);
    return (
      <p className="dim">
        {levels === '' ? t('unit.skills.notCaptured') : t('unit.skills.notInCatalog', { levels })}
      </p>
    );
  }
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

/** What a skill is called and how much of its level is known. */
export function skillWords({ skillId, name: ownName, slot: code, level: known }: PairedSkill): {
  label: string;
  tip: TipContent;
} {
  const slot = skillSlotLabel(code);
  const name = ownName ?? t('unit.skill.unnamed', { id: String(skillId) });
  const isLevelled = LEVELLED_SLOTS.has(code);
  const source = isLevelled ? 'unit.skill.source.wire' : 'unit.skill.source.noPosition';
  const tip = (level: string) => ({
    title: t('unit.skill.title', { slot, name }),
    meta: [level, (known !== null || !isLevelled) && t(source)],
  });
  if (known !== null) {
    const level = formatInteger(known);
    return { label: t('unit.skill.aria', { slot, name, level }), tip: tip(t('unit.level', { level })) };
  }
  if (isLevelled)
    return { label: t('unit.skill.ariaNotCaptured', { slot, name }), tip: tip(t('unit.levelNotCaptured')) };
  return { label: t('unit.skill.ariaUnknown', { slot, name }), tip: tip(t('unit.skill.levelUnknown')) };
}

/** Stands where a skill has no picture. */
function SkillLetter({ slot }: { slot: string | null }) {
  if (slot !== null && CATALOG_SLOTS.has(slot))
    return <span {...gameText()}>{firstGrapheme(skillSlotLabel(slot))}</span>;
  const key = `unit.skill.pip.${slot ?? 'unknown'}`;
  return <span>{has(key) ? t(key) : firstGrapheme(slot ?? '')}</span>;
}
