import { execFileSync } from 'node:child_process';
import { copyFileSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { needs } from '../../../test/this-computer.ts';
import { openDriver } from './driver.ts';
import { listForeignLogs } from './foreign-log.ts';
import { Store } from './store.ts';
import { TEST_IDENTITY_KEY } from './test-matches.ts';

let dataDir: string;
let path: string;

beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'orvane-log-'));
  path = join(dataDir, 'orvane.sqlite');
});

afterEach(() => rmSync(dataDir, { recursive: true }));

const open = (databasePath = path) => Store.open({ dataDir, databasePath, identityKey: TEST_IDENTITY_KEY });

/** Writes rows so large that thirty of them are more than a log holds. */
function write(store: Store, count: number): void {
  for (let written = 0; written < count; written++)
    store.setSetting(`row.${rowsIn(store)}`, 'x'.repeat(150_000));
}

function rowsIn(store: Store): number {
  const rows = "SELECT count(*) AS count FROM settings WHERE key LIKE 'row.%'";
  return store.driver.prepare<{ count: number }>(rows).get()!.count;
}

/** Opens a database, checks that it is undamaged, and returns how many rows it holds. */
function opened(databasePath = path): number {
  const store = open(databasePath);
  expect(store.driver.prepare('PRAGMA integrity_check').all()).toEqual([{ integrity_check: 'ok' }]);
  expect(store.foreignLog).toBe(listForeignLogs(databasePath)[0] ?? null);
  const rows = rowsIn(store);
  store.close();
  return rows;
}

test.each<[made: string, make: (copy: string) => Store]>([
  [
    'while it was closed',
    (copy) => {
      copyFileSync(path, copy);
      return open();
    },
  ],
  [
    'while it was open, without its log',
    (copy) => {
      const store = open();
      write(store, 40);
      copyFileSync(path, copy);
      // Until now the log would still fit the copy. With these rows, a new log begins.
      write(store, 40);
      return store;
    },
  ],
  [
    'by VACUUM INTO',
    (copy) => {
      const store = open();
      store.driver.prepare('VACUUM INTO ?').run(copy);
      return store;
    },
  ],
])('a copy of the database made %s is what it was when it is put back after a crash', (_, make) => {
  const first = open();
  write(first, 2);
  first.close();
  const copy = `${path}.copy`;
  const store = make(copy);
  write(store, 1);
  for (const more of [0, 40]) {
    write(store, more);
    const log = readFileSync(`${path}-wal`);
    const place = join(dataDir, `after-${more}.sqlite`);
    copyFileSync(copy, `${place}.alone`);
    copyFileSync(copy, place);
    writeFileSync(`${place}-wal`, log);
    expect(opened(place)).toBe(opened(`${place}.alone`));
    expect(listForeignLogs(place).map((aside) => readFileSync(aside).equals(log))).toEqual([true]);
  }
  store.close();
});

test('the log of a crash is never taken for a foreign one, however far it was written into the database', () => {
  const store = open();
  const reader = openDriver(path);
  for (let round = 0; round < 6; round++) {
    // In rounds 2 and 3, another connection reads. The log is then only partly written into the database.
    if (round === 2) reader.exec('BEGIN; SELECT count(*) FROM settings');
    if (round === 4) reader.exec('COMMIT');
    write(store, 14);
    const [database, log] = [readFileSync(path), readFileSync(`${path}-wal`)];
    const place = join(dataDir, `killed-${round}.sqlite`);
    writeFileSync(place, withPagesOf(log, database, (round % 3) / 2));
    writeFileSync(`${place}-wal`, log);
    expect(opened(place)).toBe(rowsIn(store));
    expect(listForeignLogs(place)).toEqual([]);
    rmSync(place);
  }
  reader.close();
  store.close();
});

/** The database after a checkpoint that was cut off when only a share of the log's pages was written. */
function withPagesOf(log: Buffer, database: Buffer, share: number): Buffer {
  const pageBytes = log.readUInt32BE(8);
  const pages = new Map<number, Buffer>();
  for (let at = 32; at < log.length && log.compare(log, 16, 24, at + 8, at + 16) === 0; at += 24 + pageBytes)
    pages.set(log.readUInt32BE(at), log.subarray(at + 24, at + 24 + pageBytes));
  const written = [...pages].sort(([a], [b]) => a - b).slice(0, pages.size * share);
  const size = Math.max(database.length, ...written.map(([page]) => page * pageBytes));
  const result = Buffer.concat([database, Buffer.alloc(size - database.length)]);
  for (const [page, content] of written) content.copy(result, (page - 1) * pageBytes);
  return result;
}

test('the log of an earlier version, which holds no name, stays with its database', () => {
  const store = open();
  store.close();
  const earlier = openDriver(path);
  earlier.exec('PRAGMA user_version = 0; PRAGMA application_id = 0; PRAGMA wal_checkpoint');
  earlier.exec("INSERT INTO settings VALUES ('row.0', '')");
  const [database, log] = [readFileSync(path), readFileSync(`${path}-wal`)];
  earlier.close();
  writeFileSync(path, database);
  writeFileSync(`${path}-wal`, log);
  expect(opened()).toBe(1);
});

test('a log with a damaged header is ignored, as SQLite does', () => {
  open().close();
  const store = open();
  write(store, 1);
  const [database, log] = [readFileSync(path), readFileSync(`${path}-wal`)];
  store.close();
  log.writeUInt32BE(1001, 8);
  writeFileSync(path, database);
  writeFileSync(`${path}-wal`, log);
  expect(opened()).toBe(0);
});

test('another program that reads the database never takes the log from under an open store', () => {
  const store = open();
  write(store, 1);
  // Threads that read builds or make contributions open and close the database like this.
  openDriver(path).close();
  needs('sqlite3');
  execFileSync('sqlite3', [path, 'SELECT count(*) FROM settings']);
  write(store, 1);
  const place = join(dataDir, 'killed.sqlite');
  copyFileSync(path, place);
  copyFileSync(`${path}-wal`, `${place}-wal`);
  expect(opened(place)).toBe(2);
  store.close();
});
