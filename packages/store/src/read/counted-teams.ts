// What both teams of every match that the statistics count drafted and fielded: one pass over the units for all questions.
import type { SideFilter, UnitStatsRow } from '../../types.ts';
import type { SqliteDriver } from '../driver.ts';
import { readBlocks } from './columns.ts';
import { type CountedMatches, countedMatches } from './counted-matches.ts';
import { addName } from './known-names.ts';
import { untilChanged } from './unchanged.ts';
import { countResult, NO_RESULTS } from './win-records.ts';

/** A unit of a team, where only some are of interest. */
export interface TeamUnit {
  team: number;
  templateId: number;
  name: string | null;
}

export interface CountedTeams extends CountedMatches {
  /** By team. A team without a stored player has undefined. */
  firstPicks: (0 | 1 | null | undefined)[];
  preBans: (number | null | undefined)[];
  /** Whether the team's draft was observed: some unit has its place in it. */
  drafted: Uint8Array;
  /** The templates that the team fielded. */
  lineups: number[][];
  bannedInDraft: TeamUnit[];
  openers: TeamUnit[];
  /** How each unit was used, by week and then by side. Averages are sums still. */
  usage: Map<string | null, [self: UnitUsage, opponent: UnitUsage]>;
  /** What the stored matches call each template, counted or not. */
  names: Map<number, string>;
}

export type UnitUsage = Map<number, UnitStatsRow>;

export interface TeamFilter {
  side: SideFilter;
  weekOf: string | null;
}

/** A team's number, over a side of a match joined to `counted`. */
export const TEAM_SQL = "iif(side = 'Ateam', ateam, bteam)";

export function countedTeams(driver: SqliteDriver): CountedTeams {
  return untilChanged(driver, 'teams', () => {
    const matches = countedMatches(driver);
    const count = 2 * matches.ids.length;
    const teams: CountedTeams = {
      ...matches,
      firstPicks: Array(count).fill(undefined),
      preBans: Array(count).fill(undefined),
      drafted: new Uint8Array(count),
      lineups: Array.from({ length: count }, () => []),
      bannedInDraft: [],
      openers: [],
      usage: new Map(),
      names: new Map(),
    };
    readPlayers(driver, teams);
    readUnits(driver, teams);
    return teams;
  });
}

function readPlayers(driver: SqliteDriver, { firstPicks, preBans }: CountedTeams): void {
  const blocks = readBlocks<{ team: number | null; firstPick: 0 | 1 | null; preBan: number | null }>(
    driver,
    { team: TEAM_SQL, firstPick: 'first_pick', preBan: 'pre_ban_template_id' },
    'match_players',
    'JOIN counted USING (match_id)',
  );
  for (const players of blocks) {
    players.team.forEach((team, player) => {
      if (team === null) return;
      firstPicks[team] = players.firstPick[player]!;
      preBans[team] = players.preBan[player]!;
    });
  }
}

function readUnits(driver: SqliteDriver, teams: CountedTeams): void {
  const usage = teams.weeks.map((week) => teams.usage.getOrInsertComputed(week, () => [new Map(), new Map()]));
  const blocks = readBlocks<{
    draft: number | null;
    templateId: number | null;
    name: string | null;
    rosterIndex: number | null;
  }>(
    driver,
    {
      draft: `4 * ${TEAM_SQL} + 2 * fielded + banned_in_draft`,
      templateId: 'template_id',
      name: 'name',
      rosterIndex: 'roster_index',
    },
    'match_units',
    'JOIN counted USING (match_id)',
  );
  for (const units of blocks) {
    for (let unit = 0; unit < units.draft.length; unit++) {
      const draft = units.draft[unit]!;
      const templateId = units.templateId[unit]!;
      const name = units.name[unit]!;
      const rosterIndex = units.rosterIndex[unit]!;
      if (templateId !== null) addName(teams.names, templateId, name);
      if (draft === null) continue;
      const team = draft >> 2;
      if (rosterIndex !== null) teams.drafted[team] = 1;
      if (templateId === null) continue;
      const row = usage[team >> 1]![team % 2]!.getOrInsertComputed(templateId, unusedUnit);
      if (name !== row.name && name !== null && (row.name === null || name > row.name)) row.name = name;
      if (draft & 2) {
        teams.lineups[team]!.push(templateId);
        row.fielded++;
        countResult(row, hasWon(teams, team));
      }
      if (draft & 1) {
        teams.bannedInDraft.push({ team, templateId, name });
        row.bannedInDraft++;
      }
      if (rosterIndex === null) continue;
      row.drafted++;
      row.avgPick! += rosterIndex + 1;
      if (rosterIndex > 0) continue;
      row.openedWith++;
      teams.openers.push({ team, templateId, name });
    }
  }
}

export function unusedUnit(templateId: number): UnitStatsRow {
  return {
    templateId,
    name: null,
    fielded: 0,
    drafted: 0,
    openedWith: 0,
    avgPick: 0,
    bannedInDraft: 0,
    preBanned: 0,
    ...NO_RESULTS,
  };
}

/** The teams that a question is about, as a list of flags by team. */
export function teamsAskedFor({ weeks }: CountedMatches, { side, weekOf }: TeamFilter): Uint8Array {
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
export function hasWon({ selfWon }: CountedMatches, team: number): boolean | null {
  const won = selfWon[team >> 1] ?? null;
  return won === null ? null : (won === 1) === isSelf(team);
}

/** How many rosters of the sides asked for a number of matches has. */
export function rosters(matches: number, side: SideFilter): number {
  return side === 'both' ? 2 * matches : matches;
}
