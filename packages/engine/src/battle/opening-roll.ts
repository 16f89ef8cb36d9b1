// Computes the hidden speed rolls at the start of a ranked fight, from the gauges shown when turn one begins.
import type { TeamName } from '../types.ts';
import { OPENING_ROLL_MAX_UNITS, TEAMS } from './constants.ts';
import type { BattleLogRecord, LeaderOption, OpeningRoll, OpeningUnit } from './types.ts';

/** A unit's effective speed is speed * roll / `ROLL_ONE`, with a roll between these two. */
const ROLL_MIN = 9750;
const ROLL_MAX = 10250;
const ROLL_ONE = 10000;
const ROLL_VALUES = ROLL_MAX - ROLL_MIN + 1;
const GAUGE_FULL = 10000;
/**
 * How far the gauge in the packet may be from the computed one, without its decimals. It is not known how the game
 * rounds, and 1 allows for rounding up as well as down.
 */
const GAUGE_TOLERANCE = 1;
/** The speed that a team's leader gains. The speeds in the spawn include it. */
export const LEADER_SPEED_BONUS = 10;

interface Contender {
  unitId: number;
  team: TeamName;
  speed: number;
  gauge: number;
  leader: boolean | null;
}

type Interval = readonly [low: number, high: number];

interface Speed {
  unitId: number;
  speed: number;
}

/** What the gauges tell of a unit's roll: an estimate, and the lowest and highest possible one. */
interface RollEstimate {
  roll: number;
  low: number;
  high: number;
}

export function openingSpeedRoll(log: BattleLogRecord): OpeningRoll | null {
  const opening = openingContenders(log);
  if (opening === null) return null;
  const { contenders, mover } = opening;
  const estimates = estimateRolls(contenders, mover);
  const chances = turnOneChances(contenders);
  const bySpeed = contenders.toSorted((a, b) => b.speed - a.speed);
  const topSpeed = bySpeed[0]!.speed;
  const fastest = contenders.filter((unit) => unit.speed === topSpeed);
  const fastestTeams = new Set(fastest.map((unit) => unit.team));
  const units = lineup(contenders, mover).map((unit, place): OpeningUnit => {
    const estimate = estimates?.get(unit);
    return {
      unitId: unit.unitId,
      team: unit.team,
      speed: unit.speed,
      leader: unit.leader,
      gauge: unit.gauge,
      expectedGauge: Math.floor((GAUGE_FULL * unit.speed) / topSpeed),
      rollLow: estimate?.low ?? null,
      rollHigh: estimate?.high ?? null,
      roll: estimate?.roll ?? null,
      turnOneChance: chances.get(unit.unitId)!,
      lineup: place + 1,
      speedRank: bySpeed.indexOf(unit) + 1,
    };
  });
  const ofMover = estimates?.get(mover);
  return {
    units,
    firstUnitId: mover.unitId,
    fastestUnitId: fastest[0]!.unitId,
    fastestUnitIds: fastest.map((unit) => unit.unitId),
    fastestTeam: fastestTeams.size === 1 ? fastest[0]!.team : null,
    fits: ofMover !== undefined,
    spread: ofMover ? ofMover.high - ofMover.low : null,
  };
}

/** The spawned units with their gauges when turn one begins. The `mover` is the unit that took turn one. */
function openingContenders(log: BattleLogRecord): { contenders: Contender[]; mover: Contender } | null {
  const spawn = log.actions.find((action) => action.kind === 'spawn');
  const turn = log.actions.find((action) => action.kind === 'turn');
  if (log.mode === 'pve' || spawn === undefined || turn === undefined) return null;
  if (turn.turn !== null && turn.turn !== 1) return null;
  const spawned = spawn.after.flatMap((board) => board.units.map((state) => ({ state, team: board.team })));
  if (spawned.length > OPENING_ROLL_MAX_UNITS) return null;
  const gauges = new Map(
    turn.after.flatMap((board) => board.units.map((unit) => [unit.unitId, unit.actionGauge] as const)),
  );
  const contenders = spawned.flatMap(({ state: { unitId, speed }, team }): Contender[] => {
    // The unit that takes the turn had a full gauge, whatever the board shows afterwards.
    const gauge = unitId === turn.unitId ? GAUGE_FULL : gauges.get(unitId);
    if (gauge === undefined || speed <= 0) return [];
    // Not from `spawn.units`: all else that is told of a fight goes by `log.units`. A ranked fight has one spawn. If
    // there is another, they are the last one's units, and a unit of the first may be missing.
    const unit = log.units.find((candidate) => candidate.unitId === unitId);
    return [{ unitId, team: unit?.team ?? team, speed, gauge, leader: unit?.leader ?? null }];
  });
  const mover = contenders.find((unit) => unit.unitId === turn.unitId);
  return mover === undefined || contenders.length < 2 ? null : { contenders, mover };
}

/** a / b, rounded up. This is exact, since all products here stay far below 2^53. */
function ceilDiv(a: number, b: number): number {
  return Math.ceil(a / b);
}

/** The range of rolls that explains a unit's gauge, if the mover rolled `moverRoll`. Null if there is none. */
function rollInterval(unit: Contender, mover: Contender, moverRoll: number): Interval | null {
  const top = mover.speed * moverRoll;
  const full = GAUGE_FULL * unit.speed;
  const low = Math.max(ROLL_MIN, ceilDiv((unit.gauge - GAUGE_TOLERANCE) * top, full));
  const high = Math.min(
    ROLL_MAX,
    ceilDiv((unit.gauge + GAUGE_TOLERANCE + 1) * top, full) - 1,
    // The mover was first, so nobody was faster.
    Math.floor(top / unit.speed),
  );
  return low <= high ? [low, high] : null;
}

/**
 * Finds the rolls that explain all gauges. Null if there are none. Usually many do, and nothing tells which of them
 * were rolled: as a rule of thumb, the estimate takes those whose mean is nearest to `ROLL_ONE`.
 */
function estimateRolls(
  contenders: readonly Contender[],
  mover: Contender,
): Map<Contender, RollEstimate> | null {
  /** The possible rolls of all units, once for each roll of the mover that explains every gauge. */
  const fits: Interval[][] = [];
  for (let moverRoll = ROLL_MIN; moverRoll <= ROLL_MAX; moverRoll += 1) {
    const intervals = contenders
      .map((unit) =>
        unit === mover ? ([moverRoll, moverRoll] as const) : rollInterval(unit, mover, moverRoll),
      )
      .filter((interval) => interval !== null);
    if (intervals.length === contenders.length) fits.push(intervals);
  }
  if (fits.length === 0) return null;
  const distance = (rolls: number[]) =>
    Math.abs(rolls.reduce((sum, roll) => sum + roll) / rolls.length - ROLL_ONE);
  const nearest = fits
    .map((intervals) => intervals.map(([low, high]) => Math.round((low + high) / 2)))
    .reduce((best, rolls) => (distance(rolls) < distance(best) ? rolls : best));
  return new Map(
    contenders.map((unit, index) => [
      unit,
      {
        roll: nearest[index]!,
        low: Math.min(...fits.map((intervals) => intervals[index]![0])),
        high: Math.max(...fits.map((intervals) => intervals[index]![1])),
      },
    ]),
  );
}

/**
 * The units in the order in which they would act: first the mover, then the others by the time until their gauge is
 * full.
 */
function lineup(contenders: readonly Contender[], mover: Contender): Contender[] {
  const wait = (unit: Contender) => (GAUGE_FULL - unit.gauge) / unit.speed;
  const others = contenders
    .filter((unit) => unit !== mover)
    .sort((a, b) => wait(a) - wait(b) || b.gauge - a.gauge || b.speed - a.speed);
  return [mover, ...others];
}

/** Each unit's chance of taking turn one, as it is before the speeds are rolled. */
export function turnOneChances(units: readonly Speed[]): Map<number, number> {
  return new Map(
    units.map((unit) => {
      const others = units.filter((other) => other !== unit);
      const fastest = others.reduce((speed, other) => Math.max(speed, other.speed), 0);
      let sum = 0;
      // With a lower roll the unit is never first: the fastest of the others is ahead even with its lowest roll.
      const first = Math.max(ROLL_MIN, ceilDiv(fastest * ROLL_MIN, unit.speed));
      for (let roll = first; roll <= ROLL_MAX; roll += 1) {
        sum += chanceToLead(unit.speed * roll, others);
      }
      return [unit.unitId, sum / ROLL_VALUES];
    }),
  );
}

/** The chance that no other unit rolls a higher effective speed; a tie counts half. */
function chanceToLead(effective: number, others: readonly Speed[]): number {
  let chance = 1;
  for (const { speed } of others) {
    const below = Math.min(Math.max(ceilDiv(effective, speed) - ROLL_MIN, 0), ROLL_VALUES);
    const equal = effective / speed;
    const tie = effective % speed === 0 && equal >= ROLL_MIN && equal <= ROLL_MAX ? 0.5 : 0;
    chance *= (below + tie) / ROLL_VALUES;
    if (chance === 0) break;
  }
  return chance;
}

/** How likely each team takes turn one, with each of its units as leader. This takes longer than `openingSpeedRoll`. */
export function leaderOptions(log: BattleLogRecord): LeaderOption[] {
  const contenders = openingContenders(log)?.contenders ?? [];
  return TEAMS.flatMap((team) => {
    const members = contenders.filter((unit) => unit.team === team);
    const fielded = members.find((unit) => unit.leader === true);
    if (fielded === undefined) return [];
    return [fielded, ...members.filter((unit) => unit !== fielded)].map((candidate) => {
      const field = contenders
        .map((unit) => ({ unitId: unit.unitId, speed: speedWithLeader(unit, fielded, candidate) }))
        .filter((unit) => unit.speed > 0);
      const chances = turnOneChances(field);
      return {
        team,
        unitId: candidate.unitId,
        chance: members.reduce((sum, unit) => sum + (chances.get(unit.unitId) ?? 0), 0),
        fielded: candidate === fielded,
      };
    });
  });
}

function speedWithLeader(unit: Contender, fielded: Contender, candidate: Contender): number {
  const gained = unit === candidate ? LEADER_SPEED_BONUS : 0;
  const lost = unit === fielded ? LEADER_SPEED_BONUS : 0;
  return unit.speed + gained - lost;
}
