import { mkdtempSync, rmSync, type Stats, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { openDriver, type SqliteDriver } from './driver.ts';

vi.mock('node:fs', { spy: true });

let folder: string;
let driver: SqliteDriver;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvane-driver-'));
  driver = openDriver(join(folder, 'test.sqlite'));
  driver.exec('CREATE TABLE notes (id INTEGER PRIMARY KEY, text TEXT, real REAL, bytes BLOB)');
});

afterEach(() => {
  driver.close();
  rmSync(folder, { recursive: true });
});

const count = () => driver.prepare<{ n: number }>('SELECT count(*) AS n FROM notes').get()!.n;

test('every value comes back as it was given, with all digits of an integer', () => {
  const insert = driver.prepare('INSERT INTO notes VALUES (?, ?, ?, ?)');
  expect(insert.run(2n ** 62n, 5, 5, new Uint8Array([1, 2]))).toEqual({
    changes: 1,
    lastInsertRowid: 2n ** 62n,
  });
  insert.run(7, null, 0.25, null);
  expect(driver.prepare('SELECT * FROM notes ORDER BY id DESC').all()).toEqual([
    { id: 2n ** 62n, text: '5', real: 5, bytes: new Uint8Array([1, 2]) },
    { id: 7, text: null, real: 0.25, bytes: null },
  ]);
  const edges = driver
    .prepare('SELECT ? AS safe, ? AS beyond, ? AS lowest')
    .get(2n ** 53n - 1n, 2n ** 53n, -(2n ** 63n));
  expect(edges).toEqual({ safe: 2 ** 53 - 1, beyond: 2n ** 53n, lowest: -(2n ** 63n) });
});

test('a query can return its rows as arrays', () => {
  driver.exec("INSERT INTO notes VALUES (1, 'one', 0.5, NULL), (2, NULL, 2, x'07')");
  const below = (id: number) => driver.lists('SELECT id, text, real, bytes FROM notes WHERE id < ?', id);
  const first = [1, 'one', 0.5, null];
  expect(below(2)).toEqual([first]);
  expect(below(3)).toEqual([first, [2, null, 2, new Uint8Array([7])]]);
  expect(() => driver.lists('SELECT ?', 2n ** 53n)).toThrow(RangeError);
});

test('a transaction is written whole or not at all, and an inner one is part of the outer one', () => {
  const insert = driver.prepare('INSERT INTO notes (id) VALUES (?)');
  expect(() =>
    driver.transaction(() => {
      insert.run(1);
      insert.run(1);
    }),
  ).toThrow(/UNIQUE/);
  expect(count()).toBe(0);

  driver.transaction(() => {
    expect(() =>
      driver.transaction(() => {
        insert.run(2);
        throw new Error('inner');
      }),
    ).toThrow('inner');
    expect(driver.inTransaction()).toBe(true);
  });
  expect(driver.inTransaction()).toBe(false);
  expect(count()).toBe(1);
});

test('a write into a locked or full database fails with its code and loses no stored data', () => {
  const insert = driver.prepare('INSERT INTO notes (text) VALUES (?)');
  insert.run('kept');
  const other = openDriver(join(folder, 'test.sqlite'));
  other.exec('BEGIN IMMEDIATE');
  expect(() => driver.transaction(() => insert.run('late'))).toThrow(expect.objectContaining({ errcode: 5 }));
  other.exec('ROLLBACK');
  other.close();

  driver.exec('PRAGMA max_page_count = 4');
  expect(() => driver.transaction(() => insert.run('x'.repeat(50_000)))).toThrow(
    expect.objectContaining({ errcode: 13 }),
  );
  expect(driver.prepare('SELECT text FROM notes').all()).toEqual([{ text: 'kept' }]);
  expect(driver.inTransaction()).toBe(false);
  driver.transaction(() => insert.run('small'));
  expect(count()).toBe(2);
});

test('only the first of many writes waits for a lock that stays', () => {
  const insert = driver.prepare('INSERT INTO notes (text) VALUES (?)');
  const other = openDriver(join(folder, 'test.sqlite'));
  const refusedAfter = (write: () => void) => {
    const start = performance.now();
    expect(write).toThrow(expect.objectContaining({ errcode: 5 }));
    return performance.now() - start;
  };
  for (const round of ['first', 'second']) {
    other.exec('BEGIN IMMEDIATE');
    expect(refusedAfter(() => insert.run(round))).toBeGreaterThan(900);
    expect(refusedAfter(() => insert.run(round))).toBeLessThan(500);
    expect(refusedAfter(() => driver.transaction(() => insert.run(round)))).toBeLessThan(500);
    other.exec('ROLLBACK');
    insert.run(round);
  }
  other.close();
  expect(count()).toBe(2);
});

test('a write fails when the database file is gone, but not when a network drive numbers it anew', () => {
  const look = vi.mocked(statSync);
  onTestFinished(() => void look.mockReset());
  const finds = (ino: number, birthtimeMs: number) => look.mockReturnValue({ ino, birthtimeMs } as Stats);
  finds(7, 70);
  const opened = openDriver(join(folder, 'test.sqlite'));
  const insert = () => opened.prepare('INSERT INTO notes (text) VALUES (1)').run();
  const gone = expect.objectContaining({ code: 'database-gone' });
  look.mockReturnValue(undefined);
  expect(insert).toThrow(gone);
  finds(8, 80);
  expect(insert).toThrow(gone);
  expect(() => opened.transaction(() => {})).toThrow(gone);
  finds(8, 70);
  insert();
  finds(7, 80);
  insert();
  look.mockImplementation(() => {
    throw new Error('the drive does not answer');
  });
  insert();
  expect(count()).toBe(3);
  opened.close();
});
