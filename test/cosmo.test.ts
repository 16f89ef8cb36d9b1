// Boss attempts beside ranked matches: from a capture file, and from the network itself, to their own store.
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Store } from '@orvane/store';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { openLocalOnlyLog } from '../src/main/cosmo/log.ts';
import { openCosmo } from '../src/main/cosmo/open.ts';
import { CosmoSource } from '../src/main/cosmo/source.ts';
import { Pipeline } from '../src/main/pipeline/pipeline.ts';
import { loadProtocol } from '../src/main/pipeline/protocol.ts';
import { writeCapture } from '../tools/traffic/capture.ts';
import { playEvening } from '../tools/traffic/evening.ts';
import { playLive } from '../tools/traffic/live.ts';
import { captureFactory } from './deaf-capture.ts';
import { needsRoot } from './this-computer.ts';

const { schemas, lookups, unitName } = loadProtocol();

let dataDir: string;
let store: Store;
let source: CosmoSource;
let pipeline: Pipeline;
// Each test gets a folder, store, source and pipeline of its own. The store must be open first,
// because the attempts are opened with its identity key. The same function serves for the first
// opening and for any reopening, so both use the same folder, key and log.
beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'orvane-'));
  store = Store.open({ dataDir, unitName });
  const log = openLocalOnlyLog(dataDir);
  const open = () => openCosmo({ dataDir, identityKey: store.identityKey, log });
  source = new CosmoSource({ opened: open(), reopen: open, log, dataDir, drift: () => false, raids: null });
  source.setSettings({ sectionEnabled: true, recording: true });
  const cosmo = { sink: source.sink };
  pipeline = new Pipeline({ dataDir, store, schemas, lookups, captureFactory, cosmo });
});
// The pipeline is closed first because it writes into both the source and the store. The folder
// goes last, when nothing holds its files open any more.
afterEach(async () => {
  await pipeline.close();
  source.close();
  store.close();
  rmSync(dataDir, { recursive: true });
});

/**
 * Attempts of this one run go to the sink of the import handle instead of the pipeline's own sink.
 */
async function importFile(path: string, onProgress?: () => void) {
  const handle = source.sink.beginImport();
  const { matches } = await pipeline.runFile(path, {
    cosmoSink: handle.sink,
    ...(onProgress && { onProgress }),
  });
  // The handle is ended after the whole file has been read, so the tally covers all of it.
  return { matches, tally: handle.end() };
}

/** Everything outside the attempts' own folder, as one text. */
function everythingElse(): string {
  // Read as latin1, each byte becomes one character. Binary files such as the database can then be
  // searched for raw bytes as well as for text.
  return readdirSync(dataDir, { recursive: true, withFileTypes: true })
    .filter((file) => file.isFile() && !file.parentPath.includes('local-only'))
    .map((file) => readFileSync(join(file.parentPath, file.name), 'latin1'))
    .join('\n');
}

test('a capture with matches and boss attempts fills both stores, and each keeps its own', async () => {
  const played = playEvening({
    activities: [
      { kind: 'match', whileQueued: {} },
      { kind: 'attempt', raidGroup: 10544, on: 'own' },
      { kind: 'match' },
      { kind: 'attempt', finish: 'refused' },
    ],
  });
  const path = join(dataDir, 'evening.pcapng');
  writeCapture(played, path);
  const first = await importFile(path);
  expect(first.matches.map(({ status }) => status)).toEqual(['imported', 'imported']);
  expect(first.tally).toEqual({ read: 2, added: 2, notKept: 0, failed: 0 });
  // The source lists the newest attempt first, so the list is reversed to match the order of play.
  // Its ids are text, while the played ones are bigints and are turned into text for the
  // comparison.
  const told = source.attempts().attempts.map(({ battleUid, outcome, score }) => [battleUid, outcome, score]);
  expect(told.reverse()).toEqual(
    played.attempts.map(({ battleUid, outcome, score }) => [`${battleUid}`, outcome, score]),
  );
  // The same file again is read in full but adds nothing. The refused attempt still counts once
  // afterwards, although it was read twice.
  expect((await importFile(path)).tally).toEqual({ read: 2, added: 0, notKept: 0, failed: 0 });
  expect(source.health()).toMatchObject({ attempts: 2, orphans: { refused: 1 } });
  // The capture lies in the folder that is searched next and holds the attempts itself, so it has
  // to go first.
  rmSync(path);

  const elsewhere = everythingElse();
  // Finding the log's entry proves that the search does read files. Without it, an empty text
  // would pass all the checks below.
  expect(elsewhere).toContain('import.finished');
  for (const { battleUid } of played.attempts) {
    // An id could leak as decimal digits or as the eight big-endian bytes in which SQLite keeps a
    // large integer. An id of 258 would be six zero bytes, then 1 and 2.
    const asStored = Buffer.alloc(8);
    asStored.writeBigInt64BE(battleUid);
    for (const trace of [`${battleUid}`, asStored.toString('latin1')]) expect(elsewhere).not.toContain(trace);
  }
  expect(elsewhere).not.toMatch(/cosmo/i);
});

test('a boss that is erased during an import does not come back with it', async () => {
  // Even indexes belong to boss 10543 and odd ones to 10544, so each has 20 of the 40 attempts,
  // evenly mixed through the file.
  const activities = Array.from({ length: 40 }, (_, index) => {
    return { kind: 'attempt', raidGroup: index % 2 === 0 ? 10543 : 10544 } as const;
  });
  const path = join(dataDir, 'attempts.pcapng');
  writeCapture(playEvening({ activities }), path);
  let erased = 0;
  const { tally } = await importFile(path, () => {
    // Progress is told many times, but the boss is erased once, as soon as some attempts are
    // stored and more are still to come.
    if (erased > 0 || source.attempts().total === 0) return;
    const boss = { scope: 'boss', raidGroup: 10543 } as const;
    // The count is taken before the erasure, because afterwards it would be zero. The first call
    // may only answer with a token, and the second call with that token then erases.
    erased = source.attempts(boss).total;
    const answer = source.erase(boss);
    if (answer.state === 'confirm') source.erase({ ...boss, token: answer.token });
  });
  expect(erased).toBeGreaterThan(0);
  // If 3 attempts of boss 10543 were stored before the erasure, 23 are added and the other 17 are
  // not kept, which together makes 40. What was stored and then erased still counts as added.
  expect(tally).toEqual({ read: 40, added: 20 + erased, notKept: 20 - erased, failed: 0 });
  expect(source.bosses().map(({ raidGroup, attempts }) => [raidGroup, attempts])).toEqual([[10544, 20]]);
});

test('an attempt played live and imported later is one row', async () => {
  needsRoot();
  const played = playEvening({ start: Date.now(), activities: [{ kind: 'attempt' }] });
  const counters = () => pipeline.status().counters;
  await pipeline.runLive('lo');
  // What is played before the capture listens would be lost, so the test waits for the first bytes
  // from it.
  await expect.poll(() => counters().bytes).toBeGreaterThan(0);
  await playLive(played);
  // Stopping before the last frame has been counted could cut off the end of the attempt, which
  // would then not be complete.
  await expect.poll(() => counters().frames).toBe(played.frames.length);
  await pipeline.stop();
  expect(source.attempts().attempts).toMatchObject([
    { status: 'complete', score: played.attempts[0]!.score },
  ]);

  const path = join(dataDir, 'evening.pcapng');
  writeCapture(played, path);
  // The import recognises the attempt that was recorded live: it is read, but not added.
  expect((await importFile(path)).tally).toEqual({ read: 1, added: 0, notKept: 0, failed: 0 });
  expect(source.attempts().total).toBe(1);
});
