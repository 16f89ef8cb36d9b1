// Counts everything about the builds of one unit in one band, and writes it as a block.
import { JOURNEY_MAX } from '../stat-keys.ts';
import type { JourneyKey } from '../types.ts';
import { type CountRecord, type Counts, inc, objFromMap } from './counts.ts';
import { comboKeyOf, mainStatsOf } from './gear-keys.ts';
import { PERCENTILE_MIN_N, percentile, round1, round4 } from './rounding.ts';
import { isTrajectoryId } from './trajectories.ts';
import type {
  BandBlock,
  BuildUnit,
  ItemInfo,
  ItemToSet,
  JourneyRowKey,
  PotentialCount,
  SubstatBlock,
  UsableTeam,
} from './types.ts';
import { hasSixPieces, SUBSTATS } from './usable-builds.ts';

/** Each Journey stat as builds and boss boards name it ("power"), and as the counts and stat sheets do ("strength"). */
export const JOURNEY_CAPTURE_KEYS: readonly (readonly [JourneyRowKey, JourneyKey])[] = [
  ['power', 'strength'],
  ['health', 'vitality'],
  ['endurance', 'endurance'],
  ['focus', 'focus'],
  ['protect', 'protection'],
];

/** The fewest shared teams for a teammate to be listed. */
const CO_UNIT_MIN_COUNT = 2;

/** Seasons from this one on fix every unit's level, so that an average says nothing. */
const COSMO_FIXED_STATS_FROM_SEASON_ID = 1015;

/** The running sums that a block is written from. */
export interface BandAcc {
  n: number;
  limitBreak: Counts;
  sigil: Counts;
  unitLevelSum: number;
  unitLevelN: number;
  combos: Counts;
  mains: Map<string, Counts>;
  tier2Count: number;
  tier2Of: number;
  enhanceSum: number;
  enhanceN: number;
  /** One table of stat totals for each unit whose substat lines are all known. */
  subUnits: Counts[];
  subLines: Counts;
  potentials: Map<string, PotentialCount>;
  trajectories: Counts;
  skills: Record<'attack' | 'special' | 'hyper' | 'tuples', Counts>;
  journeyN: number;
  journeySum: Counts;
  coUnits: Counts;
}

export interface RowContext {
  seasonId: number;
  itemToSet: ItemToSet;
  itemInfo: ItemInfo | null;
  /** Skips substats and whole teams: they take most of the memory, and the builds report does not show them. */
  isBrief?: boolean;
}

export function newBandAcc(): BandAcc {
  return {
    n: 0,
    limitBreak: new Map(),
    sigil: new Map(),
    unitLevelSum: 0,
    unitLevelN: 0,
    combos: new Map(),
    mains: new Map(),
    tier2Count: 0,
    tier2Of: 0,
    enhanceSum: 0,
    enhanceN: 0,
    subUnits: [],
    subLines: new Map(),
    potentials: new Map(),
    trajectories: new Map(),
    skills: { attack: new Map(), special: new Map(), hyper: new Map(), tuples: new Map() },
    journeyN: 0,
    journeySum: new Map(),
    coUnits: new Map(),
  };
}

export function addUnitRow(acc: BandAcc, unit: BuildUnit, team: UsableTeam, context: RowContext): void {
  acc.n++;
  if (unit.stars !== null) inc(acc.limitBreak, unit.stars);
  if (unit.sigil !== null) inc(acc.sigil, unit.sigil);
  if (context.seasonId < COSMO_FIXED_STATS_FROM_SEASON_ID && unit.level !== null) {
    acc.unitLevelSum += unit.level;
    acc.unitLevelN++;
  }
  addGear(acc, unit, context);
  if (!context.isBrief) addSubstats(acc, unit);
  addPotentials(acc, unit);
  addSkills(acc, unit);
  addJourney(acc, unit);
  for (const { gameId } of team.characters) {
    if (gameId !== unit.gameId) inc(acc.coUnits, gameId);
  }
}

function addGear(acc: BandAcc, unit: BuildUnit, { itemToSet, itemInfo }: RowContext): void {
  inc(acc.combos, comboKeyOf(unit, itemToSet));
  for (const [slot, stat] of Object.entries(mainStatsOf(unit))) {
    inc(
      acc.mains.getOrInsertComputed(slot, () => new Map()),
      stat,
    );
  }
  for (const { equipId, enhance } of unit.equipment) {
    if (enhance !== null) {
      acc.enhanceSum += enhance;
      acc.enhanceN++;
    }
    if (itemInfo) {
      acc.tier2Of++;
      if (itemInfo[`${equipId}`]?.tier === 2) acc.tier2Count++;
    }
  }
}

/** Counts a unit's substats only when it wears six pieces and every substat line of them is known. */
function addSubstats(acc: BandAcc, unit: BuildUnit): void {
  if (!hasSixPieces(unit) || unit.equipment.some(({ subStats }) => subStats.length !== SUBSTATS)) return;
  const lines = unit.equipment.flatMap(({ subStats }) => subStats);
  const totals: Counts = new Map();
  for (const { stat, value } of lines) {
    if (stat === null || value === null) return;
    inc(totals, stat, value);
  }
  acc.subUnits.push(totals);
  for (const { stat } of lines) inc(acc.subLines, stat!);
}

function addPotentials(acc: BandAcc, { potens }: BuildUnit): void {
  let trajectory: number | null = null;
  for (const { potenId, level } of potens) {
    if (level === null || level < 1) continue;
    if (isTrajectoryId(potenId)) {
      // A sound unit has one trajectory. Of several, the one with the lowest id counts.
      trajectory = Math.min(potenId, trajectory ?? potenId);
      continue;
    }
    const counted = acc.potentials.getOrInsertComputed(`${potenId}`, () => ({ count: 0, levelSum: 0 }));
    counted.count++;
    counted.levelSum += level;
  }
  if (trajectory !== null) inc(acc.trajectories, trajectory);
}

function addSkills({ skills }: BandAcc, { skillLevels }: BuildUnit): void {
  const { attack, special, hyper } = skillLevels;
  if (attack !== undefined) inc(skills.attack, attack);
  if (special !== undefined) inc(skills.special, special);
  if (hyper !== undefined) inc(skills.hyper, hyper);
  if (attack !== undefined && special !== undefined && hyper !== undefined) {
    inc(skills.tuples, `${attack}/${special}/${hyper}`);
  }
}

/** Nothing has checked the Journey points yet, so each is first brought within its bounds. */
function addJourney(acc: BandAcc, { journeyStats }: BuildUnit): void {
  let known = false;
  for (const [rowKey, documentKey] of JOURNEY_CAPTURE_KEYS) {
    const points = journeyStats?.[rowKey];
    if (points === undefined) continue;
    inc(acc.journeySum, documentKey, Math.min(JOURNEY_MAX, Math.max(0, points)));
    known = true;
  }
  if (known) acc.journeyN++;
}

/** Writes the sums as a block. Sums of substats and Journey points are rounded, as boss boards may give fractions. */
export function bandBlockOf(acc: BandAcc): BandBlock {
  return {
    n: acc.n,
    limitBreak: objFromMap(acc.limitBreak),
    sigil: objFromMap(acc.sigil),
    ...(acc.unitLevelN > 0 && { unitLevel: { sum: acc.unitLevelSum, n: acc.unitLevelN } }),
    combos: objFromMap(acc.combos),
    mains: objFromMap(acc.mains, (stats) => objFromMap(stats)),
    ...(acc.tier2Of > 0 && { tier2: { count: acc.tier2Count, of: acc.tier2Of } }),
    enhance: { sum: acc.enhanceSum, n: acc.enhanceN },
    substats: substatsOf(acc),
    potentials: objFromMap(acc.potentials),
    trajectories: objFromMap(acc.trajectories),
    skills: {
      attack: objFromMap(acc.skills.attack),
      special: objFromMap(acc.skills.special),
      hyper: objFromMap(acc.skills.hyper),
      tuples: objFromMap(acc.skills.tuples),
    },
    journey: {
      n: acc.journeyN,
      sum: Object.fromEntries(
        JOURNEY_CAPTURE_KEYS.map(([, key]) => [key, round1(acc.journeySum.get(key) ?? 0)]),
      ) as Record<JourneyKey, number>,
    },
    coUnits: objFromMap(new Map([...acc.coUnits].filter(([, count]) => count >= CO_UNIT_MIN_COUNT))),
  };
}

function substatsOf({ subUnits, subLines }: BandAcc): SubstatBlock {
  const totals: Counts = new Map();
  for (const unit of subUnits) {
    for (const [stat, value] of unit) inc(totals, stat, value);
  }
  const block = { n: subUnits.length, totals: objFromMap(totals, round4), lines: objFromMap(subLines) };
  if (subUnits.length < PERCENTILE_MIN_N) return block;
  const byStat = new Map(
    [...totals.keys()].map((stat) => [
      stat,
      subUnits.map((unit) => unit.get(stat) ?? 0).sort((a, b) => a - b),
    ]),
  );
  const at = (q: number): CountRecord => objFromMap(byStat, (values) => round4(percentile(values, q)!));
  return { ...block, p25: at(0.25), p75: at(0.75) };
}
