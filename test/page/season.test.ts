// A season in the store: whatever the store answers and the page shows, plain SQL in the sqlite3 shell finds the same.
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createCatalog } from '@orvane/catalog';
import type { StatsReport } from '@orvane/shared';
import { equipSetContext, foldLocalBuilds, keptBuilds } from '@orvane/stats';
import { Store } from '@orvane/store';
import type { MatchSummary, SideFilter } from '@orvane/store/types';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { BuildReports } from '../../src/main/answers/builds.ts';
import { createCatalogView, emptyCatalogView } from '../../src/main/catalog/catalog-view.ts';
import { rankedFiguresOf } from '../../src/main/catalog/ranked-figures.ts';
import type { CatalogView } from '../../src/main/catalog/view-types.ts';
import { loadProtocol } from '../../src/main/pipeline/protocol.ts';
import { buildStatsReport } from '../../src/main/reports/statistics.ts';
import { storeSeason } from '../../tools/bench/season-history.ts';
import type { OpenedPage } from '../../tools/page/opened-page.ts';
import { sampleAnswers } from '../../tools/page/sample-answers.ts';
import { needs } from '../this-computer.ts';
import { openPage, withBrowser } from './browser.ts';

/** SQL for the matches at these places in the order of their start. */
const at = (...places: number[]) =>
  `match_id IN (SELECT match_id FROM by_start WHERE place IN (${places.join(', ')}))`;

/** Matches that do not count, each for a reason of its own, and gaps in some that do. */
const MISHAPS = `
  CREATE TEMP TABLE by_start AS
    SELECT row_number() OVER (ORDER BY started_at) AS place, match_id FROM matches;
  UPDATE matches SET conflict = 1 WHERE ${at(1, 2)};
  UPDATE matches SET status = 'held', holds = '["shape-gate: x"]' WHERE ${at(3)};
  UPDATE matches SET holds = '["shape-gate: x"]' WHERE ${at(4)};
  UPDATE matches SET issues = '[ ]' WHERE ${at(5)};
  UPDATE matches SET mode = NULL WHERE ${at(6)};
  UPDATE matches SET mode = 'NBT_RAID' WHERE ${at(7)};
  UPDATE matches SET self_team = NULL, self_attribution = NULL WHERE ${at(8)};
  UPDATE matches SET winner_team = NULL, self_won = NULL WHERE ${at(9, 10)};
  UPDATE matches SET started_at = NULL, week_of = NULL WHERE ${at(11, 12, 13)};
  UPDATE match_players SET pre_ban_template_id = NULL, rating_candidate = NULL
    WHERE side = 'Ateam' AND ${at(14, 15, 16, 17)};
  UPDATE match_players SET first_pick = NULL WHERE ${at(18, 19)};
  DELETE FROM match_players WHERE ${at(20)};
  DELETE FROM match_players WHERE side = 'Bteam' AND ${at(21)};
  UPDATE match_units SET roster_index = NULL WHERE ${at(22, 23)};
  UPDATE match_units SET template_id = NULL WHERE slot = 1 AND ${at(24, 25)};
  UPDATE match_units SET name = 'A former name' WHERE ${at(26, 27)};
  UPDATE match_units SET name = 'Zz, a later name' WHERE template_id = 1021 AND ${at(1)};
  UPDATE match_fight_units SET falls = NULL, unknown_heals_given = NULL WHERE ${at(28, 29)};
  UPDATE match_fight_units SET unknown_heals_given = 2 WHERE ${at(30, 31)};
  DELETE FROM match_fight_units WHERE ${at(32, 33)};
  DELETE FROM match_fight_state WHERE ${at(32)};
  UPDATE match_fight_state SET state = 'no-fight', opening_turn_one_team = NULL, opening_ateam_chance = NULL,
    opening_flipped = NULL WHERE ${at(33)};
`;

/** The matches that count, as anyone would write them down, and what their sides are to the player. */
const VIEWS = `
  CREATE TEMP VIEW counted AS SELECT * FROM matches
    WHERE status = 'complete' AND NOT conflict AND mode IN ('NBT_PVP_RANK_SINGLE', 'NBT_PVP_RANK_DUAL')
      AND issues || holds = '[][]' AND self_team NOT NULL;
  CREATE TEMP VIEW sides AS
    SELECT match_id, 'self' AS who, self_team AS side, winner_team = self_team AS won, week_of FROM counted
    UNION ALL
    SELECT match_id, 'opponent', iif(self_team = 'Ateam', 'Bteam', 'Ateam'), winner_team <> self_team, week_of
    FROM counted;
  CREATE TEMP VIEW drafts AS
    SELECT DISTINCT match_id, who, side FROM sides JOIN match_players USING (match_id, side)
    JOIN match_units USING (match_id, side) WHERE roster_index NOT NULL;
  CREATE TEMP VIEW names AS SELECT template_id, max(name) AS name FROM match_units GROUP BY template_id;
`;

/**
 * Holds the database file, which the store keeps open while the sqlite3 shell reads it from a
 * process of its own.
 */
let folder: string;
let store: Store;

// Builds the season once for all tests in this file, which takes long enough to need a limit of
// four minutes. Season and mishaps go into one transaction, so the shell can see either both or
// nothing.
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvane-season-'));
  const protocol = loadProtocol();
  store = Store.open({ dataDir: folder, unitName: protocol.unitName });
  store.driver.transaction(() => {
    storeSeason(store, protocol, { matches: 200 });
    // Comes after the season, since it changes stored rows. It numbers the matches by start before
    // it erases any start, so place 14 still means the fourteenth match after places 11 to 13 have
    // lost their times.
    store.driver.exec(MISHAPS);
  });
}, 240_000);

// The store lets go of its file before the folder is deleted.
afterAll(() => {
  store.close();
  rmSync(folder, { recursive: true });
});

/**
 * Runs the SQL in a new sqlite3 process. The views are temporary and end with that process, so
 * they are created again before each query. Only one statement in the SQL may return rows, because
 * the output is parsed as a single JSON list. For no rows the shell prints nothing at all, which
 * becomes an empty list.
 */
function shell(sql: string): Record<string, unknown>[] {
  needs('sqlite3');
  const file = join(folder, 'orvane.sqlite');
  const output = execFileSync('sqlite3', ['-json', '-readonly', file, VIEWS + sql], { encoding: 'utf8' });
  return output === '' ? [] : JSON.parse(output);
}

/** Makes rows comparable: the shell prints only 15 digits, and writes lists and records inside a row as text. */
function plain(rows: unknown): unknown {
  // Goes through the rows as JSON, which visits inner values before outer ones. A text that begins
  // like a list or a record is parsed and made plain in turn, so '[3,5]' equals the list of 3 and
  // 5. Any other text that begins with such a bracket would make the parsing throw.
  return JSON.parse(JSON.stringify(rows), (_, value) => {
    // Ten digits hide the difference in printing: two thirds is 0.6666666667 from either source.
    if (typeof value === 'number') return Number(value.toPrecision(10));
    return typeof value === 'string' && /^[[{]/.test(value) ? plain(JSON.parse(value)) : value;
  });
}

/** Expects the same rows in the same order from the store and from the shell. */
function expectRows(answer: readonly object[], sql: string): void {
  const expected = plain(shell(sql)) as object[];
  // A query that finds nothing would agree with an empty answer and prove nothing, so at least one
  // row is required.
  expect(expected.length).toBeGreaterThan(0);
  expect(plain(answer)).toEqual(expected);
}

/**
 * A condition for a WHERE clause over the view sides, which has one row for the player and one for
 * the opponent of each counted match. For both, it lets every row through, so a match then counts
 * twice, once for each side.
 */
const among = (side: SideFilter) => (side === 'both' ? 'true' : `who = '${side}'`);

// What the statistics count, as anyone would write it down.

const unitsOf = (
  side: SideFilter,
) => `CREATE TEMP VIEW seen AS SELECT * FROM sides JOIN match_units USING (match_id, side)
    WHERE template_id NOT NULL AND ${among(side)};
  SELECT templateId,
    coalesce(max(stored), (SELECT name FROM names WHERE template_id = templateId)) AS name,
    total(fielded) AS fielded, count(place) AS drafted, total(place = 0) AS openedWith, avg(place + 1) AS avgPick,
    total(banned) AS bannedInDraft, total(preBan) AS preBanned,
    total(fielded AND won) AS wins, total(fielded AND NOT won) AS losses,
    total(fielded AND won) / nullif(sum(fielded AND won NOT NULL), 0) AS winRate
  FROM (
    SELECT template_id AS templateId, name AS stored, fielded, roster_index AS place,
      banned_in_draft AS banned, 0 AS preBan, won FROM seen
    UNION ALL
    SELECT pre_ban_template_id, NULL, 0, NULL, 0, 1, NULL FROM sides JOIN match_players USING (match_id, side)
    WHERE pre_ban_template_id NOT NULL AND ${among(side)}
  ) GROUP BY templateId ORDER BY 3 DESC, templateId`;

/**
 * Counts sides by the four units they fielded. The innermost query sorts by template id, so the
 * units 7, 3, 9 and 5 become '[3,5,7,9]' whatever their slots were. A side with a unit of unknown
 * id has fewer than four rows and drops out. Undecided matches count in count but not in the win
 * rate: one won, one lost and one undecided give a count of 3 and a rate of 0.5.
 */
const compositionsOf = (
  side: SideFilter,
) => `SELECT templateIds, count(*) AS count, total(won) AS wins, total(NOT won) AS losses,
    total(won) / nullif(count(won), 0) AS winRate
  FROM (
    SELECT won, json_group_array(template_id) AS templateIds FROM (
      SELECT * FROM sides JOIN match_units USING (match_id, side)
      WHERE fielded AND template_id NOT NULL AND ${among(side)} ORDER BY match_id, side, template_id
    ) GROUP BY match_id, side HAVING count(*) = 4
  ) GROUP BY templateIds ORDER BY count(*) DESC, templateIds`;

/**
 * Both phases count only matches in which both sides are known, hence the two HAVING clauses. A
 * pre-ban belongs to the side whose row holds it. A draft ban is marked on the unit that was taken
 * away, in the roster of the side that lost it, so iif credits it to the other side. Names come
 * from all stored matches, and the outer join keeps a banned unit that has none.
 */
const BANS = `CREATE TEMP VIEW pre AS SELECT match_id, who, pre_ban_template_id AS id FROM sides
    JOIN match_players USING (match_id, side) WHERE pre_ban_template_id NOT NULL;
  CREATE TEMP VIEW removed AS SELECT match_id, iif(who = 'self', 'opponent', 'self') AS who, template_id AS id
    FROM drafts JOIN match_units USING (match_id, side) WHERE banned_in_draft AND template_id NOT NULL;
  SELECT phase, id AS templateId, name, total(who = 'self') AS self, total(who = 'opponent') AS opponent,
    count(*) AS total
  FROM (
    SELECT 'preBan' AS phase, * FROM pre
    WHERE match_id IN (SELECT match_id FROM pre GROUP BY match_id HAVING count(*) = 2)
    UNION ALL
    SELECT 'draftBan', * FROM removed
    WHERE match_id IN (SELECT match_id FROM drafts GROUP BY match_id HAVING count(*) = 2)
  ) LEFT JOIN names ON template_id = id
  GROUP BY phase, id ORDER BY phase DESC, total DESC, id`;

/**
 * One row for each counted match, seen from the player's side. The outer join keeps a match whose
 * player rows are gone; its first_pick is then NULL, as if nobody had observed it.
 */
const PICKS = `CREATE TEMP VIEW picks AS SELECT sides.*, first_pick FROM sides
  LEFT JOIN match_players USING (match_id, side) WHERE who = 'self';`;

/**
 * The order 1, 0, NULL gives the player's first picks, the opponent's, then the unknown ones.
 * Neither avg nor total takes in a NULL, so undecided matches count only as matches.
 */
const FIRST_PICKS = `${PICKS}
  SELECT CASE first_pick WHEN 1 THEN 'self' WHEN 0 THEN 'opponent' ELSE 'unknown' END AS firstPick,
    count(*) AS matches, total(won) AS wins, total(NOT won) AS losses, avg(won) AS winRate
  FROM picks GROUP BY first_pick ORDER BY first_pick DESC NULLS LAST`;

/**
 * What the opponent picked first when the first pick was theirs. The join is by match alone and
 * brings the units of both sides, so the condition on side has to leave out the player's own. Wins
 * and losses remain those of the player, against that opener.
 */
const OPENERS = `${PICKS}
  SELECT template_id AS templateId, max(name) AS name, count(*) AS matches,
    total(won) AS wins, total(NOT won) AS losses, avg(won) AS winRate
  FROM picks JOIN match_units USING (match_id)
  WHERE first_pick = 0 AND roster_index = 0 AND match_units.side <> picks.side AND template_id NOT NULL
  GROUP BY template_id ORDER BY matches DESC, template_id`;

/**
 * json_each unfolds the entries of a week, so a match gives one row for each entry. EXISTS asks
 * only whether a side fielded the unit, so a match adds at most 1 to each sum. Matches without a
 * week find no rotation and are left out.
 */
const ROTATION = `SELECT value ->> 'game_id' AS gameId, value ->> 'level' AS level, count(DISTINCT week_of) AS weeks,
    count(*) AS matches,
    total(EXISTS (SELECT 1 FROM sides JOIN match_units USING (match_id, side) WHERE fielded AND who = 'self'
      AND match_id = m.match_id AND template_id = value ->> 'game_id')) AS fieldedBySelf,
    total(EXISTS (SELECT 1 FROM sides JOIN match_units USING (match_id, side) WHERE fielded AND who = 'opponent'
      AND match_id = m.match_id AND template_id = value ->> 'game_id')) AS fieldedByOpponent
  FROM counted AS m JOIN rotation_weeks USING (week_of), json_each(entries)
  GROUP BY gameId, level ORDER BY matches DESC, gameId, level`;

/**
 * The damage share is worked out within each fight and then averaged: 300 of a team's 1200 gives
 * 0.25, however long the fight was. The critical rate is pooled instead, all crits over all hits.
 * Healing is averaged only over fights where the number of unknown heals is recorded, and is 0 if
 * there is none. The nullif calls turn a division by zero into NULL, which avg passes over.
 */
const fightsOf = (
  side: SideFilter,
) => `SELECT f.template_id AS templateId, name, count(*) AS fights, avg(damage) AS avgDamage,
    avg(effective) AS avgEffective, avg(taken) AS avgTaken,
    coalesce(avg(iif(unknown_heals_given NOT NULL, healing_given, NULL)), 0) AS avgHealingGiven,
    total(unknown_heals_given > 0) AS healingBounded, total(unknown_heals_given IS NULL) AS healingUnknown,
    avg(turns) AS avgTurns,
    avg(1.0 * damage / (SELECT nullif(sum(damage), 0) FROM match_fight_units AS team
      WHERE team.match_id = f.match_id AND team.side = f.side)) AS avgDamageShare,
    total(kills) AS kills, total(falls) AS falls, total(falls IS NULL) AS fallsUnknown,
    total(hits) AS hits, total(crits) AS crits, total(crits) / sum(hits) AS critRate,
    max(biggest_hit) AS biggestHit
  FROM sides JOIN match_fight_units AS f USING (match_id, side) LEFT JOIN names USING (template_id)
  WHERE ${among(side)} GROUP BY f.template_id ORDER BY fights DESC, avgDamage DESC, f.template_id`;

// The history hides nothing: its SQL reads the table matches and not the view counted, so held and
// conflicting matches belong to it as well.
describe('the history', () => {
  test('reaches every match, page by page', () => {
    const listed: MatchSummary[] = [];
    // Each page begins after the last match of the one before, and an empty page ends the list.
    // The matches without a start come last, so the cursor also has to lead from dated matches to
    // undated ones.
    for (let page = store.listMatches({ limit: 7 }); page.length > 0; ) {
      listed.push(...page);
      page = store.listMatches({ limit: 7, beforeId: page.at(-1)!.matchId });
    }
    // The database keeps a result as 1, 0 or NULL, hence the conversion of selfWon. Where the
    // player's side is unknown, the SQL takes Ateam for the player, so both names are still told.
    expectRows(
      listed.map(({ matchId, playedAt, selfWon, self, opponent, opponentRating }) => ({
        matchId,
        playedAt,
        selfWon: selfWon === null ? null : Number(selfWon),
        self: self.displayName,
        opponent: opponent.displayName,
        opponentRating,
      })),
      `SELECT CAST(match_id AS TEXT) AS matchId, started_at AS playedAt, self_won AS selfWon,
         (SELECT display_name FROM players JOIN match_players USING (uid)
          WHERE match_id = m.match_id AND side = coalesce(self_team, 'Ateam')) AS self,
         (SELECT display_name FROM players JOIN match_players USING (uid)
          WHERE match_id = m.match_id AND side <> coalesce(self_team, 'Ateam')) AS opponent,
         coalesce((SELECT rating_candidate FROM match_players
                   WHERE match_id = m.match_id AND side <> coalesce(self_team, 'Ateam')),
                  opponent_rating_candidate) AS opponentRating
       FROM matches AS m ORDER BY started_at DESC NULLS LAST, m.match_id DESC`,
    );
    expect(store.matchCount()).toBe(listed.length);
  });

  test('tells how each opponent fared', () => {
    const records = store.opponentRecords();
    // A match counts here only if the player's side is known, since the opponent is whoever stands
    // on the other one. The newest figures come from the latest start, and from the higher match
    // id where starts are equal. Fielded units without a template id are gathered under 0.
    expectRows(
      records,
      `CREATE TEMP VIEW faced AS
         SELECT m.*, uid, side, star_link_level, coalesce(rating_candidate, opponent_rating_candidate) AS rating
         FROM matches AS m JOIN match_players USING (match_id) WHERE uid NOT NULL AND side <> self_team;
       SELECT pseudonym, display_name AS displayName, guild, region, level,
         coalesce(min(started_at), '') AS firstSeen, coalesce(max(started_at), '') AS lastSeen,
         total(self_won) AS wins, total(self_won = 0) AS losses, total(self_won IS NULL) AS undecided,
         count(*) AS matches,
         (SELECT json_object('starLinkLevel', star_link_level, 'rating', rating) FROM faced AS last
          WHERE last.uid = faced.uid ORDER BY started_at DESC, match_id DESC LIMIT 1) AS newest,
         (SELECT json_group_array(json_object('templateId', id, 'count', n)) FROM (
            SELECT ifnull(template_id, 0) AS id, count(*) AS n FROM faced AS one
            JOIN match_units USING (match_id, side) WHERE one.uid = faced.uid AND fielded
            GROUP BY id ORDER BY n DESC, id)) AS fielded
       FROM faced JOIN players USING (uid) GROUP BY uid ORDER BY max(started_at) DESC, pseudonym`,
    );
    // Takes somebody met at least three times, so that the single history has several matches to
    // get right. Without such an opponent this line throws.
    const { pseudonym, matches, wins, firstSeen } = records.find((record) => record.matches > 2)!;
    const history = store.opponentHistory(pseudonym)!;
    expect(history).toMatchObject({ wins, firstSeen });
    expect(history.matches).toHaveLength(matches);
    expect(history.matches.every(({ opponent }) => opponent.pseudonym === pseudonym)).toBe(true);
  });

  test('holds every rating', () => {
    // Ratings observed at the same moment follow one another by id, otherwise their order would be
    // left to chance.
    expectRows(
      store.ratingTimeline(),
      `SELECT observed_at AS observedAt, rating, CAST(match_id AS TEXT) AS matchId, source_packet AS sourcePacket,
         (SELECT pseudonym FROM players WHERE players.uid = r.uid) AS pseudonym
       FROM rating_observations AS r ORDER BY observed_at, id`,
    );
  });
});

describe('the statistics', () => {
  test('tell which matches count, and why others do not', () => {
    // The reasons are spread into the same object, so that one row of SQL can be compared with
    // everything.
    const { excluded, ...population } = store.statsPopulation();
    // The numbers written into the SQL follow from MISHAPS. Places 1 and 2 conflict, which makes
    // 2. Places 6 and 7 have no ranked mode, which makes 2. Place 4 has a hold, place 5 has issues
    // that are not exactly '[]', and place 8 does not know the player's side, which makes 3.
    expectRows(
      [{ ...population, ...excluded }],
      `SELECT count(*) AS matches, (SELECT count(*) FROM counted) AS qualifying,
         sum(status = 'unfinished') AS unfinished, sum(status = 'held') AS held, 2 AS conflicting,
         2 AS notRanked, 3 AS qualityIssues
       FROM matches`,
    );
    // A week is listed for any match in it, even if none of them counts, so qualifying may be
    // lower than matches.
    expectRows(
      store.statsWeeks().weeks,
      `SELECT week_of AS weekOf, count(*) AS matches,
         (SELECT count(*) FROM counted WHERE counted.week_of = m.week_of) AS qualifying
       FROM matches AS m WHERE week_of NOT NULL GROUP BY week_of ORDER BY week_of DESC`,
    );
    // These are places 11 to 13, which lost only their start and week. They still count, hence 3
    // of 3.
    expect(store.statsWeeks().withoutWeek).toEqual({ matches: 3, qualifying: 3 });
  });

  test.each<SideFilter>(['self', 'opponent', 'both'])('count the units of %s', (side) => {
    const { rows, denominators } = store.unitStats({ side });
    const { rosters, draftObserved, preBanObserved } = denominators;
    // The SQL joins two kinds of rows, units in a roster and pre-bans, so a unit that was only
    // ever pre-banned is listed with 0 fielded. Places begin at 0 and picks at 1: places 0 and 3
    // give an average pick of 2.5. With two wins, one loss and two undecided matches the win rate
    // is 2 of 3, not 2 of 5.
    expectRows(rows, unitsOf(side));
    // Each figure has a ground of its own. Every counted side is a roster, but a draft is observed
    // only if some unit has a roster index, and a pre-ban only if its id is known.
    expectRows(
      [{ rosters, draftObserved, preBanObserved }],
      `SELECT (SELECT count(*) FROM sides WHERE ${among(side)}) AS rosters,
         (SELECT count(*) FROM drafts WHERE ${among(side)}) AS draftObserved,
         count(pre_ban_template_id) AS preBanObserved
       FROM sides JOIN match_players USING (match_id, side) WHERE ${among(side)}`,
    );
  });

  test.each<SideFilter>(['self', 'opponent', 'both'])('count the compositions of %s', (side) => {
    const { rows, denominators } = store.compositionStats({ side });
    // Kept in a variable because it is needed twice: for the rows themselves and for their sum.
    const found = shell(compositionsOf(side));
    expect(plain(rows)).toEqual(plain(found));
    // Each complete side falls into exactly one composition, so the counts add up to the number of
    // complete sides.
    expect(denominators.complete).toBe(found.reduce((sum, row) => sum + (row.count as number), 0));
  });

  test('count the bans of both phases', () => {
    const { rows, denominators } = store.banStats();
    // Sorting the phase downwards puts preBan before draftBan, and the store's rows have to follow
    // that order too.
    expectRows(rows, BANS);
    // A match is complete if both sides are known, and all other counted matches are the
    // remainder. At places 14 to 17 one of the two pre-bans was erased, so the other one does not
    // make these matches complete.
    expectRows(
      [denominators.preBan, denominators.draftBan],
      `SELECT count(*) AS complete, (SELECT count(*) FROM counted) - count(*) AS unknownOrPartial FROM (
         SELECT 1 FROM sides JOIN match_players USING (match_id, side) GROUP BY match_id
         HAVING count(pre_ban_template_id) = 2)
       UNION ALL
       SELECT count(*), (SELECT count(*) FROM counted) - count(*) FROM (
         SELECT 1 FROM drafts GROUP BY match_id HAVING count(*) = 2)`,
    );
  });

  test('tell what the first pick is worth', () => {
    const { rows, opponentOpeners } = store.firstPickStats();
    // Places 18 and 19 lost their first pick and place 20 its player rows; as far as these matches
    // count, they belong to the row unknown.
    expectRows(rows, FIRST_PICKS);
    expectRows(opponentOpeners, OPENERS);
  });

  test('tell who fielded what the rotation bans', () => {
    expectRows(store.rotationExposure().rows, ROTATION);
  });
});

test('the statistics report names units by the catalog, else as they were recorded', () => {
  // The opponents' units in the order of the report. That order rests on how often they were
  // fielded and on their ids, so another language changes the names but not the sequence.
  const names = (view: CatalogView) =>
    buildStatsReport(store, view, {}).units.opponent.rows.map(({ templateId, name }) => ({
      templateId,
      name,
    }));
  const recorded = store
    .unitStats({ side: 'opponent' })
    .rows.map(({ templateId, name }) => ({ templateId, name }));
  // With an empty catalog there is nothing to look up, so the recorded names have to come through,
  // former ones included.
  expect(names(emptyCatalogView())).toEqual(recorded);
  // Japanese names differ from the recorded ones, which shows that the catalog comes first when it
  // knows the unit.
  const view = createCatalogView(createCatalog('ja'));
  expect(names(view)).toEqual(
    recorded.map(({ templateId }) => ({ templateId, name: view.unit(templateId)!.name })),
  );
});

describe('the Stats screen', () => {
  // The report and the expectations below take their names from this same view, so they can differ
  // only through what the page does.
  const view = createCatalogView(createCatalog('en'));
  const sample = sampleAnswers();
  afterAll(sample.close);
  let window: OpenedPage;
  /** What the page is told in place of the report. */
  let told = (report: StatsReport) => report;

  withBrowser(async () => {
    // Only the statistics come from the season's store; every other channel gets sample data. The
    // function told is looked up anew for each request, so a test can replace it while the page is
    // open. A request without content means no filter.
    window = await openPage({
      answer: (channel, request) =>
        channel === 'stats.get'
          ? told(buildStatsReport(store, view, request ?? {}))
          : sample.answer(channel, request),
    });
    await window.page.click('[data-rail] [data-screen="stats"]');
    await window.settled();
  });

  test('shows what SQL counts, for either side', async () => {
    const { page } = window;
    // biome-ignore lint/suspicious/noExplicitAny: the shell answers whatever was selected
    const expectTable = async (table: string, sql: string, cells: (row: any) => (string | number)[]) => {
      // Reads the table as text, one list of cells for each row. Rows without a td are passed
      // over, and whatever follows " on " in a cell is cut off, since the SQL does not select it.
      const shown = await page
        .locator(`[data-table="${table}"] tbody tr:has(td)`)
        .evaluateAll((rows) =>
          rows.map((row) => Array.from(row.children, (cell) => cell.textContent.replace(/ on .*/, ''))),
        );
      // The page holds nothing but text, so the expected cells become text as well: 12 turns into
      // "12".
      const expected = shell(sql).map((row) => cells(row).map(String));
      expect(shown.length).toBeGreaterThan(0);
      // A long table only has the rows in and near the visible part.
      expect(shown, table).toEqual(expected.length > 60 ? expected.slice(0, shown.length) : expected);
    };
    // Rounds and sets commas as the English page does: 12345.6 becomes "12,346".
    const whole = (value: number) => Math.round(value).toLocaleString('en');
    // A ratio of 0.256 becomes "26%". A NULL from SQL, such as a rate over no hits at all, becomes
    // a dash.
    const percent = (ratio: number | null) => (ratio === null ? '–' : `${whole(ratio * 100)}%`);
    const winRate = (ratio: number | null) => (ratio === null ? 'no decided match' : percent(ratio));
    const name = (templateId: number) => view.unit(templateId)!.name;
    // What is neither won nor lost is undecided. Ten matches with 6 wins and 3 losses read "6 – 3,
    // 1 undecided". Without any decision only the undecided ones are told, and for a unit never
    // fielded nothing remains but "none decided".
    const record = ({ wins, losses }: { wins: number; losses: number }, matches: number) => {
      const undecided = matches - wins - losses;
      if (wins + losses === 0) return undecided > 0 ? `${undecided} undecided` : 'none decided';
      return `${wins} – ${losses}${undecided > 0 ? `, ${undecided} undecided` : ''}`;
    };

    // An average of 0 can mean three things: heals of unknown size took place, the healing of some
    // fights was not recorded, or there was none. Heals of unknown size also make a known average
    // a lower bound: 1234.4 with two such fights reads "at least 1,234".
    const healed = ({ avgHealingGiven: average, healingBounded, healingUnknown }: Record<string, number>) => {
      if (average === 0) return healingBounded ? 'unknown' : healingUnknown ? '0' : '–';
      return `${healingBounded ? 'at least ' : ''}${whole(average!)}`;
    };

    // The switch changes these three tables, so they are read once for each side. The tables after
    // the loop do not depend on it and are read once.
    for (const side of ['self', 'opponent'] as const) {
      await page.locator(`.switch [data-side="${side}"]`).click();
      // The cells stand in the order of the page's columns. An average pick is NULL, and so a
      // dash, for a unit whose place in a draft was never observed.
      await expectTable('units', unitsOf(side), (row) => [
        name(row.templateId),
        row.fielded,
        record(row, row.fielded),
        winRate(row.winRate),
        row.openedWith,
        row.avgPick?.toFixed(1) ?? '–',
        row.bannedInDraft,
        row.preBanned,
      ]);
      await expectTable('compositions', compositionsOf(side), (row) => [
        JSON.parse(row.templateIds).map(name).join(', '),
        row.count,
        record(row, row.count),
        winRate(row.winRate),
      ]);
      // Falls are told out of the fights in which they are known: 3 falls in 10 fights, 2 of them
      // unknown, read "3/8". If there is neither a fall nor an unknown one, a dash stands there,
      // as it does for 0 kills.
      await expectTable('fights', fightsOf(side), (row) => [
        name(row.templateId),
        row.fights,
        whole(row.avgDamage),
        percent(row.avgDamageShare),
        whole(row.avgTaken),
        healed(row),
        row.kills || '–',
        row.falls + row.fallsUnknown > 0 ? `${row.falls}/${row.fights - row.fallsUnknown}` : '–',
        percent(row.critRate),
        row.biggestHit === null ? '–' : whole(row.biggestHit),
      ]);
    }
    // Each phase has a table of its own on the page. The condition is put in before the outer
    // grouping, the only place in BANS where "GROUP BY phase" occurs, so the rule about both sides
    // is applied as before.
    for (const phase of ['preBan', 'draftBan'])
      await expectTable(
        phase,
        BANS.replace('GROUP BY phase', `WHERE phase = '${phase}' GROUP BY phase`),
        (row) => [name(row.templateId), row.self, row.opponent, row.total],
      );
    // The keys are the words that the CASE in FIRST_PICKS gives out.
    const whoPicked = {
      self: 'You picked first',
      opponent: 'The opponent picked first',
      unknown: 'First pick not observed',
    };
    await expectTable('firstPick', FIRST_PICKS, (row) => [
      whoPicked[row.firstPick as keyof typeof whoPicked],
      row.matches,
      record(row, row.matches),
      winRate(row.winRate),
    ]);
    // The page lists no more than eight openers, so the SQL stops there too; its order decides
    // which eight.
    await expectTable('openers', `${OPENERS} LIMIT 8`, (row) => [
      name(row.templateId),
      row.matches,
      record(row, row.matches),
    ]);
    await expectTable('rotation', ROTATION, (row) => [
      name(row.gameId),
      row.level,
      row.weeks,
      row.matches,
      row.fieldedBySelf,
      row.fieldedByOpponent,
    ]);
  });

  test('leads to its end with one key, also before anybody has scrolled', async () => {
    const pane = window.page.locator('.pane:has(.stats)');
    // Pressing a key on the locator puts the focus on the pane first, so no click or scrolling has
    // to come before it.
    await pane.press('End');
    // The pixels still hidden below the visible part. At the very end this is 0, or about 1 when
    // heights are fractions of a pixel.
    const left = () => pane.evaluate((it) => it.scrollHeight - it.clientHeight - Math.round(it.scrollTop));
    // Asked again and again, because the scrolling and the drawing of further rows may take a
    // while after the key.
    await expect.poll(left).toBeLessThanOrEqual(1);
  });

  /** The longest table on the opponents' side. Only its rows in and near the visible part are drawn. */
  const TEAMS = '[data-table="compositions"]';

  async function scrollIntoTeams(): Promise<void> {
    await window.page.locator(TEAMS).evaluate((table) => {
      // The table's top is measured from the top of the window, so adding it brings the table's
      // beginning there, also when the pane is already scrolled. The further 1500 pixels lead well
      // into its rows.
      table.closest('.pane')!.scrollTop += table.getBoundingClientRect().top + 1500;
    });
    await window.settled();
  }
  /** Whether a row of the table is drawn where the player looks. */
  const isAtEye = () =>
    window.page.evaluate(
      () => document.elementFromPoint(600, 820)?.closest('tr')?.hasAttribute('data-composition') ?? false,
    );
  // Counts only rows that carry an index, so rows that merely keep space for undrawn ones are not
  // among them.
  const drawnTeams = () => window.page.locator(`${TEAMS} tbody tr[aria-rowindex]`);
  // The count for screen readers includes the header, hence one less.
  const countTeams = async () => Number(await window.page.getAttribute(TEAMS, 'aria-rowcount')) - 1;

  test('draws a long table before the eye, also when what stands above it has changed its height', async () => {
    const { page, push, settled } = window;
    await page.locator('.switch [data-side="opponent"]').click();
    // Empties two other tables of the opponents' side, so the page gets shorter and the long table
    // moves. This is never undone, so the tests after this one see the shortened report as well.
    told = (report) => ({
      ...report,
      units: { ...report.units, opponent: { ...report.units.opponent, rows: [] } },
      fights: { ...report.fights, opponent: { ...report.fights.opponent, rows: [] } },
    });
    // Makes the page ask for the report again; until then it still shows the one it had before
    // told was replaced.
    await push('matches:changed', { reason: 'reset', matchIds: [] });
    await settled();
    await scrollIntoTeams();
    await expect.poll(isAtEye).toBe(true);

    // Each drawn row has the place that it would have if all rows were drawn.
    const rows = drawnTeams();
    // Works out each row's place from its distance to the top of the table body, in heights of the
    // first drawn row. With rows of 40 pixels, one that begins 400 pixels down has ten before it.
    // It gets 10 + 2 = 12, because the index begins at 1 and the header has that one. This holds
    // only while all rows are equally high.
    const places = await rows.evaluateAll((drawn) => {
      const top = drawn[0]!.closest('tbody')!.getBoundingClientRect().top;
      const { height } = drawn[0]!.getBoundingClientRect();
      return drawn.map((row) => Math.round((row.getBoundingClientRect().top - top) / height) + 2);
    });
    expect(places).toEqual(await rows.evaluateAll((drawn) => drawn.map((row) => Number(row.ariaRowIndex))));
    // Shows that the table really leaves rows out, otherwise the places would prove little.
    expect(await rows.count()).toBeLessThan(await countTeams());
    // A screen reader finds only the drawn rows and the header, no empty ones.
    const heard = page.locator(TEAMS).getByRole('row');
    expect(await heard.count()).toBe((await rows.count()) + 1);
  });

  test("lets the browser's own search find every row of a long table", async () => {
    const { page, settled } = window;
    await page.locator('.switch [data-side="opponent"]').click();
    await scrollIntoTeams();
    const total = await countTeams();
    // The browser can only find what is in the document, so this key has to make the page draw
    // every row.
    await page.keyboard.press('Control+f');
    await expect.poll(() => drawnTeams().count()).toBe(total);
    // The rows added above must not push away what the player was looking at.
    expect(await isAtEye()).toBe(true);
    // Goes to the other side and back, which fills the table anew. It has to remain fully drawn,
    // since the search may still be open.
    for (const side of ['Your side', 'Opponents'])
      await page.locator('.switch').getByRole('button', { name: side }).click();
    await settled();
    expect(await drawnTeams().count()).toBe(total);
  });

  test('shows a chosen week whole', async () => {
    const { page, settled } = window;
    const week = page.locator('.week-picker select');
    await week.selectOption({ index: 2 });
    await settled();
    // Measures the choice as it stands and again without its upper limit. If it grows, the limit
    // was cutting off the text of the chosen week.
    const cut = await week.evaluate((choice) => {
      const { width } = choice.getBoundingClientRect();
      choice.style.maxWidth = 'none';
      return choice.getBoundingClientRect().width - width;
    });
    expect(cut).toBe(0);
  });
});

describe('the fights', () => {
  test.each<SideFilter>(['self', 'opponent', 'both'])('give the figures of %s', (side) => {
    // One call gives the figures of all three, and each run of this test looks at one of them.
    const { rows, denominators } = store.fightStatsAll()[side];
    // The store tells the biggest hit as a record with match, target and skill, while the SQL has
    // only its damage, so the record is reduced to that number. The rest of it is checked below.
    expectRows(
      rows.map(({ biggestHit, ...row }) => ({ ...row, biggestHit: biggestHit?.damage ?? null })),
      fightsOf(side),
    );
    // Place 32 lost its fight altogether and is pending, and place 33 is marked as having had no
    // fight. All other counted matches have one, which makes two fewer than qualifying.
    expect(denominators).toMatchObject({ pending: 1, noFight: 1, withFight: denominators.qualifying - 2 });
    for (const { templateId, biggestHit } of rows) {
      if (biggestHit === null) continue;
      const { matchId, damage, targetTemplateId, skillId } = biggestHit;
      // Looks for the hit in the match that the store names: the unit must have dealt this damage
      // with this skill, and the target's battle id must lead to a unit with the target's template
      // id. Exactly one pair may fit. A null among the values would fit nothing, since no
      // comparison with NULL is true in SQL.
      const found = shell(
        `SELECT count(*) AS hits FROM match_fight_units AS unit JOIN match_fight_units AS target USING (match_id)
         WHERE match_id = ${matchId} AND unit.template_id = ${templateId} AND unit.biggest_hit = ${damage}
           AND target.battle_unit_id = unit.biggest_target AND target.template_id = ${targetTemplateId}
           AND unit.biggest_skill_id = ${skillId}`,
      );
      expect(found).toEqual([{ hits: 1 }]);
    }
  });

  test('tell who moved first', () => {
    const { denominators, ...opening } = store.openingStats();
    // The chance is stored for Ateam, so the player's is its complement on the other side: 0.7
    // becomes 0.3 for a player in Bteam. Added up over the matches, the chances give the number of
    // first turns to be expected. Where nobody is known to have moved first, first is NULL and
    // counts for neither side.
    expectRows(
      [{ ...opening, withOpening: denominators.withOpening }],
      `SELECT total(first) AS turnOneSelf,
         total(iif(self_team = 'Ateam', opening_ateam_chance, 1 - opening_ateam_chance)) AS expectedTurnOneSelf,
         total(opening_flipped AND first) AS flippedFor, total(opening_flipped AND NOT first) AS flippedAgainst,
         count(first) AS withOpening
       FROM (SELECT *, opening_turn_one_team = self_team AS first FROM counted JOIN match_fight_state USING (match_id)
             WHERE state = 'summarised')`,
    );
  });
});

test('every build is that of a unit which fought', () => {
  const { rows, denominators } = store.buildUnits();
  // For each piece of equipment only its id, raw main value and number of substats are compared,
  // as the SQL can gather these in one list. The player's rating is the last one observed in that
  // match, while the opponent's comes from the match itself. Sorting the side downwards puts self
  // before opponent.
  expectRows(
    rows.map(({ matchId, playedAt, side, player, rating, templateId, potentials, equipment }) => ({
      matchId,
      playedAt,
      side,
      player,
      rating,
      templateId,
      potentials,
      equipment: equipment.map(({ templateId, mainStat, substats }) => [
        templateId,
        mainStat!.valueRaw,
        substats.length,
      ]),
    })),
    `SELECT CAST(match_id AS TEXT) AS matchId, started_at AS playedAt, who AS side, pseudonym AS player,
       iif(who = 'self',
         (SELECT rating FROM rating_observations AS r WHERE r.match_id = m.match_id ORDER BY observed_at DESC, id DESC),
         coalesce(rating_candidate, opponent_rating_candidate)) AS rating,
       template_id AS templateId,
       (SELECT json_group_array(json_object('id', potential_id, 'level', level)) FROM (
          SELECT * FROM match_potentials AS p
          WHERE p.match_id = m.match_id AND p.side = u.side AND p.slot = u.slot ORDER BY ordinal)) AS potentials,
       (SELECT json_group_array(json_array(template_id, main_value_raw, json_array_length(substats))) FROM (
          SELECT * FROM match_equipment AS e
          WHERE e.match_id = m.match_id AND e.side = u.side AND e.slot = u.slot ORDER BY gear_slot)) AS equipment
     FROM counted AS m JOIN sides USING (match_id) JOIN match_units AS u USING (match_id, side)
     LEFT JOIN match_players USING (match_id, side) LEFT JOIN players USING (uid)
     WHERE fielded AND template_id NOT NULL AND started_at NOT NULL
     ORDER BY started_at DESC, m.match_id DESC, who DESC, slot`,
  );
  // Builds are ordered by time, so places 11 to 13, which have no start, cannot take part. Hence 3
  // without a play time and as many fewer counted.
  expect(denominators).toMatchObject({ noPlayTime: 3, counted: denominators.qualifying - 3 });
});

test('one week is counted by itself', () => {
  const { weekOf } = store.statsWeeks().weeks[0]!;
  // The week is added to the end of the query with AND, so the SQL has to end inside a WHERE
  // clause, if need be "WHERE true". It also has to give its single figure the name n.
  const inWeek = (sql: string) => shell(`${sql} AND week_of = '${weekOf}'`)[0]!.n;
  const matches = inWeek('SELECT count(*) AS n FROM counted WHERE true');
  expect(store.statsPopulation({ weekOf }).qualifying).toBe(matches);
  // Asked without a side, the compositions have one roster for each match and not two.
  expect(store.compositionStats({ weekOf }).denominators.rosters).toBe(matches);
  expect(store.rotationExposure({ weekOf }).denominators.withRotation).toBe(matches);
  const fielded = store
    .unitStats({ side: 'opponent', weekOf })
    .rows.reduce((sum, row) => sum + row.fielded, 0);
  expect(fielded).toBe(
    inWeek(
      `SELECT sum(fielded) AS n FROM sides JOIN match_units USING (match_id, side)
       WHERE template_id NOT NULL AND who = 'opponent'`,
    ),
  );
  // Both sides are added up here, as the SQL below it has no condition on who.
  const fights = store.fightStatsAll({ weekOf }).both.rows.reduce((sum, row) => sum + row.fights, 0);
  expect(fights).toBe(
    inWeek('SELECT count(*) AS n FROM sides JOIN match_fight_units USING (match_id, side) WHERE true'),
  );
});

describe('the builds report', () => {
  const { equipment } = loadProtocol().lookups;
  const view = createCatalogView(createCatalog('en'));
  // Makes new reports for each call and closes them even if the answer fails. The await in the
  // return is needed: without it, closing would begin while the report is still being made.
  const report = async () => {
    const reports = new BuildReports({ store, view: () => view }, equipment);
    try {
      return await reports.get();
    } finally {
      await reports.close();
    }
  };

  test('counts each player’s newest build of a Champion', async () => {
    const { champions, denominators } = await report();
    // Numbers the builds of each unit and player from the newest back, so age 1 is the one that
    // counts: a player with the same unit in five matches adds one build, not five. A player
    // without a uid is told apart by the equipment, whose ids and substats are strung together, so
    // the same gear counts as the same player.
    const newest = `CREATE TEMP VIEW newest AS SELECT *, row_number() OVER (
        PARTITION BY template_id, coalesce(uid, (
          SELECT group_concat(template_id || substats) FROM match_equipment AS e
          WHERE e.match_id = fought.match_id AND e.side = fought.side AND e.slot = fought.slot))
        ORDER BY started_at DESC, match_id DESC) AS age
      FROM (SELECT c.started_at, u.*, p.uid, iif(u.side = self_team,
              (SELECT rating FROM rating_observations AS r WHERE r.match_id = c.match_id ORDER BY id DESC),
              coalesce(rating_candidate, opponent_rating_candidate)) AS rating
            FROM counted AS c JOIN match_units AS u USING (match_id) LEFT JOIN match_players AS p USING (match_id, side)
            WHERE fielded AND template_id NOT NULL AND started_at NOT NULL) AS fought;`;
    // The report has an order of its own, so both sides are sorted by template id before they are
    // compared. A build without a rating counts as a player but not towards top.
    expectRows(
      champions
        .map(({ unit, players, top }) => ({ templateId: unit.templateId, players, top }))
        .sort((a, b) => a.templateId - b.templateId),
      `${newest} SELECT template_id AS templateId, count(*) AS players, total(rating >= 3200) AS top
       FROM newest WHERE age = 1 GROUP BY template_id ORDER BY template_id`,
    );
    // All builds are units, while rows are those left after each player's older ones are gone.
    expectRows(
      [{ rows: denominators.rows, units: denominators.units }],
      `${newest} SELECT total(age = 1) AS rows, count(*) AS units FROM newest`,
    );
  });

  test('is what the fold of all builds at once gives, and has the sheets of the opened matches', async () => {
    const { champions, denominators, invariants } = await report();
    const { rows, denominators: counts } = store.buildUnits();
    // Folds all rows in a single call. The report may get there in another way but has to arrive
    // at the same figures.
    const fold = foldLocalBuilds(rows, { catalog: equipSetContext(equipment) });
    const { rows: kept, dropped, players, invariants: found } = fold.report;
    expect(denominators).toMatchObject({
      rows: kept,
      dropped,
      players,
      counted: counts.counted,
      sides: counts.sides,
    });
    expect(invariants).toEqual(found);
    const cards = champions.filter(({ card }) => card !== null);
    // The loop below checks nothing if there are no cards, so a fair number of them is required.
    expect(cards.length).toBeGreaterThan(5);
    // Also settles that the cards stand in the same order, which the loop relies on when it finds
    // the fold's card by its place.
    expect(cards.map(({ unit, ess }) => [unit.templateId, ess])).toEqual(
      fold.cards.map(({ gameId, n }) => [gameId, n.ess]),
    );
    for (const [place, { card, unit }] of cards.entries()) {
      const { patterns, teamedWith, limitBreak, journey } = fold.cards[place]!;
      // Only id and share are compared, the two fields that the page's patterns and those of the
      // fold have in common here.
      expect(card!.patterns.map(({ id, share }) => ({ id, share }))).toEqual(
        patterns.map(({ id, share }) => ({ id, share })),
      );
      expect(card!.teamedWith.map(({ unit, count }) => ({ gameId: unit.templateId, count }))).toEqual(
        teamedWith,
      );
      expect(card).toMatchObject({ journey, limitBreak: { mode: limitBreak.mode } });

      // Works out the averages again from the matches themselves: the kept builds of this unit,
      // only those of the top band unless the card speaks of all, each looked up as the unit in
      // its opened match.
      const sheets = keptBuilds(rows)
        .filter((build) => build.unit.templateId === unit.templateId)
        .filter(({ band }) => card!.stats!.band === 'all' || band === 'top')
        .map(({ unit: { matchId, side, templateId } }) => {
          const match = store.getMatch(matchId)!;
          const fought = match.sides[side].units.find((one) => one.templateId === templateId)!;
          return rankedFiguresOf(fought, match.mode, false)!;
        });
      // Attack is the first figure of a sheet, and the first row of the card's stats is compared
      // with it below.
      const attack = sheets.map(([atk]) => atk!.ranked);
      // Every sheet went into the card and none was held back, so n equals the number of matches
      // opened here.
      expect(card!.stats).toMatchObject({ n: sheets.length, held: 0 });
      // Compared to six decimals, because adding the same numbers in another order can change the
      // last digits.
      expect(card!.stats!.rows[0]!.avg).toBeCloseTo(
        attack.reduce((sum, value) => sum + value, 0) / attack.length,
        6,
      );
    }
  });
});
