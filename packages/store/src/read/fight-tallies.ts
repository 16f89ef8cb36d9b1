// Sums up fights by unit template: the same figures for the store and for any other source of fights.
import type { FightStatsRow, SideFilter } from '../../types.ts';

interface FightTally {
  fights: number;
  damage: number;
  effective: number;
  taken: number;
  healing: number;
  healingBounded: number;
  healingUnknown: number;
  turns: number;
  shares: number;
  sharedFights: number;
  kills: number;
  falls: number;
  fallsUnknown: number;
  hits: number;
  crits: number;
  /** -1 without a hit. */
  biggestDamage: number;
  /** The unit that dealt it. */
  biggestUnit: number;
  biggestHit: FightStatsRow['biggestHit'];
}

/** By unit template. */
export type FightTallies = Map<number, FightTally>;

export type FightTalliesBySide = Record<SideFilter, FightTallies>;

/** Tells a unit's biggest hit. */
export type FindHit = (unit: number) => FightStatsRow['biggestHit'];

/** What a unit did in a fight, as a record, and whose unit it was. */
export interface FightUnitOf {
  who: 'self' | 'opponent';
  matchId: string;
  battleUnitId: number;
  templateId: number | null;
  damage: number;
  effective: number;
  taken: number;
  healingGiven: number;
  unknownHealsGiven: number | null;
  turns: number;
  kills: number;
  falls: number | null;
  hits: number;
  crits: number;
  biggestHit: { damage: number; targetUnitId: number; skillId: number | null } | null;
}

/**
 * Adds what a unit did in one fight. A team has one number in a match, even for the collecting player's and odd for an
 * opponent's, and none in a match that does not count.
 */
export type AddUnit = (
  unit: number,
  team: number | null,
  templateId: number | null,
  damage: number,
  effective: number,
  taken: number,
  healingGiven: number,
  unknownHealsGiven: number | null,
  turns: number,
  kills: number,
  falls: number | null,
  hits: number,
  crits: number,
  biggestDamage: number | null,
) => void;

// ---- Summing up. ----

export function tallyFights(
  matches: number,
  addAll: (add: AddUnit) => void,
  findHit: FindHit,
): FightTalliesBySide {
  const sides: [self: FightTallies, opponent: FightTallies] = [new Map(), new Map()];
  const teamDamage = new Float64Array(2 * matches);
  const dealt: number[] = [];
  const dealers: FightTally[] = [];
  addAll(
    (
      unit,
      team,
      templateId,
      damage,
      effective,
      taken,
      healing,
      unknownHeals,
      turns,
      kills,
      falls,
      hits,
      crits,
      biggest,
    ) => {
      if (team === null) return;
      teamDamage[team]! += damage;
      if (templateId === null) return;
      const tally = sides[team % 2]!.getOrInsertComputed(templateId, emptyTally);
      dealers.push(tally);
      dealt.push(team, damage);
      tally.fights++;
      tally.damage += damage;
      tally.effective += effective;
      tally.taken += taken;
      tally.turns += turns;
      tally.kills += kills;
      tally.hits += hits;
      tally.crits += crits;
      if (unknownHeals === null) tally.healingUnknown++;
      else tally.healing += healing;
      if (unknownHeals !== null && unknownHeals > 0) tally.healingBounded++;
      if (falls === null) tally.fallsUnknown++;
      else tally.falls += falls;
      if (biggest !== null && biggest > tally.biggestDamage) {
        tally.biggestDamage = biggest;
        tally.biggestUnit = unit;
      }
    },
  );
  // A share needs the damage of the whole team.
  dealers.forEach((tally, unit) => {
    const whole = teamDamage[dealt[2 * unit]!]!;
    if (whole === 0) return;
    tally.shares += dealt[2 * unit + 1]! / whole;
    tally.sharedFights++;
  });
  for (const tally of sides.flatMap((side) => [...side.values()])) {
    if (tally.biggestDamage !== -1) tally.biggestHit = findHit(tally.biggestUnit);
  }
  const [self, opponent] = sides;
  return { self, opponent, both: merged(self, opponent) };
}

function emptyTally(): FightTally {
  return {
    fights: 0,
    damage: 0,
    effective: 0,
    taken: 0,
    healing: 0,
    healingBounded: 0,
    healingUnknown: 0,
    turns: 0,
    shares: 0,
    sharedFights: 0,
    kills: 0,
    falls: 0,
    fallsUnknown: 0,
    hits: 0,
    crits: 0,
    biggestDamage: -1,
    biggestUnit: -1,
    biggestHit: null,
  };
}

function merged(...sides: FightTallies[]): FightTallies {
  const both: FightTallies = new Map();
  for (const [templateId, tally] of sides.flatMap((side) => [...side])) {
    const sum = both.getOrInsertComputed(templateId, emptyTally);
    const { biggestDamage, biggestUnit, biggestHit, ...sums } = tally;
    for (const [name, value] of Object.entries(sums)) sum[name as keyof typeof sums] += value;
    if (biggestDamage > sum.biggestDamage) Object.assign(sum, { biggestDamage, biggestUnit, biggestHit });
  }
  return both;
}

// ---- The figures. ----

export function fightRows(
  tallies: FightTallies,
  unitName: (templateId: number) => string | null,
): FightStatsRow[] {
  const rows = Array.from(
    tallies,
    ([templateId, tally]): FightStatsRow => ({
      templateId,
      name: unitName(templateId),
      fights: tally.fights,
      avgDamage: tally.damage / tally.fights,
      avgEffective: tally.effective / tally.fights,
      avgTaken: tally.taken / tally.fights,
      avgHealingGiven: ratio(tally.healing, tally.fights - tally.healingUnknown) ?? 0,
      healingBounded: tally.healingBounded,
      healingUnknown: tally.healingUnknown,
      avgTurns: tally.turns / tally.fights,
      avgDamageShare: ratio(tally.shares, tally.sharedFights),
      kills: tally.kills,
      falls: tally.falls,
      fallsUnknown: tally.fallsUnknown,
      hits: tally.hits,
      crits: tally.crits,
      critRate: ratio(tally.crits, tally.hits),
      biggestHit: tally.biggestHit && { ...tally.biggestHit },
    }),
  );
  return rows.sort((a, b) => b.fights - a.fights || b.avgDamage - a.avgDamage || a.templateId - b.templateId);
}

function ratio(part: number, whole: number): number | null {
  return whole === 0 ? null : part / whole;
}

// ---- Fights that are at hand as records. ----

export function aggregateFights(
  units: readonly FightUnitOf[],
  side: SideFilter,
  templateName: (templateId: number) => string | null,
): FightStatsRow[] {
  const matches = new Map<string, FightUnitOf[]>();
  for (const unit of units) matches.getOrInsertComputed(unit.matchId, () => []).push(unit);
  const numbers = new Map([...matches.keys()].map((matchId, number) => [matchId, number]));
  const addAll = (add: AddUnit) =>
    units.forEach((unit, index) => {
      add(
        index,
        2 * numbers.get(unit.matchId)! + (unit.who === 'self' ? 0 : 1),
        unit.templateId,
        unit.damage,
        unit.effective,
        unit.taken,
        unit.healingGiven,
        unit.unknownHealsGiven,
        unit.turns,
        unit.kills,
        unit.falls,
        unit.hits,
        unit.crits,
        unit.biggestHit?.damage ?? null,
      );
    });
  const tallies = tallyFights(matches.size, addAll, (index) => {
    const { matchId, biggestHit } = units[index]!;
    const { damage, targetUnitId, skillId } = biggestHit!;
    const target = matches.get(matchId)!.find(({ battleUnitId }) => battleUnitId === targetUnitId);
    return { damage, matchId, targetTemplateId: target?.templateId ?? null, skillId };
  });
  return fightRows(tallies[side], templateName);
}
