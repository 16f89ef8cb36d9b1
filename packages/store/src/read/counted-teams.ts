// Both teams of every match that the statistics count, with their units: read in one pass, for all questions.
import type { SideFilter } from '../../types.ts';
import type { SqliteDriver } from '../driver.ts';
import { type Columns, readBlocks, readColumns } from './columns.ts';
import { QUALIFYING_SQL } from './population.ts';
import { untilChanged } from './unchanged.ts';

interface Player {
  team: number;
  firstPick: 0 | 1 | null;
  preBan: number | null;
}

interface Unit {
  /** Null in a match that does not count. */
  team: number | null;
  templateId: number | null;
  name: string | null;
  fielded: 0 | 1;
  banned: 0 | 1;
  /** The place in the side's draft, from 0. */
  rosterIndex: number | null;
}

/** Teams go by number: in match n, from 0, the collecting player's is 2n and the opponent's 2n + 1. */
export interface CountedTeams {
  /** By match. */
  weeks: (string | null)[];
  selfWon: (0 | 1 | null)[];
  /** In blocks, like the units. */
  players: Columns<Player>[];
  /** The units of all stored matches, as names count wherever they stand. */
  units: Columns<Unit>[];
}

export interface TeamFilter {
  side: SideFilter;
  weekOf: string | null;
}

/** A team's number, over a side of a match joined to `counted`. */
export const TEAM_SQL = "iif(side = 'Ateam', ateam, bteam)";

export function countedTeams(driver: SqliteDriver): CountedTeams {
  return untilChanged(driver, 'teams', () => {
    fillCounted(driver);
    const { week, selfWon } = readColumns<{ week: string | null; selfWon: 0 | 1 | null }>(
      driver,
      { week: 'week_of', selfWon: 'winner_team = self_team' },
      'FROM (SELECT week_of, winner_team, self_team FROM counted ORDER BY match_id)',
    );
    const players = readBlocks<Player>(
      driver,
      { team: TEAM_SQL, firstPick: 'first_pick', preBan: 'pre_ban_template_id' },
      'match_players',
      'JOIN counted USING (match_id)',
    );
    const units = readBlocks<Unit>(
      driver,
      {
        team: TEAM_SQL,
        templateId: 'template_id',
        name: 'name',
        fielded: 'fielded',
        banned: 'banned_in_draft',
        rosterIndex: 'roster_index',
      },
      'match_units',
      'LEFT JOIN counted USING (match_id)',
    );
    return { weeks: week, selfWon, players: [...players], units: [...units] };
  });
}

/**
 * Fills the temporary table `counted` with the matches that count and the numbers of their teams. Joined to sides or
 * units it is several times as fast as `matches`.
 */
export function fillCounted(driver: SqliteDriver): void {
  untilChanged(driver, 'counted', () => {
    driver.exec(
      `CREATE TEMP TABLE IF NOT EXISTS counted (
         match_id INTEGER PRIMARY KEY, ateam INTEGER, bteam INTEGER, self_team TEXT, winner_team TEXT, week_of TEXT
       );
       DELETE FROM counted;
       INSERT INTO counted
         SELECT match_id, 2 * place + (self_team <> 'Ateam'), 2 * place + (self_team <> 'Bteam'),
                self_team, winner_team, week_of
         FROM (
           SELECT match_id, row_number() OVER (ORDER BY match_id) - 1 AS place, self_team, winner_team, week_of
           FROM matches WHERE ${QUALIFYING_SQL}
         )`,
    );
  });
}

/** The teams that a question is about, as a list of flags by team. */
export function teamsAskedFor({ weeks }: CountedTeams, { side, weekOf }: TeamFilter): Uint8Array {
  const asked = new Uint8Array(weeks.length * 2);
  weeks.forEach((week, match) => {
    if (weekOf !== null && week !== weekOf) return;
    if (side !== 'opponent') asked[2 * match] = 1;
    if (side !== 'self') asked[2 * match + 1] = 1;
  });
  return asked;
}

export function isSelf(team: number): boolean {
  return team % 2 === 0;
}

/** Whether the team won; null without a known winner. */
export function hasWon({ selfWon }: CountedTeams, team: number): boolean | null {
  const won = selfWon[team >> 1] ?? null;
  return won === null ? null : (won === 1) === isSelf(team);
}

/** Which teams' drafts were observed, as flags by team: some unit has its place in them. */
export function draftedTeams({ weeks, units }: CountedTeams): Uint8Array {
  const drafted = new Uint8Array(weeks.length * 2);
  for (const { team: teams, rosterIndex } of units) {
    teams.forEach((team, unit) => {
      if (team !== null && rosterIndex[unit] !== null) drafted[team] = 1;
    });
  }
  return drafted;
}

/** The templates that each team fielded, by team. */
export function lineups(driver: SqliteDriver): number[][] {
  return untilChanged(driver, 'lineups', () => {
    const { weeks, units } = countedTeams(driver);
    const lineup: number[][] = Array.from({ length: weeks.length * 2 }, () => []);
    for (const block of units) {
      block.team.forEach((team, unit) => {
        const templateId = block.templateId[unit]!;
        if (team !== null && templateId !== null && block.fielded[unit] === 1) lineup[team]!.push(templateId);
      });
    }
    return lineup;
  });
}

/** How many rosters of the sides asked for a number of matches has. */
export function rosters(matches: number, side: SideFilter): number {
  return side === 'both' ? 2 * matches : matches;
}
