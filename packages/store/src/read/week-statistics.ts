// Sums up the counted matches of one week for all statistics.
import type { FirstPickRow } from '../../types.ts';
import type { SqliteDriver } from '../driver.ts';
import { addedUp, addName, addNumbers, type Named } from './add-up.ts';
import { type FightTallies, type FightUnitOf, joinTallies, tallyFights } from './fight-tallies.ts';
import { countStandings, noStandings, QUALIFYING_SQL, type Standing } from './qualifying-matches.ts';

export interface WeekSums {
  /** How many matches have each standing. */
  standings: Record<Standing, number>;
  /** The units of matches that do not count. Only their names are used. */
  otherUnits: ReadonlyMap<number, Named>;
  self: SideSums;
  opponent: SideSums;
  preBans: BanSums;
  draftBans: BanSums;
  firstPicks: ReadonlyMap<FirstPickRow['firstPick'], Results>;
  /**
   * The units that opponents picked as the very first of a draft, and the collecting player's results in these matches.
   */
  openers: ReadonlyMap<number, Results & Named>;
  fights: FightCounts;
}

/** What all teams of one side did: the collecting player's, or the opponents'. */
export interface SideSums {
  units: ReadonlyMap<number, UnitUse>;
  /** The key is the template ids of a team's four units in ascending order, joined by commas. */
  compositions: ReadonlyMap<string, Results>;
  draftObserved: number;
  preBanObserved: number;
  fights: FightTallies;
}

interface Results {
  matches: number;
  wins: number;
  losses: number;
}

interface UnitUse extends Named {
  fielded: number;
  /** How many teams had the unit. Fewer than `fielded` when a team had the unit twice. */
  teams: number;
  wins: number;
  losses: number;
  drafted: number;
  openedWith: number;
  /** The unit's places in all drafts, added up. The first place is 1. */
  picks: number;
  bannedInDraft: number;
  preBanned: number;
}

export interface BanSums {
  /** Matches in which the bans of both sides are known. */
  complete: number;
  /** How often each unit was banned, by who chose the ban. */
  units: ReadonlyMap<number, Record<'self' | 'opponent', number>>;
}

/** How many fights have been read, and how the opening speed roll went. Only summarised fights have an opening. */
export interface FightCounts {
  withFight: number;
  pending: number;
  noFight: number;
  withOpening: number;
  turnOneSelf: number;
  expectedTurnOneSelf: number;
  flippedFor: number;
  flippedAgainst: number;
}

export function sumUpWeek(driver: SqliteDriver, weekOf: string | null): WeekSums {
  const matches = readMatches(driver, weekOf);
  const fights = tallyFights(readFights(driver, matches));
  return {
    standings: countStandings(driver, { weekOf }),
    otherUnits: readOtherUnits(driver, weekOf),
    self: { ...sumUpTeams(matches.map((match) => match.self)), fights: fights.self },
    opponent: { ...sumUpTeams(matches.map((match) => match.opponent)), fights: fights.opponent },
    preBans: sumUpPreBans(matches),
    draftBans: sumUpDraftBans(matches),
    ...sumUpFirstPicks(matches),
    fights: countFights(driver, weekOf),
  };
}

/** Adds up the sums of several weeks, which must come with the oldest first. */
export function joinSums(weeks: readonly WeekSums[]): WeekSums {
  const standings = weeks.map((week) => week.standings);
  const fights = weeks.map((week) => week.fights);
  return {
    standings: total(noStandings(), standings),
    otherUnits: addedUp(weeks.map((week) => week.otherUnits)),
    self: joinSides(weeks.map((week) => week.self)),
    opponent: joinSides(weeks.map((week) => week.opponent)),
    preBans: joinBans(weeks.map((week) => week.preBans)),
    draftBans: joinBans(weeks.map((week) => week.draftBans)),
    firstPicks: addedUp(weeks.map((week) => week.firstPicks)),
    openers: addedUp(weeks.map((week) => week.openers)),
    fights: total(noFights(), fights),
  };
}

function joinSides(sides: readonly SideSums[]): SideSums {
  return {
    ...total({ draftObserved: 0, preBanObserved: 0 }, sides),
    units: addedUp(sides.map(({ units }) => units)),
    compositions: addedUp(sides.map(({ compositions }) => compositions)),
    fights: joinTallies(sides.map(({ fights }) => fights)),
  };
}

function joinBans(bans: readonly BanSums[]): BanSums {
  return { ...total({ complete: 0 }, bans), units: addedUp(bans.map(({ units }) => units)) };
}

/**
 * Adds up the counts of several records into `sum`, which begins with zeros. Fields that are no numbers are skipped.
 */
function total<Counts extends object>(sum: Counts, all: readonly NoInfer<Counts>[]): Counts {
  for (const counts of all) addNumbers(sum, counts);
  return sum;
}

// ---- The matches. ----

interface Match {
  matchId: string;
  selfIsAteam: 0 | 1;
  self: Team;
  opponent: Team;
}

interface Team {
  /** Null without a known winner. */
  won: boolean | null;
  firstPick: 0 | 1 | null;
  preBan: number | null;
  /**
   * False when the player's row is missing, as in a damaged database. The team's draft then does not count as observed.
   */
  hasPlayer: boolean;
  units: Unit[];
}

interface Unit extends Named {
  templateId: number | null;
  isFielded: 0 | 1;
  isBanned: 0 | 1;
  /** The unit's place in its side's draft, from 0; null when it was not seen there. */
  pick: number | null;
}

function readMatches(driver: SqliteDriver, weekOf: string | null): Match[] {
  const matches = driver
    .lists<[matchId: string, selfIsAteam: 0 | 1, selfWon: 0 | 1 | null]>(
      `SELECT CAST(match_id AS TEXT), self_team = 'Ateam', winner_team = self_team FROM matches
       WHERE week_of IS ? AND ${QUALIFYING_SQL} ORDER BY match_id`,
      weekOf,
    )
    .map(([matchId, selfIsAteam, selfWon]): Match => {
      const team = (won: 0 | 1): Team => ({
        won: selfWon === null ? null : selfWon === won,
        firstPick: null,
        preBan: null,
        hasPlayer: false,
        units: [],
      });
      return { matchId, selfIsAteam, self: team(1), opponent: team(0) };
    });
  fillInPlayers(driver, matches);
  fillInUnits(driver, matches);
  return matches;
}

function fillInPlayers(driver: SqliteDriver, matches: readonly Match[]): void {
  const players = driver.lists<
    [place: number, isAteam: 0 | 1, firstPick: 0 | 1 | null, preBan: number | null]
  >(
    `SELECT key, side = 'Ateam', first_pick, pre_ban_template_id
     FROM json_each(?) CROSS JOIN match_players ON match_id = value`,
    idsOf(matches),
  );
  for (const [place, isAteam, firstPick, preBan] of players) {
    const match = matches[place]!;
    const team = match[sideOf(match, isAteam)];
    team.firstPick = firstPick;
    team.preBan = preBan;
    team.hasPlayer = true;
  }
}

function fillInUnits(driver: SqliteDriver, matches: readonly Match[]): void {
  const units = driver.lists<
    [
      place: number,
      isAteam: 0 | 1,
      templateId: number | null,
      name: string | null,
      isFielded: 0 | 1,
      isBanned: 0 | 1,
      pick: number | null,
    ]
  >(
    `SELECT key, side = 'Ateam', template_id, name, fielded, banned_in_draft, roster_index
     FROM json_each(?) CROSS JOIN match_units ON match_id = value`,
    idsOf(matches),
  );
  for (const [place, isAteam, templateId, name, isFielded, isBanned, pick] of units) {
    const match = matches[place]!;
    match[sideOf(match, isAteam)].units.push({ templateId, name, isFielded, isBanned, pick });
  }
}

/** The match ids as JSON for `json_each`. Its `key` is then the index of a match in `matches`. */
function idsOf(matches: readonly Match[]): string {
  return `[${matches.map(({ matchId }) => matchId).join()}]`;
}

function sideOf({ selfIsAteam }: Match, isAteam: 0 | 1): 'self' | 'opponent' {
  return isAteam === selfIsAteam ? 'self' : 'opponent';
}

function readOtherUnits(driver: SqliteDriver, weekOf: string | null): Map<number, Named> {
  const rows = driver
    .prepare<Named & { templateId: number }>(
      `SELECT template_id AS templateId, max(name) AS name
       FROM matches CROSS JOIN match_units USING (match_id)
       WHERE week_of IS ? AND ${QUALIFYING_SQL} IS NOT TRUE AND template_id IS NOT NULL
       GROUP BY template_id`,
    )
    .all(weekOf);
  return new Map(rows.map(({ templateId, name }) => [templateId, { name }]));
}

// ---- Teams. ----

const TEAM_SIZE = 4;

function sumUpTeams(teams: readonly Team[]): Omit<SideSums, 'fights'> {
  const units = new Map<number, UnitUse>();
  const compositions = new Map<string, Results>();
  const useOf = (templateId: number) => units.getOrInsertComputed(templateId, unused);
  for (const team of teams) {
    const fielded: number[] = [];
    for (const { templateId, name, isFielded, isBanned, pick } of team.units) {
      if (templateId === null) continue;
      const use = useOf(templateId);
      addName(use, name);
      if (isFielded === 1) {
        if (!fielded.includes(templateId)) use.teams++;
        fielded.push(templateId);
        use.fielded++;
        countResult(use, team.won);
      }
      use.bannedInDraft += isBanned;
      if (pick === null) continue;
      use.drafted++;
      use.picks += pick + 1;
      if (pick === 0) use.openedWith++;
    }
    if (team.preBan !== null) useOf(team.preBan).preBanned++;
    if (fielded.length !== TEAM_SIZE) continue;
    const composition = fielded.sort((a, b) => a - b).join();
    countMatch(compositions.getOrInsertComputed(composition, noResults), team.won);
  }
  return {
    units,
    compositions,
    draftObserved: teams.filter(isDraftObserved).length,
    preBanObserved: teams.filter(({ preBan }) => preBan !== null).length,
  };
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
    preBanned: 0,
  };
}

function isDraftObserved({ hasPlayer, units }: Team): boolean {
  return hasPlayer && units.some(({ pick }) => pick !== null);
}

// ---- Bans. ----

function sumUpPreBans(matches: readonly Match[]): BanSums {
  const units: BanTable = new Map();
  let complete = 0;
  for (const { self, opponent } of matches) {
    if (self.preBan === null || opponent.preBan === null) continue;
    complete++;
    countBan(units, self.preBan, 'self');
    countBan(units, opponent.preBan, 'opponent');
  }
  return { complete, units };
}

function sumUpDraftBans(matches: readonly Match[]): BanSums {
  const units: BanTable = new Map();
  let complete = 0;
  for (const { self, opponent } of matches) {
    if (!isDraftObserved(self) || !isDraftObserved(opponent)) continue;
    complete++;
    // A unit in one side's draft is banned by the other side.
    for (const templateId of draftBansOf(self)) countBan(units, templateId, 'opponent');
    for (const templateId of draftBansOf(opponent)) countBan(units, templateId, 'self');
  }
  return { complete, units };
}

function draftBansOf({ units }: Team): number[] {
  const banned = units.filter(({ isBanned }) => isBanned === 1);
  return banned.map(({ templateId }) => templateId).filter((templateId) => templateId !== null);
}

type BanTable = Map<number, Record<'self' | 'opponent', number>>;

function countBan(units: BanTable, templateId: number, by: 'self' | 'opponent'): void {
  units.getOrInsertComputed(templateId, () => ({ self: 0, opponent: 0 }))[by]++;
}

// ---- The first pick. ----

function sumUpFirstPicks(matches: readonly Match[]): Pick<WeekSums, 'firstPicks' | 'openers'> {
  const firstPicks = new Map<FirstPickRow['firstPick'], Results>();
  const openers = new Map<number, Results & Named>();
  for (const { self, opponent } of matches) {
    const { firstPick } = self;
    const picker = firstPick === null ? 'unknown' : firstPick === 1 ? 'self' : 'opponent';
    countMatch(firstPicks.getOrInsertComputed(picker, noResults), self.won);
    if (firstPick !== 0) continue;
    const opener = opponent.units.find(({ templateId, pick }) => templateId !== null && pick === 0);
    if (!opener) continue;
    const row = openers.getOrInsertComputed(opener.templateId!, () => ({ name: null, ...noResults() }));
    addName(row, opener.name);
    countMatch(row, self.won);
  }
  return { firstPicks, openers };
}

function noResults(): Results {
  return { matches: 0, wins: 0, losses: 0 };
}

function countMatch(results: Results, won: boolean | null): void {
  results.matches++;
  countResult(results, won);
}

function countResult(results: Pick<Results, 'wins' | 'losses'>, won: boolean | null): void {
  if (won === true) results.wins++;
  if (won === false) results.losses++;
}

// ---- Fights. ----

function readFights(driver: SqliteDriver, matches: readonly Match[]): FightUnitOf[] {
  const units = driver.lists<
    [
      place: number,
      isAteam: 0 | 1,
      battleUnitId: number,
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
      biggest: number | null,
      biggestTarget: number,
      biggestSkill: number | null,
    ]
  >(
    `SELECT key, side = 'Ateam', battle_unit_id, template_id, damage, effective, taken, healing_given,
            unknown_heals_given, turns, kills, falls, hits, crits, biggest_hit, biggest_target, biggest_skill_id
     FROM json_each(?) CROSS JOIN match_fight_units ON match_id = value`,
    idsOf(matches),
  );
  return units.map(([place, isAteam, battleUnitId, templateId, damage, effective, taken, ...others]) => {
    const [healingGiven, unknownHealsGiven, turns, kills, falls, hits, crits, biggest, target, skill] =
      others;
    const match = matches[place]!;
    return {
      who: sideOf(match, isAteam),
      matchId: match.matchId,
      battleUnitId,
      templateId,
      damage,
      effective,
      taken,
      healingGiven,
      unknownHealsGiven,
      turns,
      kills,
      falls,
      hits,
      crits,
      biggestHit: biggest === null ? null : { damage: biggest, targetUnitId: target, skillId: skill },
    };
  });
}

function countFights(driver: SqliteDriver, weekOf: string | null): FightCounts {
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
       FROM matches LEFT JOIN match_fight_state USING (match_id) WHERE week_of IS ? AND ${QUALIFYING_SQL}`,
    )
    .get(weekOf)!;
}

function noFights(): FightCounts {
  return {
    withFight: 0,
    pending: 0,
    noFight: 0,
    withOpening: 0,
    turnOneSelf: 0,
    expectedTurnOneSelf: 0,
    flippedFor: 0,
    flippedAgainst: 0,
  };
}
