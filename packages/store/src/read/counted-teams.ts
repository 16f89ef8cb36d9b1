// What the teams of the counted matches drafted and fielded: one pass over the units, for all questions.
import type { SideFilter } from '../../types.ts';
import type { SqliteDriver } from '../driver.ts';
import { readBlocks } from './columns.ts';
import { type CountedMatches, countedMatches, TEAM_SQL } from './counted-matches.ts';
import { addName } from './known-names.ts';
import { untilChanged } from './unchanged.ts';
import { countResult } from './win-records.ts';

/** How the teams of one side used a unit. */
export interface UnitUse {
  name: string | null;
  fielded: number;
  /** Fewer than `fielded` when a team had the unit twice. */
  teams: number;
  wins: number;
  losses: number;
  drafted: number;
  openedWith: number;
  /** The sum of its places in the drafts, from 1. */
  picks: number;
  bannedInDraft: number;
}

/** By template. */
export type UnitUses = Map<number, UnitUse>;

/** Units in the order in which they were fielded. Teams that line up alike share one record. */
export interface Lineup {
  templateIds: readonly number[];
  /** Whether the last unit is there for the second time. */
  repeats: boolean;
  /** The lineups that have one more unit, by that unit. */
  longer: Map<number, Lineup>;
}

export interface CountedTeams extends CountedMatches {
  /** What the stored matches call each template, whether they count or not. */
  names: Map<number, string>;
  uses: Map<string | null, [self: UnitUses, opponent: UnitUses]>;
  /** By team; undefined without a stored player. */
  firstPicks: (0 | 1 | null | undefined)[];
  preBans: (number | null | undefined)[];
  /** By team: 1 when its draft was observed, which gives some unit its place in it. */
  drafted: Uint8Array;
  /** By team. */
  lineups: Lineup[];
  /** The units that were banned in the drafts. */
  bans: { team: number; templateId: number }[];
  /** By match: the unit with which the opponent opened the draft. */
  openers: ({ templateId: number; name: string | null } | undefined)[];
}

export function countedTeams(driver: SqliteDriver): CountedTeams {
  return untilChanged(driver, 'teams', () => {
    const matches = countedMatches(driver);
    const count = 2 * matches.weeks.length;
    const teams: CountedTeams = {
      ...matches,
      names: new Map(),
      uses: new Map(),
      firstPicks: Array(count).fill(undefined),
      preBans: Array(count).fill(undefined),
      drafted: new Uint8Array(count),
      lineups: Array(count).fill({ templateIds: [], repeats: false, longer: new Map() }),
      bans: [],
      openers: Array(matches.weeks.length).fill(undefined),
    };
    readPlayers(driver, teams);
    readUnits(driver, teams);
    for (const uses of [...teams.uses.values()].flat()) {
      for (const [templateId, { name }] of uses) addName(teams.names, templateId, name);
    }
    return teams;
  });
}

function readPlayers(driver: SqliteDriver, { firstPicks, preBans }: CountedTeams): void {
  const blocks = readBlocks<{ team: number | null; firstPick: 0 | 1 | null; preBan: number | null }>(
    driver,
    'match_players',
    { team: TEAM_SQL, firstPick: 'first_pick', preBan: 'pre_ban_template_id' },
  );
  for (const players of blocks) {
    players.team.forEach((team, player) => {
      if (team === null) return;
      firstPicks[team] = players.firstPick[player]!;
      preBans[team] = players.preBan[player]!;
    });
  }
}

interface DraftedUnit {
  /** The team's number, then a bit for a unit that was fielded and one for a unit that was banned. */
  role: number | null;
  templateId: number | null;
  name: string | null;
  /** Its place in the draft, from 0. */
  place: number | null;
}

function readUnits(driver: SqliteDriver, teams: CountedTeams): void {
  const uses = teams.weeks.map((week) => teams.uses.getOrInsertComputed(week, () => [new Map(), new Map()]));
  const blocks = readBlocks<DraftedUnit>(driver, 'match_units', {
    role: `4 * ${TEAM_SQL} + 2 * fielded + banned_in_draft`,
    templateId: 'template_id',
    name: 'name',
    place: 'roster_index',
  });
  // Most units follow one of the same team.
  let last = -1;
  let teamUses: UnitUses = new Map();
  let won: boolean | null = null;
  for (const units of blocks) {
    for (let unit = 0; unit < units.role.length; unit++) {
      const templateId = units.templateId[unit]!;
      const name = units.name[unit]!;
      const place = units.place[unit]!;
      const role = units.role[unit]!;
      if (role === null) {
        if (templateId !== null) addName(teams.names, templateId, name);
        continue;
      }
      const team = role >> 2;
      if (team !== last) {
        last = team;
        teamUses = uses[team >> 1]![team % 2]!;
        won = hasWon(teams, team);
      }
      if (place !== null) teams.drafted[team] = 1;
      if (templateId === null) continue;

      const use = teamUses.getOrInsertComputed(templateId, unused);
      if (name !== use.name && name !== null && (use.name === null || name > use.name)) use.name = name;
      if (role & 2) {
        const before = teams.lineups[team]!;
        const lineup = before.longer.get(templateId) ?? withUnit(before, templateId);
        teams.lineups[team] = lineup;
        if (!lineup.repeats) use.teams++;
        use.fielded++;
        countResult(use, won);
      }
      if (role & 1) {
        use.bannedInDraft++;
        teams.bans.push({ team, templateId });
      }
      if (place === null) continue;
      use.drafted++;
      use.picks += place + 1;
      if (place > 0) continue;
      use.openedWith++;
      if (!isSelf(team)) teams.openers[team >> 1] ??= { templateId, name };
    }
  }
}

function withUnit({ templateIds, longer }: Lineup, templateId: number): Lineup {
  const lineup = {
    templateIds: [...templateIds, templateId],
    repeats: templateIds.includes(templateId),
    longer: new Map(),
  };
  longer.set(templateId, lineup);
  return lineup;
}

function unused(): UnitUse {
  return {
    name: null,
    fielded: 0,
    teams: 0,
    wins: 0,
    losses: 0,
    drafted: 0,
    openedWith: 0,
    picks: 0,
    bannedInDraft: 0,
  };
}

/** The teams that a question is about, as a list of flags by team. */
export function teamsAskedFor(
  { weeks }: CountedMatches,
  { side, weekOf }: { side: SideFilter; weekOf: string | null },
): Uint8Array {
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
