// Erasing has to leave nothing: the raw files are searched for what was stored.
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { keepPreMigrationCopy, openDriver } from '@orvane/store';
import { expect, test } from 'vitest';
import { windowsCannot } from '../../../test/this-computer.ts';
import { playAttempts, recordAttempts } from '../../../tools/traffic/attempts.ts';
import { removeLocalOnly } from './folder.ts';
import { CosmoStore } from './store.ts';
import { IDENTITY_KEY, openTestStore } from './test-store.ts';

/**
 * Four attempts on two bosses. The first and third take the default raid group, 10543, which is
 * the one that gets erased. The refused one belongs to 10544 and comes back as an orphan, so it
 * has to outlive the erase.
 */
const { attempts, infos, orphans } = recordAttempts(
  playAttempts([
    {},
    { raidGroup: 10544, step: 2 },
    { finish: 'gave-up' },
    { raidGroup: 10544, finish: 'refused' },
  ]),
);
/** The first bytes of the boss's frames. Later ones may lie on other pages, and short frames can match anywhere. */
const erasedStarts = attempts
  .filter(({ raidGroup }) => raidGroup === 10543)
  .flatMap(({ frames }) => frames.map(({ body }) => body.subarray(0, 50)))
  .filter(({ length }) => length === 50);

/** The files that still hold a frame of the boss. */
function traces(folder: string): string[] {
  // Recursive, so that a trace in a subfolder counts as well.
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((file) => file.isFile());
  return files
    .map((file) => join(file.parentPath, file.name))
    .filter((path) => {
      // Reads the raw bytes instead of asking SQLite, since deleted rows can survive in free
      // pages, in a log or in a copy that no query reaches.
      const bytes = readFileSync(path);
      return erasedStarts.some((start) => bytes.includes(start));
    });
}

/**
 * Fills a store and puts beside it each kind of file that an erase has to clear: a finished copy,
 * an unfinished copy and a log that was set aside.
 */
function filledStore() {
  const at = openTestStore();
  for (const attempt of attempts) at.store.ingest(attempt);
  for (const info of infos) at.store.ingestInfo(info);
  for (const orphan of orphans) at.store.ingestOrphan(orphan);
  const driver = openDriver(at.store.databasePath);
  const copy = keepPreMigrationCopy(driver, at.store.databasePath, 3);
  driver.close();
  // A log that was set aside may hold the boss too.
  copyFileSync(copy, `${at.store.databasePath}-wal.foreign`);
  // A killed process left this copy unfinished.
  copyFileSync(copy, join(at.store.directory, 'cosmo.pre-migration-2.partial.sqlite'));
  return at;
}

test('a boss is erased without a trace, and the others stay', () => {
  using at = filledStore();
  const { store } = at;
  // Proves that the search finds something before the erase. Without it, the empty result below
  // would mean nothing.
  expect(traces(store.directory).length).toBeGreaterThan(1);
  // The erase has to overwrite deleted rows even when the player has turned that off.
  store.setSettings({ secureDelete: false });
  // An info goes as a whole as soon as one of its records is of the boss, even if others are not.
  const listed = infos.filter(({ records }) => records.some(({ raidGroup }) => raidGroup === 10543));
  // The two copies are the finished and the unfinished one. The foreign log is removed too but not
  // counted.
  expect(store.eraseBoss(10543)).toEqual({ attempts: 2, infos: listed.length, orphans: 0, copies: 2 });
  expect(traces(store.directory)).toEqual([]);
  expect(store.bosses().map(({ raidGroup }) => raidGroup)).toEqual([10544]);
  expect(store.health()).toMatchObject({ infos: infos.length - listed.length, orphans: { refused: 1 } });
  // An info that stays may have followed an erased attempt. Its link must be null then, or the uid
  // of the attempt would outlive it.
  const gone = new Set(
    attempts.filter(({ raidGroup }) => raidGroup === 10543).map(({ battleUid }) => battleUid),
  );
  expect(store.infos().filter(({ afterBattleUid }) => gone.has(afterBattleUid!))).toEqual([]);
});

test('an erase fails while another program keeps its traces, which go at the next start', () => {
  using at = filledStore();
  const { store, dataDir } = at;
  const copy = join(store.directory, 'cosmo.pre-migration-3.sqlite');
  const reader = openDriver(store.databasePath);
  // BEGIN alone reads nothing yet. The SELECT after it takes the snapshot that keeps the old pages
  // in the log.
  reader.exec('BEGIN');
  reader.prepare('SELECT count(*) FROM cosmo_attempts').get();
  expect(() => store.eraseBoss(10543)).toThrow('Another program still reads');
  // The rows were deleted in a transaction that committed before the log was found to be in use,
  // so the boss is gone although the erase threw.
  expect(store.bosses().map(({ raidGroup }) => raidGroup)).toEqual([10544]);
  expect(existsSync(copy)).toBe(false);
  expect(traces(store.directory)).not.toEqual([]);
  store.close();
  // The reader has to end before the next start, which would otherwise fail to empty the log again
  // and swallow the error.
  reader.close();
  CosmoStore.open({ dataDir, identityKey: IDENTITY_KEY }).close();
  expect(traces(store.directory)).toEqual([]);

  // The erasing is finished now, so the next start leaves a new copy alone.
  writeFileSync(copy, '');
  CosmoStore.open({ dataDir, identityKey: IDENTITY_KEY }).close();
  expect(existsSync(copy)).toBe(true);
});

test('removing everything leaves no folder', () => {
  using at = filledStore();
  at.store.close();
  removeLocalOnly(at.dataDir);
  expect(existsSync(at.store.directory)).toBe(false);
});

test('behind a link, removing everything leaves what is not of it', () => {
  windowsCannot('make a link without an administrator');
  using at = filledStore();
  const { directory } = at.store;
  const elsewhere = join(at.dataDir, 'elsewhere');
  at.store.close();
  renameSync(directory, elsewhere);
  symlinkSync(elsewhere, directory);
  // This name does not begin with "cosmo.", which behind a link is what marks a file as the
  // store's own.
  mkdirSync(join(elsewhere, 'thesis'));
  removeLocalOnly(at.dataDir);
  expect(readdirSync(elsewhere)).toEqual(['thesis']);
});
