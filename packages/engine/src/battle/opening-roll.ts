// Reads back the hidden speed rolls of a ranked fight's opening from the gauges shown when turn one begins.
import type { TeamName } from '../types.ts';
import { OPENING_ROLL_MAX_UNITS, TEAMS } from './constants.ts';
import type { BattleLogRecord, LeaderOption, OpeningRoll, OpeningUnit } from './types.ts';

/** A unit's effective speed is its speed times a roll between these, over `ROLL_ONE`. */
const ROLL_MIN = 9750;
const ROLL_MAX = 10250;
const ROLL_ONE = 10000;
const ROLL_VALUES = ROLL_MAX - ROLL_MIN + 1;
const GAUGE_FULL = 10000;
/** How far a shown gauge may stand from the exact gauge's whole part. */
const GAUGE_TOLERANCE = 1;
/** What the leader gains; the spawn speeds include it. */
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

/** What the gauges tell of a unit's roll: the likeliest, and the bounds over all of the mover's rolls that fit. */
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

/** The spawned units with their gauges when turn one begins, and the one among them that took it. */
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
    // Where a fight spawns units again, the log lists only the last ones.
    const unit = log.units.find((candidate) => candidate.unitId === unitId);
    return [{ unitId, team: unit?.team ?? team, speed, gauge, leader: unit?.leader ?? null }];
  });
  const mover = contenders.find((unit) => unit.unitId === turn.unitId);
  return mover === undefined || contenders.length < 2 ? null : { contenders, mover };
}

/** The whole-number ceiling of a / b; exact, since every product here stays far below 2^53. */
function ceilDiv(a: number, b: number): number {
  return Math.ceil(a / b);
}

/** The rolls of a unit that fit its shown gauge, given the mover's roll. */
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

/** Chooses the rolls whose mean is nearest to no change of speed; null when no mover roll explains every gauge. */
function estimateRolls(
  contenders: readonly Contender[],
  mover: Contender,
): Map<Contender, RollEstimate> | null {
  /** The intervals of all units, for each of the mover's rolls that explains every gauge. */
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

/** The units by how soon each would act: the mover, then by the time to a full gauge. */
function lineup(contenders: readonly Contender[], mover: Contender): Contender[] {
  const wait = (unit: Contender) => (GAUGE_FULL - unit.gauge) / unit.speed;
  const others = contenders
    .filter((unit) => unit !== mover)
    .sort((a, b) => wait(a) - wait(b) || b.gauge - a.gauge || b.speed - a.speed);
  return [mover, ...others];
}

/** Each unit's chance of taking turn one before anything is rolled. */
export function turnOneChances(units: readonly Speed[]): Map<number, number> {
  return new Map(
    units.map((unit) => {
      const others = units.filter((other) => other !== unit);
      const fastest = others.reduce((speed, other) => Math.max(speed, other.speed), 0);
      let sum = 0;
      // Below this no roll leads: the fastest of the others is ahead with its lowest.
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

/** How each team's chance of turn one changes with another leader. Takes longer than all the rest of the opening. */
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
