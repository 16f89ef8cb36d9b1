// Tells which Break Skill each side brought to a fight, as far as the fight shows it.
import {
  type BattleLogRecord,
  BREAK_SKILL_COOLDOWN,
  BREAK_SKILL_POINTS,
  boardsOf,
  type TeamName,
} from '@orvane/engine';
import type { BreakSkillInfo, SideName } from '@orvane/shared';
import type { CatalogView } from '../catalog/view-types.ts';
import type { SideOf } from './sides.ts';

interface FieldedBreakSkill {
  team: TeamName;
  skillId: number;
  level: number;
}

/** By the battle unit that stands for each Break Skill. */
export type BreakSkillBlocks = ReadonlyMap<number, FieldedBreakSkill>;

/** What all boards of the fight show, in their order. */
function shownBreakSkills(log: BattleLogRecord) {
  return log.actions
    .flatMap(boardsOf)
    .flatMap(({ team, breakSkill }) => (breakSkill ? [{ ...breakSkill, team }] : []));
}

export function breakSkillBlocks(log: BattleLogRecord): BreakSkillBlocks {
  const blocks = new Map<number, FieldedBreakSkill>();
  // `log.breakSkills` comes first, since what a spawn shows counts before what an earlier board shows.
  for (const { unitId, team, skillId, level } of [...log.breakSkills, ...shownBreakSkills(log)]) {
    blocks.getOrInsert(unitId, { team, skillId, level });
  }
  return blocks;
}

export function breakSkillInfo(
  skillId: number,
  unitId: number,
  level: number,
  view: CatalogView,
): BreakSkillInfo {
  const known = view.breakSkill(skillId);
  return {
    skillId,
    unitId,
    level,
    maxLevel: known?.maxLevel ?? null,
    name: known?.name ?? null,
    desc: known?.desc ?? null,
    icon: known?.icon ?? null,
    cooldown: known?.cooldown ?? BREAK_SKILL_COOLDOWN,
    breakPoints: known?.breakPoints ?? BREAK_SKILL_POINTS,
    domain: known?.domain ?? null,
  };
}

/** `log.breakSkills` has each side's from the fight's start, or else from the first board that shows one. */
export function sideBreakSkill(
  log: BattleLogRecord,
  side: SideName,
  sideOf: SideOf,
  view: CatalogView,
): BreakSkillInfo | null {
  const fielded = log.breakSkills.find(({ team, skillId }) => sideOf(team) === side && skillId > 0);
  return fielded ? breakSkillInfo(fielded.skillId, fielded.unitId, fielded.level, view) : null;
}

/**
 * Why `sideBreakSkill` finds none: the side had none, or the fight does not tell. It does not tell either if only a
 * later board names one, as the boards then contradict each other.
 */
export function unknownBreakSkill(
  log: BattleLogRecord,
  side: SideName,
  sideOf: SideOf,
  blocks: BreakSkillBlocks,
): 'none' | 'unread' {
  const spawn = log.actions.find((action) => action.kind === 'spawn');
  const isSpawned = spawn?.after.some(({ team }) => sideOf(team) === side) ?? false;
  const isNamed = shownBreakSkills(log).some(({ team, skillId }) => sideOf(team) === side && skillId > 0);
  const mayHaveUsedOne = log.actions.some((action) => {
    if (action.kind !== 'skill' || !action.breakSkill) return false;
    const block = blocks.get(action.actorUnitId);
    return block === undefined || sideOf(block.team) === side;
  });
  return isSpawned && !isNamed && !mayHaveUsedOne ? 'none' : 'unread';
}
