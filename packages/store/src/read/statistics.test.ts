/*
 * Puts matches into a store, alters their rows by SQL and checks what the statistics answer
 * afterwards, down to stores that hold nothing and columns that hold damaged JSON. The tests share
 * one variable with an in-memory store, which is made anew before each of them. One test opens a
 * store in a folder instead, because a second connection has to reach the same database.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, describe, expect, test } from 'vitest';
import { openDriver } from '../driver.ts';
import { Store } from '../store.ts';
import { MATCH_PLAN, memoryStore, sessionMatch, TEST_IDENTITY_KEY } from '../test-matches.ts';
import { newestBuilds } from './newest-builds.ts';

let store: Store;
beforeEach(() => {
  // The catalog knows a single unit, so a name for any other unit has to come from the stored
  // matches.
  store = memoryStore({ unitName: (id) => (id === 1301 ? 'Catalog name' : null) });
});

const change = (sql: string) => store.driver.exec(sql);

test('an empty store answers every question', () => {
  const population = {
    matches: 0,
    qualifying: 0,
    excluded: { unfinished: 0, held: 0, conflicting: 0, notRanked: 0, qualityIssues: 0 },
  };
  // Used with toMatchObject, which lets an answer have further fields; the population itself is
  // compared exactly.
  const nothing = { rows: [], denominators: population };
  expect(store.statsPopulation()).toEqual(population);
  expect(store.statsWeeks()).toEqual({ weeks: [], withoutWeek: { matches: 0, qualifying: 0 } });
  expect(store.unitStats({ side: 'both' })).toMatchObject(nothing);
  expect(store.compositionStats()).toMatchObject({ rows: [], denominators: { side: 'self', complete: 0 } });
  expect(store.banStats()).toMatchObject(nothing);
  expect(store.rotationExposure()).toMatchObject(nothing);
  expect(store.fightStatsAll().both).toMatchObject(nothing);
  expect(store.openingStats()).toMatchObject({ turnOneSelf: 0, expectedTurnOneSelf: 0 });
  expect(store.buildUnits()).toMatchObject({ rows: [], denominators: { ...population, sides: 0 } });
  // The three rows are there even without matches, and their win rate is null, not 0, as there is
  // nothing to divide by.
  const { rows, opponentOpeners } = store.firstPickStats();
  expect(rows.map(({ firstPick, matches, winRate }) => [firstPick, matches, winRate])).toEqual([
    ['self', 0, null],
    ['opponent', 0, null],
    ['unknown', 0, null],
  ]);
  expect(opponentOpeners).toEqual([]);
});

describe('a question', () => {
  test('names one of three sides', () => {
    const refusal = 'side must be one of self, opponent, both; got "us"';
    expect(() => store.unitStats({ side: 'us' as never })).toThrow(refusal);
    expect(() => store.compositionStats({ side: 'us' as never })).toThrow(refusal);
    // Without a side the message ends in a bare undefined. Only a part of the message is given,
    // since toThrow looks for a substring.
    expect(() => store.unitStats({} as never)).toThrow('got undefined');
    expect(() => store.fightStats({ side: 'us' as never })).toThrow('unknown side us');
  });

  // The week is compared as text, not as an instant: the first two values name the very moment of
  // a valid week start, but are spelled differently. The third is well spelled, but is a Monday.
  test.each([
    '2026-09-27T19:00:00Z',
    '2026-09-27T21:00:00.000+02:00',
    '2026-09-28T19:00:00.000Z',
    '2026-09-27',
    '',
    7 as never,
  ])('refuses %j as a week', (weekOf) => {
    // JSON.stringify makes the empty string visible as a pair of quotes and shows the number 7
    // without any.
    const refusal =
      'weekOf must be a week start as the store writes it (a Sunday 19:00 UTC instant, "2026-09-27T19:00:00.000Z"); ' +
      `got ${JSON.stringify(weekOf)}`;
    expect(() => store.statsPopulation({ weekOf })).toThrow(refusal);
    expect(() => store.openingStats({ weekOf })).toThrow(refusal);
  });

  test('about a week leaves the others out', () => {
    store.ingest(sessionMatch());
    // A valid week start in which no match was played: it has to give an empty answer, not an
    // error, while null asks about all weeks.
    const weekOf = '2026-09-27T19:00:00.000Z';
    expect(store.statsPopulation({ weekOf }).matches).toBe(0);
    expect(store.statsPopulation({ weekOf: null }).matches).toBe(1);
    expect(store.unitStats({ side: 'self', weekOf }).rows).toEqual([]);
  });
});

test('an answer follows every change, also one made by another program', () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-changes-'));
  const file = Store.open({ dataDir: folder, identityKey: TEST_IDENTITY_KEY });
  const fielded = () => file.unitStats({ side: 'self' }).rows.reduce((sum, row) => sum + row.fielded, 0);
  // Asked before the first match is stored, so that an answer exists which ingest has to make
  // obsolete.
  expect(fielded()).toBe(0);
  file.ingest(sessionMatch());
  expect(fielded()).toBe(4);
  // A connection of its own stands for the other program. Its deletion takes one of the four units
  // of the own side, hence 3 below.
  const other = openDriver(file.databasePath);
  other.exec("DELETE FROM match_units WHERE slot = 0 AND side = 'Ateam'");
  other.close();
  expect(fielded()).toBe(3);
  // Answers from within a transaction are forgotten when it fails.
  const failed = () =>
    file.driver.transaction(() => {
      // The 0 worked out in here is right only until the rollback; if it were remembered, the
      // question after it would give 0 instead of 3.
      file.driver.exec("DELETE FROM match_units WHERE side = 'Ateam'");
      expect(fielded()).toBe(0);
      throw new Error('undone');
    });
  expect(failed).toThrow('undone');
  expect(fielded()).toBe(3);
  // Closed before the folder is removed, as some platforms refuse to delete a file that is open.
  file.close();
  rmSync(folder, { recursive: true });
});

test('a unit takes its name from the matches counted, then from any match, then from the catalog', () => {
  store.ingest(sessionMatch());
  // This match is unfinished and does not count, but its rows can still supply a name.
  store.ingest(sessionMatch({ matchId: '2', status: 'unfinished', winner: null }));
  // Unit 1101 has a name in both matches, and the counted one wins over Zoe. Unit 1102 has lost
  // its name in the counted match, so the one from match 2 is used.
  change(`
    UPDATE match_units SET name = 'Zoe' WHERE template_id = 1101 AND match_id = 2;
    UPDATE match_units SET name = NULL WHERE template_id = 1102 AND match_id <> 2;
  `);
  const names = new Map(
    store.unitStats({ side: 'self' }).rows.map(({ templateId, name }) => [templateId, name]),
  );
  expect([1101, 1102, 1301].map((id) => names.get(id))).toEqual(['Unit 1101', 'Unit 1102', 'Catalog name']);
  expect(store.banStats().rows.find(({ templateId }) => templateId === 1301)?.name).toBe('Catalog name');
});

test('a week with a damaged rotation list counts as unknown', () => {
  store.ingest(sessionMatch());
  const coverage = () => {
    const { withRotation, rotationUnknown, weeks } = store.rotationExposure().denominators;
    return [withRotation, rotationUnknown, weeks];
  };
  expect(coverage()).toEqual([1, 0, 1]);
  // The 7 is no entry and is passed over without spoiling the rest of the list; the two equal
  // entries share one row.
  change(
    `UPDATE rotation_weeks SET entries = '[{"game_id": 1102, "level": 2}, 7, {"game_id": 1102, "level": 2}]'`,
  );
  expect(store.rotationExposure().rows).toEqual([
    { gameId: 1102, level: 2, weeks: 1, matches: 2, fieldedBySelf: 2, fieldedByOpponent: 0 },
  ]);
  // SQL literals: JSON that breaks off, JSON that is no list, and no value. In each case the match
  // moves from withRotation to rotationUnknown, and its week is no longer counted.
  for (const entries of ["'['", "'{}'", 'NULL']) {
    change(`UPDATE rotation_weeks SET entries = ${entries}`);
    expect(coverage()).toEqual([0, 1, 0]);
  }
});

test('no match is left out or counted twice, however many began at the same time', () => {
  for (let match = 1; match <= 110; match++) {
    // Only two start times occur, each shared by 55 matches, so the start alone cannot tell where
    // reading has to go on.
    store.ingest(sessionMatch({ matchId: `${match}`, startedAt: `2026-09-2${match % 2}T18:00:00.000Z` }));
  }
  const newest: string[] = [];
  const reach = newestBuilds(store.driver, ({ matchId }) => newest.push(matchId));
  // Each match has two sides of four units: 110 * 8 = 880 units and 110 * 2 = 220 sides.
  expect(reach).toEqual({ counted: 110, units: 880, sides: 220, sidesWithPlayer: 220, knownPlayers: 2 });
  // Odd matches began a day later than even ones, and among equals the highest number is the
  // newest. Compared as text, 99 would come before 109.
  expect(newest).toEqual(Array(8).fill('109'));
});

test('a build has a rating only where one was seen', () => {
  store.ingest(sessionMatch({ rating: null }));
  store.ingest(sessionMatch({ matchId: '2', startedAt: '2026-09-24T18:00:00.000Z' }));
  // The own side gets a candidate rating of 1234, which must not show up: without an observed
  // rating its rating stays null.
  change(`
    UPDATE match_players SET rating_candidate = 1234 WHERE side = 'Ateam';
    DELETE FROM match_players WHERE match_id = 2 AND side = 'Bteam';
    UPDATE match_equipment SET main_value_raw = NULL, substats = '[{"stat_id": 1, "value_raw": null}]';
    UPDATE match_units SET journey = '[null, null, null, null, null]';
  `);
  const { rows } = store.buildUnits();
  const ratings = rows.map(({ matchId, side, rating, ratingSource }) => [
    matchId,
    side,
    rating,
    ratingSource,
  ]);
  // Four units of a side follow each other, so every fourth row stands for one side. The newer
  // match comes first.
  expect(ratings.filter((_, unit) => unit % 4 === 0)).toEqual([
    ['2', 'self', 2417, 'observed'],
    ['2', 'opponent', 2395, 'candidate'],
    [MATCH_PLAN.matchId, 'self', null, null],
    [MATCH_PLAN.matchId, 'opponent', 2395, 'candidate'],
  ]);
  // A journey of nothing but nulls becomes null, and a substat without a value is dropped, yet all
  // six pieces of equipment remain.
  expect(rows[0]).toMatchObject({
    journey: null,
    equipment: Array(6).fill({ mainStat: null, substats: [] }),
  });
});
