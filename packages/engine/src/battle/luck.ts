// Sums up how lucky each team was in a fight's random rolls, and lists these rolls as events.
import type { ChanceKind } from '@orvane/shared';
import type { TeamName } from '../types.ts';
import { boardsOf } from './boards.ts';
import { CERTAIN, TEAMS } from './constants.ts';
import { clampChance } from './hits.ts';
import { summarizeBattle } from './summary.ts';
import type {
  BattleLogRecord,
  BuffEvent,
  FightOptions,
  HitRecord,
  LuckEvent,
  LuckSummary,
  SkillAction,
  TeamLuck,
  UnitState,
} from './types.ts';

/** The hit outcomes that the summary reads; "Evade" is a graze. */
const OUTCOMES: ReadonlySet<string | null> = new Set(['Evade', 'NormalHit', 'CriticalHit', 'Immune']);

/** The attack types that are reactions. */
const REACTIONS: ReadonlyMap<string | null, 'dual' | 'counter' | 'trigger'> = new Map([
  ['CrossAttack', 'dual'],
  ['RevengeAttack', 'counter'],
  ['ReactAttack', 'trigger'],
]);

const REACTION_COUNTS = { dual: 'dualAttacks', counter: 'counterattacks', trigger: 'triggers' } as const;

/** One team's luck while the actions are read. The lists are for the mean values. */
interface Side {
  luck: TeamLuck;
  critChances: (number | null)[];
  hitChances: (number | null)[];
  damageRolls: number[];
}

interface Reading {
  teams: ReadonlyMap<number, TeamName>;
  sides: Record<TeamName, Side>;
  summary: LuckSummary;
  options: FightOptions;
}

export function summarizeLuck(log: BattleLogRecord, options: FightOptions = {}): LuckSummary {
  const sides = { Ateam: newSide('Ateam'), Bteam: newSide('Bteam') };
  const summary: LuckSummary = {
    teams: [sides.Ateam.luck, sides.Bteam.luck],
    events: [],
    mixedPairs: 0,
    unknownOutcomePairs: 0,
  };
  const reading: Reading = { teams: teamsOf(log), sides, summary, options };
  for (const action of log.actions) {
    if (action.kind === 'skill') readSkill(action, reading);
  }
  for (const unit of summarizeBattle(log, options).units) {
    if (unit.team === null) continue;
    sides[unit.team].luck.effectsLanded += unit.debuffsLanded;
    sides[unit.team].luck.effectsResisted += unit.debuffsResisted;
  }
  for (const team of TEAMS) {
    const { luck, critChances, hitChances, damageRolls } = sides[team];
    luck.meanCritChance = meanOf(critChances);
    luck.meanHitChance = meanOf(hitChances);
    luck.damageRolls = damageRolls.length;
    luck.meanDamageRoll = meanOf(damageRolls);
  }
  return summary;
}

function newSide(team: TeamName): Side {
  return { luck: empty(team), critChances: [], hitChances: [], damageRolls: [] };
}

function empty(team: TeamName): TeamLuck {
  return {
    team,
    rolls: 0,
    critRolls: 0,
    crits: 0,
    meanCritChance: null,
    grazeRolls: 0,
    grazes: 0,
    meanHitChance: null,
    guardsAgainst: [],
    guardsMade: [],
    effectsLanded: 0,
    effectsResisted: 0,
    breakSkillEffectsLanded: 0,
    breakSkillEffectsResisted: 0,
    effectsUnknown: 0,
    effectsEvaded: 0,
    damageRolls: 0,
    meanDamageRoll: null,
    triggers: 0,
    dualAttacks: 0,
    counterattacks: 0,
    breakSkillUses: 0,
  };
}

/** The mean of the values that are known. */
function meanOf(values: readonly (number | null)[]): number | null {
  const known = values.filter((value) => value !== null);
  return known.length === 0 ? null : known.reduce((sum, value) => sum + value) / known.length;
}

/** The team of every unit. If a unit is listed for several teams, the first one counts. */
function teamsOf(log: BattleLogRecord): Map<number, TeamName> {
  const teams = new Map<number, TeamName>();
  for (const { unitId, team } of [...log.units, ...log.breakSkills]) teams.getOrInsert(unitId, team);
  for (const { team, units, breakSkill } of log.actions.flatMap(boardsOf)) {
    for (const { unitId } of units) teams.getOrInsert(unitId, team);
    if (breakSkill !== null) teams.getOrInsert(breakSkill.unitId, team);
  }
  return teams;
}

// ---- One skill. ----

type AddEvent = (
  kind: ChanceKind,
  unitId: number | null,
  details?: Partial<Pick<LuckEvent, 'pickedUnitId' | 'buffId' | 'chance'>>,
) => void;

function readSkill(action: SkillAction, reading: Reading): void {
  const { teams, sides, summary } = reading;
  const team = teams.get(action.actorUnitId) ?? null;
  // An actor whose team is unknown counts for no team, but its events are listed.
  const side = team === null ? undefined : sides[team];
  const addEvent: AddEvent = (kind, unitId, details) => {
    const { actionId, actorUnitId } = action;
    const nothing = { pickedUnitId: null, buffId: null, chance: null };
    summary.events.push({ actionId, kind, team, actorUnitId, unitId, ...nothing, ...details });
  };
  if (action.breakSkill) {
    if (side) side.luck.breakSkillUses += 1;
    addEvent('breakSkill', action.targetUnitId);
  }
  const reaction = REACTIONS.get(action.attackType);
  if (reaction !== undefined) {
    if (side) side.luck[REACTION_COUNTS[reaction]] += 1;
    addEvent(reaction, action.targetUnitId);
  }
  readGuard(action, side, reading, addEvent);
  for (const [unitId, hits] of pairsOf(action)) {
    readPair(unitId, hits, action.breakSkill ? undefined : side, summary, addEvent);
  }
  if (side === undefined) return;
  // A Break Skill's damage rolls count for its team. Whether it grazed or was critical does not.
  for (const { damageRoll } of [...action.hits, ...action.extraHits]) {
    if (damageRoll !== null) side.damageRolls.push(damageRoll);
  }
  readEffects(action, side, reading, addEvent);
}

function readGuard(
  action: SkillAction,
  side: Side | undefined,
  { teams, sides }: Reading,
  addEvent: AddEvent,
): void {
  if (action.guard === null) return;
  const { pickedUnitId, guardUnitId } = action.guard;
  const guarding = stateOf(action, guardUnitId)?.chances;
  const attacking = stateOf(action, action.actorUnitId)?.chances;
  const chance = guarding && attacking ? clampChance(guarding.guard - attacking.guardIgnore) : null;
  const { actionId, actorUnitId: attackerUnitId } = action;
  const roll = { actionId, attackerUnitId, pickedUnitId, guardUnitId, chance };
  const guardTeam = teams.get(guardUnitId);
  side?.luck.guardsAgainst.push(roll);
  if (side && guardTeam) sides[guardTeam].luck.guardsMade.push(roll);
  addEvent('guard', guardUnitId, { pickedUnitId, chance });
}

/**
 * Reads all hits on one target as one roll. `side` is the team that rolled. It is missing for a Break Skill, whose
 * grazes and critical hits count for no team.
 */
function readPair(
  unitId: number,
  hits: readonly HitRecord[],
  side: Side | undefined,
  summary: LuckSummary,
  addEvent: AddEvent,
): void {
  const roll = rollOfPair(hits);
  if (roll === 'unknown') summary.unknownOutcomePairs += 1;
  if (roll === 'unknown' || roll === 'immune') return;
  if (hits.some((hit) => hit.outcome !== hits[0]!.outcome)) summary.mixedPairs += 1;
  const grazed = roll === 'graze';
  const crit = roll === 'crit';
  const hitChance = first(hits, (hit) => hit.hitChance);
  const critChance = first(hits, (hit) => hit.critChance);
  if (side !== undefined) {
    side.luck.rolls += 1;
    // Grazes are counted among the hits that could have grazed, critical hits among those that did not graze.
    if (grazed || (hitChance !== null && hitChance < CERTAIN)) {
      side.luck.grazeRolls += 1;
      if (grazed) side.luck.grazes += 1;
      side.hitChances.push(hitChance);
    }
    if (!grazed) {
      side.luck.critRolls += 1;
      if (crit) side.luck.crits += 1;
      side.critChances.push(critChance);
    }
  }
  if (grazed) addEvent('graze', unitId, { chance: hitChance === null ? null : CERTAIN - hitChance });
  else if (crit) addEvent('crit', unitId, { chance: critChance });
}

/** Reads what the skill's effects did to the other team. */
function readEffects(action: SkillAction, { luck }: Side, reading: Reading, addEvent: AddEvent): void {
  for (const event of action.buffEvents) {
    const { buffId, unitId } = event;
    const team = reading.teams.get(unitId);
    if (event.phase !== 'SKILL_END' || team === undefined || team === luck.team) continue;
    if (event.event === 'RESIST') addEvent('resist', unitId, { buffId });
    if (event.event === 'EVADE') {
      addEvent('evade', unitId, { buffId });
      luck.effectsEvaded += 1;
    }
    const effect = effectOf(event, reading.options.buffPositive?.(buffId) ?? null);
    if (effect === 'unknown') luck.effectsUnknown += 1;
    // The effects of ordinary skills are counted by `summarizeBattle`, so that both summaries show the same number.
    if (action.breakSkill && effect === 'landed') luck.breakSkillEffectsLanded += 1;
    if (action.breakSkill && effect === 'resisted') luck.breakSkillEffectsResisted += 1;
  }
}

// ---- Single facts of an action. ----

/** An action's hits by target, in the order in which the targets first appear. */
export function pairsOf(action: SkillAction): Map<number, HitRecord[]> {
  return Map.groupBy([...action.hits, ...action.extraHits], (hit) => hit.targetUnitId);
}

/** The roll behind all hits on one target. A graze cannot be critical. */
export function rollOfPair(hits: readonly HitRecord[]): 'unknown' | 'immune' | 'graze' | 'crit' | 'normal' {
  const outcomes = new Set(hits.map((hit) => hit.outcome));
  if (!outcomes.isSubsetOf(OUTCOMES)) return 'unknown';
  if (outcomes.size === 1 && outcomes.has('Immune')) return 'immune';
  if (outcomes.has('Evade')) return 'graze';
  return outcomes.has('CriticalHit') ? 'crit' : 'normal';
}

/** The first value that `pick` finds in the hits. */
function first<T>(hits: readonly HitRecord[], pick: (hit: HitRecord) => T | null): T | null {
  return hits.map(pick).find((value) => value !== null) ?? null;
}

/** A unit's state before the action. */
function stateOf(action: SkillAction, unitId: number): UnitState | undefined {
  return action.before.flatMap((board) => board.units).find((unit) => unit.unitId === unitId);
}

function effectOf(
  { event, life }: BuffEvent,
  positive: boolean | null,
): 'landed' | 'resisted' | 'unknown' | null {
  const added = event === 'ADD' && life > 0;
  if (!added && event !== 'RESIST') return null;
  if (positive === null) return 'unknown';
  if (!added) return 'resisted';
  return positive ? null : 'landed';
}
