/*
 * Runs the migration runner and the copies made before it against real SQLite files, each test in
 * a new temporary folder with its own open driver. Some tests hand the runner small made-up lists,
 * to see what it refuses and what it rolls back. Others take the real list up to one id, insert
 * rows as that schema allowed, go on to a later id and compare what became of the rows. The order
 * in those matters: the rows must go in before the migration under test has run, and the database
 * can only move forward.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { expectPrivate, needs } from '../../../test/this-computer.ts';
import { openDriver, type SqliteDriver } from './driver.ts';
import { appliedMigrations, applyMigrations, foreignKeysEnabled } from './migration-runner.ts';
import { MIGRATIONS } from './migrations.ts';
import { keepPreMigrationCopy, listPreMigrationCopies } from './pre-migration-copies.ts';

let folder: string;
let path: string;
let driver: SqliteDriver;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvane-migrations-'));
  path = join(folder, 'orvane.sqlite');
  driver = openDriver(path);
});

afterEach(() => {
  // The connection goes first, since Windows does not delete a file that is still open.
  driver.close();
  rmSync(folder, { recursive: true });
});

/**
 * Each made-up migration leaves a table as its trace: `list(1, 2, 4)` creates t1, t2 and t4, so a
 * look at the schema tells which ones ran. Gaps in the ids are allowed here.
 */
const list = (...ids: number[]) => ids.map((id) => ({ id, name: `m${id}`, sql: `CREATE TABLE t${id} (a)` }));

/** Every table with its columns in order, and every index. */
function schemaOf(database: SqliteDriver): unknown {
  // Sorting by type and name makes the order of creation irrelevant. The text of each CREATE
  // statement is compared too, so two schemas that mean the same but are worded differently count
  // as different. SQLite's automatic indexes have NULL there.
  const objects = database
    .prepare<{ type: string; name: string; tbl_name: string; sql: string | null }>(
      'SELECT type, name, tbl_name, sql FROM sqlite_schema ORDER BY type, name',
    )
    .all();
  return objects.map((object) => [
    object,
    object.type === 'table' ? database.prepare(`PRAGMA table_xinfo(${object.name})`).all() : null,
  ]);
}

test('a fresh database and one migrated step by step have the same sound schema', () => {
  // Players' databases know the migrations by these numbers, so each keeps its own.
  const ids = MIGRATIONS.map((_, index) => index + 1);
  // The expected ids come from the positions in the list, not from its entries, so a gap or a
  // changed number fails the comparison below. With 24 entries, `ids` is 1 to 24 and `current` is
  // 24.
  const current = ids.at(-1);
  expect(applyMigrations(driver)).toEqual({ applied: ids, current });
  // The second run finds nothing pending and returns early, still reporting the newest id.
  expect(applyMigrations(driver)).toEqual({ applied: [], current });
  const stepwise = openDriver(':memory:');
  // Each round hands over a list that is one longer, so one migration is pending per call and has
  // its own transaction and foreign key check. The driver above ran them all in a single
  // transaction.
  for (let count = 1; count <= MIGRATIONS.length; count++) {
    applyMigrations(stepwise, { migrations: MIGRATIONS.slice(0, count) });
  }
  expect(schemaOf(stepwise)).toEqual(schemaOf(driver));
  stepwise.close();
  // A sound database gives no rows for `foreign_key_check`, so the output has just two lines: "ok"
  // and the newest id. The command-line program reads the file from another process, and so sees
  // only what was committed.
  const checks = 'PRAGMA integrity_check; PRAGMA foreign_key_check; SELECT max(id) FROM migrations;';
  needs('sqlite3');
  expect(execFileSync('sqlite3', [path, checks], { encoding: 'utf8' })).toBe(`ok\n${current}\n`);
});

test('databases of another history, and runs that fail, are left as they were', () => {
  // Id 3 is left out on purpose: the list is valid, and the gap serves the check for a missing
  // migration below.
  applyMigrations(driver, { migrations: list(1, 2, 4) });
  // The database has 4, which a list ending at 2 does not know.
  expect(() => applyMigrations(driver, { migrations: list(1, 2) })).toThrow(
    expect.objectContaining({ code: 'migration-unknown', params: { migration: 4, latest: 2 } }),
  );
  // Migration 3 is pending but lower than the newest applied id, 4. Running it now would put it
  // after a migration that should have followed it.
  expect(() => applyMigrations(driver, { migrations: list(1, 2, 3, 4) })).toThrow(
    expect.objectContaining({ code: 'migration-missing', params: { applied: 4, missing: 3 } }),
  );
  // The list itself is refused before the database is read, because an id must be higher than the
  // one before it.
  expect(() => applyMigrations(driver, { migrations: list(1, 1) })).toThrow(/got 1 after 1/);
  // The transaction check comes before the callback, so the callback must not run. If it did, its
  // own error would not match the expected message.
  const beforeApply = () => expect.unreachable();
  // Migration 5 has to be in this list: with nothing pending, the runner would return before it
  // looks for a transaction.
  expect(() =>
    driver.transaction(() => applyMigrations(driver, { migrations: list(1, 2, 4, 5), beforeApply })),
  ).toThrow(/outside a transaction/);

  // Migration 5 succeeds and 6 fails only at its second statement. Both t5 and t6 must vanish,
  // since all pending migrations share one transaction.
  const broken = [...list(1, 2, 4, 5), { id: 6, name: 'broken', sql: 'CREATE TABLE t6 (a); SELECT absent;' }];
  expect(() => applyMigrations(driver, { migrations: broken })).toThrow(/no such column/);
  // The row in `child` refers to a value 1 that the empty t9 does not have. The insert itself
  // passes because foreign keys are off during migrations; only the check at the end of the
  // transaction finds it.
  const orphaning = {
    id: 5,
    name: 'orphaning',
    sql: 'CREATE TABLE child (a REFERENCES t9(a)); CREATE TABLE t9 (a PRIMARY KEY); INSERT INTO child VALUES (1);',
  };
  expect(() => applyMigrations(driver, { migrations: [...list(1, 2, 4), orphaning] })).toThrow(
    'Migration left 1 foreign key violation(s), first in child row 1; rolled back',
  );
  // The ids are recorded in the same transaction as the schema changes, so a rollback takes back
  // both.
  expect(appliedMigrations(driver)).toEqual([1, 2, 4]);
  expect(driver.prepare("SELECT name FROM sqlite_schema WHERE name IN ('t5', 't6', 'child')").all()).toEqual(
    [],
  );
  // Foreign keys are switched off outside the transaction, so a rollback does not restore them.
  // The runner has to switch them on again even when the work throws.
  expect(foreignKeysEnabled(driver)).toBe(true);
});

test('the two newest copies are kept, and always the one just made', () => {
  // The row lets the test tell a full copy from an empty file further down.
  driver.exec("CREATE TABLE kept (a); INSERT INTO kept VALUES ('row')");
  const names = () => readdirSync(folder).filter((name) => name.includes('pre-migration'));
  // No migration runs here; the number is simply handed in and ends up in the file's name. The
  // third copy pushes out the oldest, 7.
  for (const current of [7, 12, 22]) keepPreMigrationCopy(driver, path, current);
  expect(names()).toEqual(['orvane.pre-migration-12.sqlite', 'orvane.pre-migration-22.sqlite']);

  // The player has restored an older database, which is migrated again from migration 10.
  const copy = keepPreMigrationCopy(driver, path, 10);
  // Copy 10 has the lowest number of the three, yet it stays and 12 goes. Pruning by number alone
  // would delete the copy that was just made.
  expect(listPreMigrationCopies(path).map(({ migration }) => migration)).toEqual([22, 10]);
  expectPrivate(copy);
  // Opening the copy as a database and reading the row shows that it can be used for a restore.
  const kept = openDriver(copy);
  expect(kept.prepare('SELECT a FROM kept').all()).toEqual([{ a: 'row' }]);
  kept.close();
});

test('the next copy deletes what a killed process left of an unfinished one', () => {
  // The two files are the unfinished copy and the rollback journal that SQLite keeps beside a
  // database, under the same name with "-journal" added.
  for (const end of ['', '-journal'])
    writeFileSync(join(folder, `orvane.pre-migration-2.partial.sqlite${end}`), 'half of it');
  keepPreMigrationCopy(driver, path, 2);
  // The check covers the leftovers and also the new copy's own work file, which must not remain
  // either.
  expect(readdirSync(folder).filter((name) => name.includes('partial'))).toEqual([]);
});

test('a copy that cannot be made stops the migration and leaves nothing half-made', () => {
  applyMigrations(driver, { migrations: list(1) });
  const blocked = join(folder, 'orvane.pre-migration-1.sqlite');
  // A folder that is not empty takes the name of the finished copy, so no file can be put in its
  // place.
  mkdirSync(join(blocked, 'in-the-way'), { recursive: true });
  // The copy is made from within the callback, where an error stops the run before foreign keys
  // are switched off or a transaction begins. `void` drops the returned path, since the callback
  // returns nothing.
  const beforeApply = (current: number) => void keepPreMigrationCopy(driver, path, current);
  // Migration 2 must be pending, or the callback would not be called. It receives 1, the newest
  // applied id, which comes back in the error's `params`.
  expect(() => applyMigrations(driver, { migrations: list(1, 2), beforeApply })).toThrow(
    expect.objectContaining({
      code: 'pre-migration-copy',
      params: expect.objectContaining({ migration: 1 }),
    }),
  );
  expect(appliedMigrations(driver)).toEqual([1]);
  expect(readdirSync(folder).filter((name) => name.includes('partial'))).toEqual([]);
});

/** Migrates a new database up to one migration, so that a test can insert rows of that time. */
function upTo(id: number): void {
  // Cutting the list by position gives the right ids because id and position agree, which the
  // first test checks. Later calls in a test need a higher id: going back would make the runner
  // refuse the applied ids as unknown.
  applyMigrations(driver, { migrations: MIGRATIONS.slice(0, id) });
}

test('rows of the first builds are carried forward', () => {
  upTo(1);
  // The two matches differ in what later migrations look at: match 1 has a team and surrendered 0,
  // match 2 has no team and surrendered 1. The player row is there to see whether it outlives the
  // rebuild of `matches`.
  driver.exec(`
    INSERT INTO matches (match_id, schema_version, status, surrendered, self_team, imported_at, updated_at)
    VALUES (1, 'v', 'complete', 0, 'Bteam', '', ''), (2, 'v', 'complete', 1, NULL, '', '');
    INSERT INTO match_players (match_id, side) VALUES (1, 'Ateam');
  `);
  upTo(9);
  // Migration 2 turns surrendered 0 into NULL, as nobody had looked for a surrender, and keeps 1
  // with the reason 'GiveUpBattle'. Migration 5 writes 'verify' only where a team is known, so
  // match 2 keeps NULL.
  expect(
    driver.prepare('SELECT surrendered, battle_end_reason, self_attribution FROM matches').all(),
  ).toEqual([
    { surrendered: null, battle_end_reason: null, self_attribution: 'verify' },
    { surrendered: 1, battle_end_reason: 'GiveUpBattle', self_attribution: null },
  ]);
  // Migration 2 drops the old `matches`, and this row refers to it with ON DELETE CASCADE. With
  // foreign keys on, the drop would have deleted it.
  expect(driver.prepare('SELECT match_id FROM match_players').all()).toEqual([{ match_id: 1 }]);

  // Match 1 has a complete opening. Match 2 lacks `opening_flipped`, and its match has no team
  // either, so its opening cannot be converted.
  driver.exec(`
    INSERT INTO match_fight_state
      (match_id, state, summarised_at, opening_turn_one, opening_self_chance, opening_flipped)
    VALUES (1, 'summarised', '', 'self', 0.25, 0), (2, 'no-evidence', '', 'self', 0.25, NULL);
  `);
  upTo(15);
  // In match 1 the player is Bteam, so 'self' becomes 'Bteam' and Ateam's chance is 1 - 0.25 =
  // 0.75. Match 2 loses its partial opening altogether, and its state 'no-evidence' leaves
  // `schema_version` NULL.
  expect(
    driver
      .prepare(
        'SELECT schema_version, opening_turn_one_team, opening_ateam_chance, opening_flipped FROM match_fight_state',
      )
      .all(),
  ).toEqual([
    {
      schema_version: 'v',
      opening_turn_one_team: 'Bteam',
      opening_ateam_chance: 0.75,
      opening_flipped: 0,
    },
    { schema_version: null, opening_turn_one_team: null, opening_ateam_chance: null, opening_flipped: null },
  ]);
});

test('slice paths in the evidence folder become relative', () => {
  upTo(13);
  // Each pair holds the stored path and the expected one. Only absolute paths whose file lies
  // directly in a folder named `evidence` change, with either separator. The others stay: one is
  // already relative, one has a capital E, which GLOB tells apart, one lies a folder deeper, and
  // one has no file name. For the first, `rtrim` leaves the 21 characters of
  // '/home/u/app/evidence/', so `substr` starts at 22 and yields '1.pcapng'.
  const paths = [
    ['/home/u/app/evidence/1.pcapng', 'evidence/1.pcapng'],
    ['C:\\Users\\u\\app\\evidence\\1.pcapng', 'evidence/1.pcapng'],
    ['evidence/1.pcapng', 'evidence/1.pcapng'],
    ['/home/u/app/Evidence/1.pcapng', '/home/u/app/Evidence/1.pcapng'],
    ['/home/u/app/evidence/sub/1.pcapng', '/home/u/app/evidence/sub/1.pcapng'],
    ['/home/u/app/evidence/', '/home/u/app/evidence/'],
  ] as const;
  const insert = driver.prepare(
    `INSERT INTO matches (match_id, schema_version, status, evidence_path, imported_at, updated_at)
     VALUES (?, 'v', 'complete', ?, '', '')`,
  );
  // The match id follows the position in the list, so that sorting by it below gives the results
  // in the same order as `paths`.
  for (const [index, [path]] of paths.entries()) insert.run(index + 1, path);
  upTo(14);
  expect(driver.prepare('SELECT evidence_path AS path FROM matches ORDER BY match_id').all()).toEqual(
    paths.map(([, path]) => ({ path })),
  );
});

test('observations that were stored twice become one', () => {
  upTo(10);
  // Ids are given out in the order of the rows, and the expectations below rely on them. The rows
  // mix true duplicates with near ones, which differ in a single value and must survive.
  driver.exec(`
    INSERT INTO rotation_weeks VALUES ('w', 'from a match', 'x', 'match-evidence'), ('v', 'own', 'x', 'match-evidence');
    INSERT INTO rotation_observations (observed_at, week_of, entries, source, match_id, server_port)
    VALUES ('2', 'w', 'b', 'live-lobby', NULL, 9300), ('1', 'w', 'a', 'live-lobby', NULL, 9300),
      ('1', 'w', 'a', 'import-lobby', 5, 9300), ('1', 'w', 'a', 'match-evidence', 5, 9300);
    INSERT INTO rating_observations (observed_at, rating, source_packet, sequence, match_id)
    VALUES ('1', 2000, 1673, 9, NULL), ('1', 2000, 1673, 9, NULL), ('1', 2000, 1673, 9, 5), ('1', 2001, 1673, 9, 5);
    INSERT INTO orphans (kind, match_id, reason, observed_at, payload)
    VALUES ('orphan-end', NULL, 'r1', '1', '{"packet_id": 612, "sequence": "4"}'),
      ('orphan-end', NULL, 'r2', '1', '{"sequence": "4", "packet_id": 612}'),
      ('orphan-end', NULL, 'r1', '1', 'damaged'), ('orphan-end', NULL, 'r2', '1', 'damaged'),
      ('conflict', 5, 'r1', '1', NULL), ('conflict', 5, 'r1', '1', NULL);
  `);
  upTo(17);
  // Week 'w' takes the earliest observation from outside a match: time '1' comes before '2', and
  // of the two at '1' the lower id wins, the one from 'live-lobby'. Week 'v' has no such
  // observation and keeps its own entries.
  expect(driver.prepare('SELECT week_of, entries, source FROM rotation_weeks').all()).toEqual([
    { week_of: 'w', entries: 'a', source: 'live-lobby' },
    { week_of: 'v', entries: 'own', source: 'match-evidence' },
  ]);
  // Row 2 takes match 5 from its twin, row 3, which is then deleted although its source differs.
  // Row 4 has the same content but comes from match evidence, which is left out of the merging.
  // Row 1 has no twin.
  expect(driver.prepare('SELECT id, match_id FROM rotation_observations').all()).toEqual([
    { id: 1, match_id: null },
    { id: 2, match_id: 5 },
    { id: 4, match_id: 5 },
  ]);
  // Rows 1 to 3 are equal apart from the match id. Row 1 stays and takes match 5 from row 3; if
  // the deletion came first, that id would be lost. Row 4 has another rating.
  expect(driver.prepare('SELECT id, match_id FROM rating_observations').all()).toEqual([
    { id: 1, match_id: 5 },
    { id: 4, match_id: 5 },
  ]);
  // Rows 1 and 2 hold the same packet id and sequence, so the order of the JSON keys and the
  // reason do not count, and 2 goes. Rows 3 and 4 have no readable JSON, so reason and payload are
  // compared and the differing reasons keep both. Conflicts 5 and 6 are equal but exempt.
  expect(driver.prepare('SELECT id FROM orphans').all()).toEqual([1, 3, 4, 5, 6].map((id) => ({ id })));
});

test('ratings written with a match are marked, and those of the lobby are not', () => {
  // Migration 20 is the last one before `ingest_copy` exists, and the port columns are already
  // there since 19.
  upTo(20);
  driver.exec(`
    INSERT INTO players VALUES (77, 'p', NULL, NULL, NULL, NULL, '', '');
    INSERT INTO matches (match_id, schema_version, status, self_team, started_at, imported_at, updated_at)
    VALUES (5, 'v', 'complete', 'Ateam', '1', '', '');
    INSERT INTO match_players (match_id, side, uid) VALUES (5, 'Ateam', 77);
    INSERT INTO rating_observations
      (observed_at, uid, rating, source_packet, match_id, lobby_client_port, lobby_server_port)
    VALUES ('1', 77, 2000, 1673, 5, NULL, NULL), ('1', 77, 2000, 1673, 5, 50000, 9300),
      ('2', 77, 2000, 1673, 5, NULL, NULL), ('1', NULL, 2000, 1673, 5, NULL, NULL);
  `);
  upTo(24);
  // Only the first row meets all conditions. The second has lobby ports, the third has a time
  // other than the match's start, and the fourth has no uid where the player of the match has 77.
  expect(driver.prepare('SELECT ingest_copy FROM rating_observations').all()).toEqual(
    [1, 0, 0, 0].map((ingest_copy) => ({ ingest_copy })),
  );
});
