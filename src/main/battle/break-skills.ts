// Tells which Break Skill each side brought to a fight, as far as the fight shows it.
import {
  type BattleLogRecord,
  BREAK_SKILL_COOLDOWN,
  BREAK_SKILL_POINTS,
  boardsOf,
  type TeamName,
} from '@orvane/engine';
import type { BattleLogView, BreakSkillInfo, SideName } from '@orvane/shared';
import type { CatalogView } from '../catalog/view-types.ts';
import type { SideOf } from './sides.ts';

interface FieldedBreakSkill {
  team: TeamName;
  skillId: number;
  level: number;
}

/** By the battle unit that stands for each Break Skill. */
export type BreakSkillBlocks = ReadonlyMap<number, FieldedBreakSkill>;

export function breakSkillBlocks(log: BattleLogRecord): BreakSkillBlocks {
  const blocks = new Map<number, FieldedBreakSkill>();
  const shown = log.actions
    .flatMap(boardsOf)
    .flatMap(({ team, breakSkill }) => (breakSkill ? [{ ...breakSkill, team }] : []));
  for (const { unitId, team, skillId, level } of [...log.breakSkills, ...shown]) {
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

/** Where the fight's start does not name the Break Skills, `log.breakSkills` has them from the boards. */
export function sideBreakSkill(
  log: BattleLogRecord,
  side: SideName,
  sideOf: SideOf,
  view: CatalogView,
): BreakSkillInfo | null {
  const fielded = log.breakSkills.find(({ team, skillId }) => sideOf(team) === side && skillId > 0);
  return fielded ? breakSkillInfo(fielded.skillId, fielded.unitId, fielded.level, view) : null;
}

/** Why no Break Skill is known for a side: it had none, or the fight does not tell. */
export function unknownBreakSkill(
  log: BattleLogRecord,
  side: SideName,
  sideOf: SideOf,
  blocks: BreakSkillBlocks,
): Exclude<BattleLogView['breakSkillsRead'][SideName], 'read'> {
  const spawn = log.actions.find((action) => action.kind === 'spawn');
  const isSpawned = spawn?.after.some(({ team }) => sideOf(team) === side) ?? false;
  const isNamed = log.actions
    .flatMap(boardsOf)
    .some(({ team, breakSkill }) => sideOf(team) === side && breakSkill !== null && breakSkill.skillId > 0);
  const mayHaveUsedOne = log.actions.some((action) => {
    if (action.kind !== 'skill' || !action.breakSkill) return false;
    const block = blocks.get(action.actorUnitId);
    return block === undefined || sideOf(block.team) === side;
  });
  return isSpawned && !isNamed && !mayHaveUsedOne ? 'none' : 'unread';
}
