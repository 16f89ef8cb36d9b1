// Sums up fights by unit template: the same figures for the store and for any other source of fights.
import type { FightStatsRow, SideFilter } from '../../types.ts';

/** What is summed up for a unit template. */
const SUMS = [
  'fights',
  'damage',
  'effective',
  'taken',
  'healing',
  'healingBounded',
  'healingUnknown',
  'turns',
  'shares',
  'sharedFights',
  'kills',
  'falls',
  'fallsUnknown',
  'hits',
  'crits',
] as const;

interface FightTally extends Record<(typeof SUMS)[number], number> {
  /** -1 without a hit. */
  biggestDamage: number;
  /** The unit that dealt it. */
  biggestUnit: number;
  biggestHit: FightStatsRow['biggestHit'];
}

/** By unit template. */
export type FightTallies = Map<number, FightTally>;

/** What the collecting player's units did, and what the opponents' did. */
export type TeamTallies = readonly [self: FightTallies, opponent: FightTallies];

/** Tells the biggest hits of some units, each in its unit's place. */
export type FindHits = (units: readonly number[]) => FightStatsRow['biggestHit'][];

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
 * opponent's, and none in a match that does not count. The units of a match come one after another.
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

export function tallyFights(addAll: (add: AddUnit) => void, findHits: FindHits): TeamTallies {
  const sides: TeamTallies = [new Map(), new Map()];
  let match = -1;
  const teamDamage = [0, 0];
  // The units of the match at hand, in three lists instead of an object for each.
  const dealers: FightTally[] = [];
  const dealerSides: number[] = [];
  const dealt: number[] = [];
  let units = 0;
  /** A share needs the damage of the whole team. */
  const addShares = () => {
    for (let index = 0; index < units; index++) {
      const whole = teamDamage[dealerSides[index]!]!;
      if (whole === 0) continue;
      const tally = dealers[index]!;
      tally.shares += dealt[index]! / whole;
      tally.sharedFights++;
    }
    units = 0;
    teamDamage.fill(0);
  };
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
      const side = team % 2;
      if (team >> 1 !== match) {
        addShares();
        match = team >> 1;
      }
      teamDamage[side]! += damage;
      if (templateId === null) return;
      const tally = sides[side]!.getOrInsertComputed(templateId, emptyTally);
      dealers[units] = tally;
      dealerSides[units] = side;
      dealt[units++] = damage;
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
  addShares();
  const hitters = sides.flatMap((side) => [...side.values()].filter((tally) => tally.biggestDamage !== -1));
  const hits = findHits(hitters.map((tally) => tally.biggestUnit));
  hitters.forEach((tally, index) => {
    tally.biggestHit = hits[index]!;
  });
  return sides;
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

/** Adds tallies up. Of equal hits the first stays the biggest. */
export function mergedTallies(parts: Iterable<FightTallies>): FightTallies {
  const whole: FightTallies = new Map();
  for (const part of parts) {
    for (const [templateId, tally] of part) {
      const sum = whole.getOrInsertComputed(templateId, emptyTally);
      for (const name of SUMS) sum[name] += tally[name];
      if (tally.biggestDamage > sum.biggestDamage) {
        sum.biggestDamage = tally.biggestDamage;
        sum.biggestHit = tally.biggestHit;
      }
    }
  }
  return whole;
}

/** The one of two, or both, that a side filter asks for. */
export function ofSide<Team>(side: SideFilter, [self, opponent]: readonly [Team, Team]): Team[] {
  return { self: [self], opponent: [opponent], both: [self, opponent] }[side];
}

// ---- As text. ----

type WrittenTally = [templateId: number, sums: number[], biggestHit: FightStatsRow['biggestHit']];

export function writeTallies(teams: TeamTallies): string {
  return JSON.stringify(
    teams.map((tallies) =>
      Array.from(tallies, ([templateId, tally]): WrittenTally => {
        return [templateId, SUMS.map((name) => tally[name]), tally.biggestHit];
      }),
    ),
  );
}

export function readTallies(text: string): TeamTallies {
  const [self, opponent] = (JSON.parse(text) as [WrittenTally[], WrittenTally[]]).map(
    (tallies) =>
      new Map(
        tallies.map(([templateId, sums, biggestHit]) => {
          const tally = emptyTally();
          SUMS.forEach((name, index) => {
            tally[name] = sums[index]!;
          });
          return [templateId, { ...tally, biggestHit, biggestDamage: biggestHit?.damage ?? -1 }];
        }),
      ),
  );
  return [self!, opponent!];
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
  const inOrder = [...matches.values()].flatMap((fight, match) => fight.map((unit) => ({ match, unit })));
  const addAll = (add: AddUnit) =>
    inOrder.forEach(({ match, unit }, index) => {
      add(
        index,
        2 * match + (unit.who === 'self' ? 0 : 1),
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
  const findHit = (index: number): FightStatsRow['biggestHit'] => {
    const { matchId, biggestHit } = inOrder[index]!.unit;
    const { damage, targetUnitId, skillId } = biggestHit!;
    const target = matches.get(matchId)!.find(({ battleUnitId }) => battleUnitId === targetUnitId);
    return { damage, matchId, targetTemplateId: target?.templateId ?? null, skillId };
  };
  const teams = tallyFights(addAll, (hitters) => hitters.map(findHit));
  return fightRows(mergedTallies(ofSide(side, teams)), templateName);
}
