// Adds up a battle log: the totals of each unit, of each Break Skill, and of the damage that effects added.
import { MAX_FIGHTERS } from '../fight-limits.ts';
import type { TeamName } from '../types.ts';
import { boardsAfter, boardsOf } from './boards.ts';
import { otherTeam } from './constants.ts';
import type {
  AddDamageAction,
  AddedDamageLine,
  BattleAction,
  BattleLogRecord,
  BattleSummary,
  BreakSkillTotals,
  FightOptions,
  HealRecord,
  HitRecord,
  SkillAction,
  UnitTotals,
} from './types.ts';

/** The figures of a hit, including the part that another unit took for the target. */
interface HitEffect {
  damage: number;
  effective: number;
  overkill: number;
  hits: number;
  kills: number;
}

/** What caused a hit: a skill, a Break Skill, or an effect at the start of a turn. */
interface HitCause {
  skillId: number | null;
  isTurnStart: boolean;
  breakSkill: BreakSkillTotals | null;
}

/** The totals of a fight while its actions are added up. */
interface Fold {
  options: FightOptions;
  units: Map<number, UnitTotals>;
  breakSkills: Map<number, BreakSkillTotals>;
  addedDamage: Map<string, AddedDamageLine>;
  /** The team of each unit that stands for a Break Skill. */
  blockTeams: ReadonlyMap<number, TeamName>;
  turn: number | null;
}

export function summarizeBattle(log: BattleLogRecord, options: FightOptions = {}): BattleSummary {
  const fold: Fold = {
    options,
    units: new Map(),
    breakSkills: new Map(),
    addedDamage: new Map(),
    blockTeams: blockTeams(log),
    turn: null,
  };
  for (const unit of log.units) {
    fold.units.set(unit.unitId, empty(unit.unitId, unit.team, unit.templateId, unit.maxHp));
  }
  for (const { team, unitId, skillId } of log.breakSkills) {
    fold.breakSkills.set(unitId, emptyBreakSkill(unitId, team, skillId > 0 ? skillId : null));
  }
  for (const action of log.actions) {
    foldAction(action, fold);
    applyBoards(action, fold);
  }
  for (const unit of fold.units.values()) {
    // Only boards and heals bring a fallen unit back. A later hit may still show HP for it, which does not count.
    if (unit.down) unit.hpEnd = 0;
  }
  return {
    units: [...fold.units.values()],
    breakSkills: [...fold.breakSkills.values()],
    ...(log.mode === 'pve' && { addedDamage: [...fold.addedDamage.values()] }),
  };
}

// ---- Empty totals. ----

function empty(unitId: number, team: TeamName | null, templateId: number | null, maxHp: number): UnitTotals {
  return {
    unitId,
    team,
    templateId,
    turns: 0,
    skills: 0,
    reactions: 0,
    novaBursts: 0,
    damage: 0,
    effective: 0,
    overkill: 0,
    dotDamage: 0,
    hits: 0,
    crits: 0,
    grazes: 0,
    biggestHit: null,
    taken: 0,
    absorbed: 0,
    healingGiven: 0,
    healingReceived: 0,
    unknownHealsGiven: 0,
    unknownHealsReceived: 0,
    kills: 0,
    debuffsLanded: 0,
    debuffsResisted: 0,
    buffsGiven: 0,
    falls: 0,
    fellOnTurn: null,
    down: false,
    hpStart: maxHp,
    hpEnd: maxHp,
    maxHp,
  };
}

function emptyBreakSkill(unitId: number, team: TeamName | null, skillId: number | null): BreakSkillTotals {
  return {
    team,
    unitId,
    skillId,
    uses: 0,
    damage: 0,
    effective: 0,
    overkill: 0,
    hits: 0,
    kills: 0,
    healing: 0,
    unknownHeals: 0,
  };
}

/** The totals of a unit. Beyond `MAX_FIGHTERS` units, they are not kept. */
function unitOf(unitId: number, fold: Fold): UnitTotals {
  let unit = fold.units.get(unitId);
  if (unit === undefined) {
    unit = empty(unitId, null, null, 0);
    if (fold.units.size < MAX_FIGHTERS) fold.units.set(unitId, unit);
  }
  return unit;
}

function breakSkillOf(unitId: number, fold: Fold): BreakSkillTotals {
  return fold.breakSkills.getOrInsertComputed(unitId, () =>
    emptyBreakSkill(unitId, fold.blockTeams.get(unitId) ?? null, null),
  );
}

/** The team of each unit that stands for a Break Skill, by the first board that shows it. */
function blockTeams({ actions }: BattleLogRecord): Map<number, TeamName> {
  const teams = new Map<number, TeamName>();
  for (const { team, breakSkill } of actions.flatMap(boardsOf)) {
    if (breakSkill !== null) teams.getOrInsert(breakSkill.unitId, team);
  }
  return teams;
}

// ---- The actions. ----

function foldAction(action: BattleAction, fold: Fold): void {
  switch (action.kind) {
    case 'turn':
      fold.turn = action.turn ?? (fold.turn ?? 0) + 1;
      unitOf(action.unitId, fold).turns += 1;
      for (const heal of action.heals) restore(heal, null, fold);
      for (const hit of action.hits) {
        credit(hit, { skillId: null, isTurnStart: true, breakSkill: null }, fold);
      }
      break;
    case 'skill':
      foldSkill(action, fold);
      break;
    case 'nova':
      unitOf(action.unitId, fold).novaBursts += 1;
      break;
    case 'addDamage':
      foldAddedDamage(action, fold);
      break;
  }
}

function foldSkill(action: SkillAction, fold: Fold): void {
  const breakSkill = action.breakSkill ? breakSkillOf(action.actorUnitId, fold) : null;
  if (breakSkill !== null) {
    breakSkill.uses += 1;
    breakSkill.skillId ??= action.skillId;
  } else {
    // A skill without an attack type counts as an ordinary skill, not as a reaction.
    const commanded = action.attackType === 'NormalAttack' || action.attackType === null;
    unitOf(action.actorUnitId, fold)[commanded ? 'skills' : 'reactions'] += 1;
  }
  const cause = { skillId: action.skillId, isTurnStart: false, breakSkill };
  for (const hit of [...action.hits, ...action.extraHits]) credit(hit, cause, fold);
  for (const heal of action.heals) restore(heal, breakSkill, fold);
  if (breakSkill === null) countEvents(action, fold);
}

function foldAddedDamage(action: AddDamageAction, fold: Fold): void {
  for (const { buffId, hits } of action.groups) {
    for (const hit of hits) {
      const target = unitOf(hit.targetUnitId, fold).team;
      const team = target && otherTeam(target);
      const none = { damage: 0, effective: 0, overkill: 0, hits: 0, kills: 0 };
      const line = fold.addedDamage.getOrInsert(`${team} ${buffId}`, { team, buffId, ...none });
      add(line, debitHit(hit, fold));
    }
  }
}

// ---- Hits. ----

/** Counts what the hit took from its target, and from the unit that shared the damage. */
function debitHit(hit: HitRecord, fold: Fold): HitEffect {
  const { shared } = hit;
  let kills = debit(hit.targetUnitId, hit, hit.targetHpAfter, fold);
  if (shared !== null && shared.unitId !== null) {
    kills += debit(shared.unitId, shared, shared.hpAfter, fold);
  }
  return {
    damage: hit.damage + (shared?.amount ?? 0),
    effective: hit.hpLost + hit.absorbed + (shared ? shared.hpLost + shared.absorbed : 0),
    overkill: hit.prevented + (shared?.prevented ?? 0),
    hits: 1,
    kills,
  };
}

/** Adds what a hit took to the totals of a unit. Returns 1 if the hit felled the unit, otherwise 0. */
function debit(
  unitId: number,
  loss: { hpLost: number; absorbed: number },
  hpAfter: number | null,
  fold: Fold,
): number {
  const unit = unitOf(unitId, fold);
  unit.taken += loss.hpLost;
  unit.absorbed += loss.absorbed;
  if (hpAfter !== null) unit.hpEnd = hpAfter;
  if (loss.hpLost === 0 || hpAfter !== 0) return 0;
  unit.falls += 1;
  unit.down = true;
  unit.fellOnTurn = fold.turn;
  return 1;
}

function add(totals: HitEffect, effect: HitEffect): void {
  totals.damage += effect.damage;
  totals.effective += effect.effective;
  totals.overkill += effect.overkill;
  totals.hits += effect.hits;
  totals.kills += effect.kills;
}

/**
 * The Break Skill that caused a hit or heal: the one that the source unit stands for, or without a source the one in
 * play.
 */
function creditedBreakSkill(
  sourceUnitId: number | null,
  inPlay: BreakSkillTotals | null,
  fold: Fold,
): BreakSkillTotals | null {
  return sourceUnitId === null ? inPlay : (fold.breakSkills.get(sourceUnitId) ?? null);
}

function credit(hit: HitRecord, cause: HitCause, fold: Fold): void {
  const effect = debitHit(hit, fold);
  const breakSkill = creditedBreakSkill(hit.attackerUnitId, cause.breakSkill, fold);
  if (breakSkill !== null) {
    add(breakSkill, effect);
    return;
  }
  if (hit.attackerUnitId === null) return;
  const attacker = unitOf(hit.attackerUnitId, fold);
  add(attacker, effect);
  if (cause.isTurnStart) attacker.dotDamage += effect.damage;
  if (hit.outcome === 'CriticalHit') attacker.crits += 1;
  if (hit.outcome === 'Evade') attacker.grazes += 1;
  if (attacker.biggestHit === null || hit.damage > attacker.biggestHit.damage) {
    const { damage, targetUnitId } = hit;
    attacker.biggestHit = { damage, targetUnitId, skillId: cause.skillId, turn: fold.turn };
  }
}

// ---- Heals, effects and boards. ----

function standUp(unit: UnitTotals, hp: number): void {
  if (!unit.down || hp <= 0) return;
  unit.down = false;
  unit.fellOnTurn = null;
}

function restore(heal: HealRecord, inPlay: BreakSkillTotals | null, fold: Fold): void {
  const { hpGained } = heal;
  const target = unitOf(heal.targetUnitId, fold);
  standUp(target, heal.targetHpAfter);
  if (hpGained === null) target.unknownHealsReceived += 1;
  else target.healingReceived += hpGained;
  target.hpEnd = heal.targetHpAfter;

  const breakSkill = creditedBreakSkill(heal.sourceUnitId, inPlay, fold);
  if (breakSkill !== null) {
    if (hpGained === null) breakSkill.unknownHeals += 1;
    else breakSkill.healing += hpGained;
  } else if (heal.sourceUnitId !== null) {
    const source = unitOf(heal.sourceUnitId, fold);
    if (hpGained === null) source.unknownHealsGiven += 1;
    else source.healingGiven += hpGained;
  }
}

/** Counts the effects of a skill on units other than the actor: debuffs on the other side, buffs on its own. */
function countEvents(action: SkillAction, fold: Fold): void {
  const actor = unitOf(action.actorUnitId, fold);
  for (const event of action.buffEvents) {
    if (event.phase !== 'SKILL_END' || event.unitId === action.actorUnitId) continue;
    const positive = fold.options.buffPositive?.(event.buffId) ?? null;
    if (positive === null) continue;
    const sameSide = unitOf(event.unitId, fold).team === actor.team;
    const added = event.event === 'ADD' && event.life > 0;
    if (added && !positive && !sameSide) actor.debuffsLanded += 1;
    else if (event.event === 'RESIST' && !sameSide) actor.debuffsResisted += 1;
    else if (added && positive && sameSide) actor.buffsGiven += 1;
  }
}

function applyBoards(action: BattleAction, fold: Fold): void {
  for (const board of boardsAfter(action)) {
    for (const state of board.units) {
      const unit = unitOf(state.unitId, fold);
      standUp(unit, state.hp);
      unit.team ??= board.team;
      // For a unit that no spawn listed, the first HP on a board count as its HP at the start.
      if (action.kind === 'spawn' || unit.hpStart === 0) unit.hpStart = state.hp;
      unit.hpEnd = state.hp;
      if (state.maxHp > 0) unit.maxHp = state.maxHp;
    }
  }
}
