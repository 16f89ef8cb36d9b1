// Sums up what units did in fights, by unit template. Fights of the store and of the sample data are counted alike.
import type { FightStatsRow, SideFilter } from '../../types.ts';
import { addedUp } from './add-up.ts';

/** What a unit did in a fight, and whose unit it was. */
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

/** What all units of one template did, over several fights. */
interface FightTally {
  fights: number;
  damage: number;
  effective: number;
  taken: number;
  healing: number;
  healingBounded: number;
  healingUnknown: number;
  turns: number;
  /**
   * The unit's share of its team's damage, added up over all fights in which the team dealt any, and the number of
   * these fights.
   */
  shares: number;
  sharedFights: number;
  kills: number;
  falls: number;
  fallsUnknown: number;
  hits: number;
  crits: number;
  biggestHit: FightStatsRow['biggestHit'];
}

export type FightTallies = ReadonlyMap<number, FightTally>;

// ---- Summing up. ----

type SideTallies = Record<'self' | 'opponent', Map<number, FightTally>>;

export function tallyFights(units: Iterable<FightUnitOf>): SideTallies {
  const fights = new Map<string, FightUnitOf[]>();
  for (const unit of units) fights.getOrInsertComputed(unit.matchId, () => []).push(unit);
  const sides: SideTallies = { self: new Map(), opponent: new Map() };
  for (const fight of fights.values()) addFight(sides, fight);
  return sides;
}

/** Adds what all units of one fight did. */
function addFight(sides: SideTallies, fight: readonly FightUnitOf[]): void {
  const teamDamage = { self: 0, opponent: 0 };
  for (const { who, damage } of fight) teamDamage[who] += damage;
  for (const unit of fight) {
    if (unit.templateId === null) continue;
    const tally = sides[unit.who].getOrInsertComputed(unit.templateId, emptyTally);
    addUnit(tally, unit, teamDamage[unit.who]);
    if (isBigger(unit.biggestHit, tally.biggestHit)) tally.biggestHit = hitOf(unit, fight);
  }
}

function addUnit(tally: FightTally, unit: FightUnitOf, teamDamage: number): void {
  tally.fights++;
  tally.damage += unit.damage;
  tally.effective += unit.effective;
  tally.taken += unit.taken;
  tally.turns += unit.turns;
  tally.kills += unit.kills;
  tally.hits += unit.hits;
  tally.crits += unit.crits;
  if (unit.unknownHealsGiven === null) tally.healingUnknown++;
  else {
    tally.healing += unit.healingGiven;
    if (unit.unknownHealsGiven > 0) tally.healingBounded++;
  }
  if (unit.falls === null) tally.fallsUnknown++;
  else tally.falls += unit.falls;
  if (teamDamage === 0) return;
  tally.shares += unit.damage / teamDamage;
  tally.sharedFights++;
}

/** Of two equally big hits, the earlier one counts as the biggest. */
function isBigger(hit: { damage: number } | null, than: { damage: number } | null): boolean {
  return hit !== null && (than === null || hit.damage > than.damage);
}

function hitOf(
  { matchId, biggestHit }: FightUnitOf,
  fight: readonly FightUnitOf[],
): FightStatsRow['biggestHit'] {
  const { damage, targetUnitId, skillId } = biggestHit!;
  const target = fight.find(({ battleUnitId }) => battleUnitId === targetUnitId);
  return { damage, matchId, targetTemplateId: target?.templateId ?? null, skillId };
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
    biggestHit: null,
  };
}

/**
 * Adds up several tallies. Those of weeks must come with the oldest first, since the first of equally big hits is kept.
 */
export function joinTallies(tallies: Iterable<FightTallies>): Map<number, FightTally> {
  return addedUp(tallies, (sum, { biggestHit }) => {
    if (isBigger(biggestHit, sum.biggestHit)) sum.biggestHit = biggestHit;
  });
}

// ---- The figures. ----

export function fightRows(
  tallies: Iterable<FightTallies>,
  unitName: (templateId: number) => string | null,
): FightStatsRow[] {
  const rows = Array.from(
    joinTallies(tallies),
    ([templateId, tally]): FightStatsRow => ({
      templateId,
      name: unitName(templateId),
      fights: tally.fights,
      avgDamage: tally.damage / tally.fights,
      avgEffective: tally.effective / tally.fights,
      avgTaken: tally.taken / tally.fights,
      // 0 when healing is unknown in all fights, which `healingUnknown` shows.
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
      biggestHit: tally.biggestHit,
    }),
  );
  return rows.sort((a, b) => b.fights - a.fights || b.avgDamage - a.avgDamage || a.templateId - b.templateId);
}

function ratio(part: number, whole: number): number | null {
  return whole === 0 ? null : part / whole;
}

/** The value of the side that a filter asks for, or the values of both sides. */
export function ofSide<Of>(side: SideFilter, { self, opponent }: Record<'self' | 'opponent', Of>): Of[] {
  return { self: [self], opponent: [opponent], both: [self, opponent] }[side];
}

/** The same figures for fights that do not come from the store. */
export function aggregateFights(
  units: Iterable<FightUnitOf>,
  side: SideFilter,
  templateName: (templateId: number) => string | null,
): FightStatsRow[] {
  return fightRows(ofSide(side, tallyFights(units)), templateName);
}
