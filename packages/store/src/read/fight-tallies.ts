// Sums up fights by unit template: the same figures for the store and for any other source of fights.
import type { FightStatsRow, SideFilter } from '../../types.ts';
import type { Columns } from './columns.ts';

/** What a unit did in one fight. */
export interface FightFacts {
  /** Equal for the units of one team in one match: even for the collecting player's, odd for an opponent's. */
  team: number;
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
  biggestDamage: number | null;
}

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
  biggestTeam: number;
  biggestHit: FightStatsRow['biggestHit'];
}

/** By unit template. */
export type FightTallies = Map<number, FightTally>;

export type FightTalliesBySide = Record<SideFilter, FightTallies>;

/** Finds the hit with which a team's unit dealt its most damage. */
export type FindHit = (team: number, templateId: number, damage: number) => FightStatsRow['biggestHit'];

/** What a unit did in a fight, as a record, and whose unit it was. */
export interface FightUnitOf extends Omit<FightFacts, 'team' | 'biggestDamage'> {
  who: 'self' | 'opponent';
  matchId: string;
  battleUnitId: number;
  biggestHit: { damage: number; targetUnitId: number; skillId: number | null } | null;
}

// ---- Summing up. ----

export function tallyFights(blocks: Iterable<Columns<FightFacts>>, findHit: FindHit): FightTalliesBySide {
  const sides: [self: FightTallies, opponent: FightTallies] = [new Map(), new Map()];
  const tallyOf = (team: number, templateId: number) =>
    sides[team % 2]!.getOrInsertComputed(templateId, emptyTally);
  const teamDamage: number[] = [];
  const dealt: Pick<Columns<FightFacts>, 'team' | 'templateId' | 'damage'>[] = [];
  for (const units of blocks) {
    const { team: teams, templateId: templates, damage: damages } = units;
    dealt.push({ team: teams, templateId: templates, damage: damages });
    for (let unit = 0; unit < teams.length; unit++) {
      const team = teams[unit]!;
      if (team === null) continue;
      const damage = damages[unit]!;
      teamDamage[team] = (teamDamage[team] ?? 0) + damage;
      const templateId = templates[unit]!;
      if (templateId === null) continue;
      const tally = tallyOf(team, templateId);
      tally.fights++;
      tally.damage += damage;
      tally.effective += units.effective[unit]!;
      tally.taken += units.taken[unit]!;
      tally.turns += units.turns[unit]!;
      tally.kills += units.kills[unit]!;
      tally.hits += units.hits[unit]!;
      tally.crits += units.crits[unit]!;
      const unknownHeals = units.unknownHealsGiven[unit]!;
      if (unknownHeals === null) tally.healingUnknown++;
      else tally.healing += units.healingGiven[unit]!;
      if (unknownHeals !== null && unknownHeals > 0) tally.healingBounded++;
      const falls = units.falls[unit]!;
      if (falls === null) tally.fallsUnknown++;
      else tally.falls += falls;
      const biggestDamage = units.biggestDamage[unit]!;
      if (biggestDamage !== null && biggestDamage > tally.biggestDamage) {
        tally.biggestDamage = biggestDamage;
        tally.biggestTeam = team;
      }
    }
  }
  // A share needs the whole team's damage, and a team may lie in two blocks.
  for (const { team: teams, templateId: templates, damage } of dealt) {
    teams.forEach((team, unit) => {
      const templateId = templates[unit]!;
      if (team === null || templateId === null || teamDamage[team] === 0) return;
      const tally = tallyOf(team, templateId);
      tally.shares += damage[unit]! / teamDamage[team]!;
      tally.sharedFights++;
    });
  }
  for (const [templateId, tally] of sides.flatMap((side) => [...side])) {
    const { biggestTeam, biggestDamage } = tally;
    if (biggestDamage !== -1) tally.biggestHit = findHit(biggestTeam, templateId, biggestDamage);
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
    biggestTeam: -1,
    biggestHit: null,
  };
}

function merged(...sides: FightTallies[]): FightTallies {
  const both: FightTallies = new Map();
  for (const [templateId, tally] of sides.flatMap((side) => [...side])) {
    const sum = both.getOrInsertComputed(templateId, emptyTally);
    const { biggestDamage, biggestTeam, biggestHit, ...sums } = tally;
    for (const [name, value] of Object.entries(sums)) sum[name as keyof typeof sums] += value;
    if (biggestDamage > sum.biggestDamage) Object.assign(sum, { biggestDamage, biggestTeam, biggestHit });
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
  const matchIds = [...new Set(units.map(({ matchId }) => matchId))];
  const numbers = new Map(matchIds.map((matchId, number) => [matchId, number]));
  const teamOf = ({ matchId, who }: FightUnitOf) => 2 * numbers.get(matchId)! + (who === 'self' ? 0 : 1);
  const column = <Name extends keyof FightUnitOf>(name: Name) => units.map((unit) => unit[name]);
  const columns = {
    team: units.map(teamOf),
    templateId: column('templateId'),
    damage: column('damage'),
    effective: column('effective'),
    taken: column('taken'),
    healingGiven: column('healingGiven'),
    unknownHealsGiven: column('unknownHealsGiven'),
    turns: column('turns'),
    kills: column('kills'),
    falls: column('falls'),
    hits: column('hits'),
    crits: column('crits'),
    biggestDamage: units.map(({ biggestHit }) => biggestHit?.damage ?? null),
  };
  const tallies = tallyFights([columns], (team, templateId, damage) => {
    const fighters = units.filter(({ matchId }) => matchId === matchIds[team >> 1]);
    return hitAmong(fighters, (unit) => teamOf(unit) === team, templateId, damage);
  });
  return fightRows(tallies[side], templateName);
}

/** Tells a hit from the units of its match. */
export function hitAmong<Unit extends Omit<FightUnitOf, 'who'>>(
  fighters: readonly Unit[],
  isOfTeam: (unit: Unit) => boolean,
  templateId: number,
  damage: number,
): FightStatsRow['biggestHit'] {
  const hitter = fighters.find(
    (unit) => unit.templateId === templateId && unit.biggestHit?.damage === damage && isOfTeam(unit),
  );
  if (!hitter?.biggestHit) return null;
  const { targetUnitId, skillId } = hitter.biggestHit;
  const target = fighters.find(({ battleUnitId }) => battleUnitId === targetUnitId);
  return { damage, matchId: hitter.matchId, targetTemplateId: target?.templateId ?? null, skillId };
}
