// What units do in the stored fights, and how the opening speed roll went.
import type { TeamName } from '@orvane/engine';
import type { FightStats, OpeningStats, SideFilter, StatsScope } from '../../types.ts';
import type { StoreContext } from '../context.ts';
import type { SqliteDriver } from '../driver.ts';
import { StoreError } from '../errors.ts';
import { type Columns, type Expressions, readBlocks, readColumns } from './columns.ts';
import { countedMatches } from './counted-matches.ts';
import { isSelf, TEAM_SQL } from './counted-teams.ts';
import { type FightFacts, type FindHit, fightRows, hitAmong, tallyFights } from './fight-tallies.ts';
import { fightUnits } from './fights.ts';
import { unitNames } from './known-names.ts';
import { statsPopulation, weekOfScope } from './population.ts';
import { untilChanged } from './unchanged.ts';
import { otherTeam } from './values.ts';

const SIDES: readonly SideFilter[] = ['self', 'opponent', 'both'];

// ---- The units. ----

export function fightStats(context: StoreContext, options: StatsScope & { side: SideFilter }): FightStats {
  const { side } = options;
  if (!SIDES.includes(side)) throw new StoreError(`unknown side ${side}`);
  return fightStatsAll(context, options)[side];
}

export function fightStatsAll(context: StoreContext, scope: StatsScope = {}): Record<SideFilter, FightStats> {
  const { driver } = context;
  const weekOf = weekOfScope(scope);
  const population = statsPopulation(context, { weekOf });
  const { withFight, pending, noFight } = fightCounts(driver, weekOf);
  const tallies = untilChanged(driver, `fights ${weekOf}`, () =>
    tallyFights(fightFacts(driver, weekOf), hitFinder(context)),
  );
  const unitName = unitNames(context);
  const stats = (side: SideFilter): FightStats => ({
    rows: fightRows(tallies[side], unitName),
    denominators: { ...population, side, withFight, pending, noFight },
  });
  return { self: stats('self'), opponent: stats('opponent'), both: stats('both') };
}

const FIGHT_FACTS: Expressions<FightFacts> = {
  team: TEAM_SQL,
  templateId: 'template_id',
  damage: 'damage',
  effective: 'effective',
  taken: 'taken',
  healingGiven: 'healing_given',
  unknownHealsGiven: 'unknown_heals_given',
  turns: 'turns',
  kills: 'kills',
  falls: 'falls',
  hits: 'hits',
  crits: 'crits',
  biggestDamage: 'biggest_hit',
};

/** All fights are read fastest as they lie in the table, those of one week by their matches. */
function fightFacts(driver: SqliteDriver, weekOf: string | null): Iterable<Columns<FightFacts>> {
  countedMatches(driver);
  if (weekOf === null) {
    return readBlocks(driver, FIGHT_FACTS, 'match_fight_units', 'JOIN counted USING (match_id)');
  }
  const ofWeek = 'FROM counted CROSS JOIN match_fight_units USING (match_id) WHERE week_of = ?';
  return [readColumns(driver, FIGHT_FACTS, ofWeek, weekOf)];
}

function hitFinder(context: StoreContext): FindHit {
  const { ids } = countedMatches(context.driver);
  const sideOf = context.driver.prepare<{ self_team: TeamName }>('SELECT self_team FROM matches WHERE match_id = ?');
  return (team, templateId, damage) => {
    const id = ids[team >> 1]!;
    const { self_team: self } = sideOf.get(BigInt(id))!;
    const side = isSelf(team) ? self : otherTeam(self);
    return hitAmong(fightUnits(context, id), (unit) => unit.side === side, templateId, damage);
  };
}

// ---- The opening. ----

export function openingStats(context: StoreContext, scope: StatsScope = {}): OpeningStats {
  const weekOf = weekOfScope(scope);
  const { withFight, pending, noFight, withOpening, ...opening } = fightCounts(context.driver, weekOf);
  const population = statsPopulation(context, { weekOf });
  return {
    ...opening,
    denominators: { ...population, withFight, withOpening, withoutOpening: withFight - withOpening },
  };
}

interface FightCounts {
  withFight: number;
  pending: number;
  noFight: number;
  withOpening: number;
  turnOneSelf: number;
  expectedTurnOneSelf: number;
  flippedFor: number;
  flippedAgainst: number;
}

/** Only summarised fights have an opening, as only they have units. */
function fightCounts(driver: SqliteDriver, weekOf: string | null): FightCounts {
  return untilChanged(driver, `fight counts ${weekOf}`, () => {
    countedMatches(driver);
    return driver
      .prepare<FightCounts>(
        `SELECT
           count(*) FILTER (WHERE state = 'summarised') AS withFight,
           count(*) FILTER (WHERE state IS NULL) AS pending,
           count(*) FILTER (WHERE state <> 'summarised') AS noFight,
           count(opening_turn_one_team) AS withOpening,
           count(*) FILTER (WHERE opening_turn_one_team = self_team) AS turnOneSelf,
           total(iif(self_team = 'Ateam', opening_ateam_chance, 1 - opening_ateam_chance)) AS expectedTurnOneSelf,
           count(*) FILTER (WHERE opening_flipped = 1 AND opening_turn_one_team = self_team) AS flippedFor,
           count(*) FILTER (WHERE opening_flipped = 1 AND opening_turn_one_team <> self_team) AS flippedAgainst
         FROM counted LEFT JOIN match_fight_state USING (match_id)
         WHERE ateam IS NOT NULL AND (?1 IS NULL OR week_of = ?1)`,
      )
      .get(weekOf)!;
  });
}
