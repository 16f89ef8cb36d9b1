// Describes the skills and buffs that a fight's steps mention, each once.
import type { BattleLogStep, BuffInfo, SkillInfo } from '@orvane/shared';
import type { CatalogView } from '../catalog/view-types.ts';
import { unitsOn } from './boards.ts';

/** Each skill at the level of the unit that is first seen with it. */
export function describeSkills(
  steps: readonly BattleLogStep[],
  view: CatalogView,
  levelOf: (unitId: number, skillId: number) => number | null,
): Record<string, SkillInfo> {
  // Boards repeat the same skills step after step, so the first sighting decides. `unitsOn` lists
  // a board's own side first: if both sides carry a skill on the first board, the level is that of
  // the unit on `self`.
  const skills = new Map<number, SkillInfo>();
  for (const { board } of steps) {
    for (const { unitId, skills: carried } of unitsOn(board)) {
      for (const { skillId } of carried) {
        if (!skills.has(skillId)) skills.set(skillId, skillInfo(skillId, levelOf(unitId, skillId), view));
      }
    }
  }
  return Object.fromEntries(skills);
}

/**
 * A skill that the catalog does not know still gets an entry, with its id and level and null for
 * the rest.
 */
function skillInfo(skillId: number, level: number | null, view: CatalogView): SkillInfo {
  const known = view.skill(skillId);
  return {
    skillId,
    name: known?.name ?? null,
    icon: known?.icon ?? null,
    slot: known?.slot ?? null,
    level,
    desc: known?.descAt(level) ?? null,
  };
}

export function describeBuffs(steps: readonly BattleLogStep[], view: CatalogView): Record<string, BuffInfo> {
  // The set drops repeats, so each buff is looked up once however many steps mention it.
  const ids = new Set(steps.flatMap(buffsIn));
  return Object.fromEntries([...ids].map((buffId) => [buffId, buffInfo(buffId, view)]));
}

/**
 * A buff can be mentioned by an event, a target or a damage group without being on the step's
 * board, so all four places are searched. Kinds of step differ in their fields, hence the `in`
 * checks.
 */
function buffsIn(step: BattleLogStep): number[] {
  const carried = unitsOn(step.board).flatMap((unit) => unit.buffs);
  const events = 'buffEvents' in step ? step.buffEvents : [];
  const forced = 'targets' in step ? step.targets.flatMap((target) => target.forced) : [];
  const groups = 'groups' in step ? step.groups : [];
  return [...carried, ...events, ...forced, ...groups].map(({ buffId }) => buffId);
}

function buffInfo(buffId: number, view: CatalogView): BuffInfo {
  const known = view.buff(buffId);
  return {
    buffId,
    name: known?.name ?? null,
    desc: known?.desc ?? null,
    icon: known?.icon ?? null,
    positive: known?.positive ?? null,
    shown: known?.shown ?? null,
    // The page remarks on these two where they are known to hold.
    infinite: known?.infinite ?? false,
    undispellable: known?.undispellable ?? false,
  };
}
