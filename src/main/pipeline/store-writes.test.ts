import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { openDriver } from '@orvane/store';
import { expect, test } from 'vitest';
import { StoreWrites } from './store-writes.ts';

test('writes share a transaction, yet each stands or falls alone', () => {
  const driver = openDriver(':memory:');
  driver.exec('CREATE TABLE words (word TEXT UNIQUE)');
  const insert = (word: string) => driver.prepare('INSERT INTO words VALUES (?)').run(word);
  const writes = new StoreWrites(driver, false);
  const told: string[] = [];
  const add = (name: string, write: () => unknown) =>
    writes.add({
      write,
      done: () => told.push(`${name} done, ${driver.inTransaction() ? 'not yet safe' : 'safe'}`),
      failed: (error) => told.push(`${name} failed: ${error}`),
    });
  add('first', () => insert('one'));
  add('second', () => {
    insert('two');
    throw new Error('broken off');
  });
  add('third', () => driver.transaction(() => insert('three')));
  expect(told).toEqual([]);
  writes.flushLast();
  expect(told).toEqual(['first done, safe', 'second failed: broken off', 'third done, safe']);
  expect(driver.prepare('SELECT word FROM words').all()).toEqual([{ word: 'one' }, { word: 'three' }]);
  writes.flushLast();
  expect(told).toHaveLength(3);
});

test('a database that another program holds keeps them waiting, and in the end each is tried alone', () => {
  const dir = mkdtempSync(join(tmpdir(), 'writes-'));
  const driver = openDriver(join(dir, 'words'));
  driver.exec('CREATE TABLE words (word TEXT)');
  const other = openDriver(join(dir, 'words'));
  other.exec('BEGIN IMMEDIATE');
  const writes = new StoreWrites(driver, false);
  const told: string[] = [];
  for (const word of ['one', 'two']) {
    writes.add({
      write: () => {
        if (word === 'two') other.exec('ROLLBACK');
        driver.prepare('INSERT INTO words VALUES (?)').run(word);
      },
      done: () => told.push('done'),
      failed: (error) => told.push(error),
    });
  }
  writes.flush();
  expect([told, writes.areHeldUp]).toEqual([[], true]);
  writes.flushLast();
  expect([told, writes.areHeldUp]).toEqual([['database is locked', 'done'], false]);
  for (const open of [driver, other]) open.close();
  rmSync(dir, { recursive: true });
});
