// What a fight's units, skills, buffs and sides are called, worked out once for each battle log.
import type {
  BattleLogStep,
  BattleLogView,
  BreakSkillInfo,
  BuffInfo,
  SideName,
  SkillInfo,
  UnitInfo,
} from '@orvane/shared';
import { type SideRef, sideRef, sideSelect, unitLabel } from '../kit/labels.ts';
import { t } from '../kit/messages.tsx';
import type { TipTone } from '../kit/tips.ts';

/** Both sides, in the order in which the views show them. */
export const SIDES: readonly SideName[] = ['self', 'opponent'];

export type StepOf<K extends BattleLogStep['kind']> = Extract<BattleLogStep, { kind: K }>;

/** A Break Skill acts through a battle unit id of its own, which no fielded unit has. */
interface BreakSkillActor {
  side: SideName;
  name: string;
  icon: string | null;
  /** Whether the name came from the game's catalog. */
  named: boolean;
}

export interface BattleNames {
  /** Whether it is known which side was the player's. */
  placed: boolean;
  skill(skillId: number): SkillInfo;
  /** Null for a Break Skill, and for a unit that the log does not list. */
  unit(unitId: number | null): UnitInfo | null;
  unitName(unitId: number | null): string;
  buff(buffId: number): BuffInfo;
  buffName(buffId: number): string;
  breakSkill(side: SideName): BreakSkillInfo | null;
  /** Whether the fight names the side's Break Skill, shows that it has none, or tells neither. */
  breakSkillRead(side: SideName): 'read' | 'none' | 'unread';
  breakSkillActor(unitId: number | null): BreakSkillActor | null;
  /** The side whose colour to use; undefined when it is unknown which side was the player's. */
  sideClass(side: SideName): SideName | undefined;
  side(side: SideName): SideRef;
}

export function namesOf(log: BattleLogView): BattleNames {
  const units = new Map(log.units.map((unit) => [unit.unitId, unit]));
  const breakSkills = breakSkillsOf(log);
  const actors = actorsOf(log, units, breakSkills);
  const placed = log.selfTeam !== null;

  const unit = (unitId: number | null) => (unitId === null ? null : (units.get(unitId) ?? null));
  const breakSkillActor = (unitId: number | null) => (unitId === null ? null : (actors.get(unitId) ?? null));
  const buff = (buffId: number) => log.buffs[buffId] ?? unknownBuff(buffId);
  return {
    placed,
    skill: (skillId) => log.skills[skillId] ?? unknownSkill(skillId),
    unit,
    unitName: (unitId) => breakSkillActor(unitId)?.name ?? nameOfUnit(unitId, unit(unitId)),
    buff,
    buffName: (buffId) => buff(buffId).name ?? t('battle.buff.numbered', { id: String(buffId) }),
    breakSkill: (side) => breakSkills[side],
    breakSkillRead: (side) => log.breakSkillsRead[side],
    breakSkillActor,
    sideClass: (side) => (placed ? side : undefined),
    side: (side) => sideRef(side, log.selfTeam, log.foe),
  };
}

function nameOfUnit(unitId: number | null, unit: UnitInfo | null): string {
  if (unitId === null) return t('battle.unit.unknown');
  if (unit !== null && unit.name !== null) return unit.name;
  if (unit !== null && unit.templateId !== null)
    return unitLabel({ name: null, templateId: unit.templateId });
  return t('battle.unit.numbered', { id: String(unitId) });
}

function unknownSkill(skillId: number): SkillInfo {
  return { skillId, name: null, icon: null, slot: null, level: null, desc: null };
}

function unknownBuff(buffId: number): BuffInfo {
  return {
    buffId,
    name: null,
    desc: null,
    icon: null,
    positive: null,
    shown: null,
    infinite: false,
    undispellable: false,
  };
}

/** Each side's Break Skill: from the log's own list, else from the first step that uses one. */
function breakSkillsOf({ breakSkills, steps }: BattleLogView): Record<SideName, BreakSkillInfo | null> {
  const found = { ...breakSkills };
  for (const step of steps) if (step.kind === 'breakSkill') found[step.side] ??= step.info;
  return found;
}

/** The Break Skills by their battle unit id: from the log's list, from the steps that use them, and from the boards. */
function actorsOf(
  { steps }: BattleLogView,
  units: ReadonlyMap<number, UnitInfo>,
  breakSkills: Record<SideName, BreakSkillInfo | null>,
): Map<number, BreakSkillActor> {
  const actors = new Map<number, BreakSkillActor>();
  function meet(unitId: number, side: SideName, info: BreakSkillInfo | null, skillId: number | null): void {
    // The id of a fielded unit is never a Break Skill's. Of several names for one Break Skill, the first counts.
    if (units.has(unitId) || actors.has(unitId)) return;
    const name = breakSkillName(info, skillId);
    actors.set(unitId, { side, name, icon: info?.icon ?? null, named: info !== null && info.name !== null });
  }

  for (const side of SIDES) {
    const info = breakSkills[side];
    if (info !== null) meet(info.unitId, side, info, info.skillId);
  }
  for (const step of steps) {
    if (step.kind === 'breakSkill')
      meet(step.unitId, step.side, step.info ?? breakSkills[step.side], step.skillId);
    for (const side of SIDES) {
      const block = step.board[side].breakSkill;
      // A team without a Break Skill has a record with the skill id 0.
      if (block === null || block.skillId <= 0) continue;
      // The side's Break Skill is only named here if the board means the same skill.
      const info = breakSkills[side];
      meet(block.unitId, side, info?.skillId === block.skillId ? info : null, block.skillId);
    }
  }
  return actors;
}

/** The Break Skill's name, or one made from `skillId`, which is null if it is unknown. */
export function breakSkillName(
  info: BreakSkillInfo | null,
  skillId: number | null = info?.skillId ?? null,
): string {
  if (info !== null && info.name !== null) return info.name;
  return skillId === null
    ? t('battle.breakSkill.unnamed')
    : t('battle.breakSkill.numbered', { id: String(skillId) });
}

/** The Break Skill that a step used. If the step does not tell, it is the side's own. */
export function breakSkillOf(step: StepOf<'breakSkill'>, names: BattleNames): BreakSkillInfo | null {
  return step.info ?? names.breakSkill(step.side);
}

/** Whether the name of a unit or Break Skill comes from the game's catalog. */
export function catalogNamed(unitId: number | null, names: BattleNames): boolean {
  const actor = names.breakSkillActor(unitId);
  if (actor !== null) return actor.named;
  const unit = names.unit(unitId);
  return unit !== null && unit.name !== null;
}

export function sideLabel(side: SideName, names: BattleNames): string {
  return t('board.side', sideSelect(names.side(side)));
}

export function buffTone(positive: boolean | null): TipTone {
  if (positive === null) return 'unknown';
  return positive ? 'buff' : 'debuff';
}
