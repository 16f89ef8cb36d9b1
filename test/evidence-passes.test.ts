// What every start of the application does for the evidence that earlier ones left.
import { execFileSync } from 'node:child_process';
import { readdirSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { PID_BATTLE_START_NOT, PID_PVP_START_BATTLE_NOT, schemaSet } from '@orvane/capture';
import { DATABASE_FILE, openDriver, StoreError } from '@orvane/store';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { outdatedSchemas, type Started, TestHome } from '../src/main/evidence/test-starts.ts';
import { Pipeline } from '../src/main/pipeline/pipeline.ts';
import { protocol } from '../src/main/pipeline/test-pipeline.ts';
import type { ImportOptions } from '../src/main/pipeline/types.ts';
import { writeCapture } from '../tools/traffic/capture.ts';
import { playEvening } from '../tools/traffic/evening.ts';
import { playScenario } from '../tools/traffic/scenarios.ts';
import type { CaptureOptions, Played } from '../tools/traffic/types.ts';
import { windowsCannot } from './this-computer.ts';

/** An evening with more matches than are announced, or have their fights read, together. */
const LONG_EVENING = { activities: Array(25).fill({ kind: 'match' }) };

let home: TestHome;
beforeEach(() => {
  home = new TestHome();
});
afterEach(() => home[Symbol.dispose]());

/** Imports what was played and gives the ids of the stored matches. */
async function take(
  { pipeline, passes, store }: Started,
  played: Played,
  options: CaptureOptions & ImportOptions = {},
): Promise<string[]> {
  // The passes of the start come first, so that they do not mix with the import and its log
  // entries.
  await passes.mended;
  const path = join(home.dataDir, 'played.pcapng');
  writeCapture(played, path, options);
  const matchIds = (await pipeline.runFile(path, options)).matches.map(({ matchId }) => matchId);
  // Their fights are read after the import.
  const isRead = (matchId: string) => store.fightState(matchId) !== null;
  // Any state counts as read, also "unreadable". With no stored match the condition holds at once,
  // so an import that stores nothing does not wait.
  await expect.poll(() => matchIds.every(isRead)).toBe(true);
  return matchIds;
}

/**
 * The folder is listed anew at each call, so a poll sees slices come and go.
 */
const evidence = () => readdirSync(join(home.dataDir, 'evidence'));
/** What a start had to do when there was nothing to do. */
const IDLE = { candidates: 0, pending: 0, found: 0, stored: 0, failed: 0, skipped: 0 };

test('a match held under one protocol is replaced by the start that can decode it, and then left alone', async () => {
  let matchId: string;
  {
    // Declared with "await using", a start is closed when its block ends. The blocks in these
    // tests matter for that reason: the next start opens the same folder only after the one before
    // has let go of it.
    await using before = home.start({
      schemas: outdatedSchemas(PID_PVP_START_BATTLE_NOT, PID_BATTLE_START_NOT),
    });
    matchId = (await take(before, playScenario('match')))[0]!;
    expect(before.store.getMatch(matchId)).toMatchObject({ status: 'held' });
    expect(before.store.fightState(matchId)).toMatchObject({ state: 'unreadable' });
  }
  // The names of the slices are kept to show at the end that replacing the match neither removed
  // nor added one.
  const slices = evidence();
  {
    await using updated = home.start();
    await updated.passes.mended;
    // The current protocol decodes the slice in full, so the held match gives way to a complete
    // one, and its fight is read as well.
    expect(updated.logged('redecode.replaced')).toMatchObject([
      { matchId, stored: 'held', decoded: 'complete' },
    ]);
    expect(updated.store.getMatch(matchId)).toMatchObject({ status: 'complete', holds: [] });
    expect(updated.store.fightState(matchId)).toMatchObject({ state: 'summarised' });
    expect(updated.store.fightUnits(matchId)).toHaveLength(8);
  }
  {
    await using next = home.start();
    await next.passes.mended;
    // The third start finds no candidates at all: a match that is complete is not decoded again.
    expect(next.logged('redecode')).toMatchObject([{ ...IDLE, replaced: 0 }]);
    expect(next.logged('fight.backfill.start')).toEqual([]);
  }
  expect(evidence()).toEqual(slices);
});

test('what gave nothing better is not read again before the protocol changes', async () => {
  {
    await using first = home.start({ schemas: outdatedSchemas(PID_PVP_START_BATTLE_NOT) });
    await take(first, playScenario('match'));
  }
  // The first of these starts decodes the slice and gets nothing better. That result is
  // remembered, so the second start skips the match although it is still a candidate.
  for (const report of [
    { unchanged: 1, skipped: 0 },
    { unchanged: 0, skipped: 1 },
  ]) {
    await using again = home.start({ schemas: outdatedSchemas(PID_PVP_START_BATTLE_NOT) });
    await again.passes.mended;
    expect(again.logged('redecode')).toMatchObject([{ candidates: 1, ...report }]);
  }
  // With another protocol the remembered result no longer counts, and the match is tried again and
  // replaced.
  await using updated = home.start();
  await updated.passes.mended;
  expect(updated.logged('redecode')).toMatchObject([{ replaced: 1 }]);
});

test('a match is placed once another one has shown who the player is', async () => {
  let matchId: string;
  {
    await using first = home.start();
    matchId = (await take(first, playScenario('unverified')))[0]!;
    expect(first.store.getMatch(matchId)).toMatchObject({ status: 'complete', selfTeam: null });
  }
  // As long as no player id is known, one attempt at placing the match is enough: the first start
  // reports it as unplaced, the second skips it.
  for (const report of [
    { knownUids: 0, unplaced: 1, skipped: 0 },
    { knownUids: 0, unplaced: 0, skipped: 1 },
  ]) {
    await using next = home.start();
    await next.passes.mended;
    expect(next.logged('placement.repair')).toMatchObject([{ candidates: 1, placed: 0, ...report }]);
  }
  {
    await using telling = home.start();
    // The other seed gives a different match, and this one does show who the player is.
    await take(telling, playScenario('match', { seed: 2 }));
  }
  await using last = home.start();
  await last.passes.mended;
  // Knowing a player id makes the earlier result void, so the match is tried again and gets its
  // team.
  expect(last.logged('placement.repaired')).toMatchObject([{ matchId, attribution: 'known-uid' }]);
  expect(last.store.getMatch(matchId)!.selfTeam).not.toBeNull();
});

test('a match that nothing named is stored once the protocol is known; one without its start never is', async () => {
  const { schema } = protocol.schemas.generations[0]!;
  {
    // Only the oldest generation of the protocol is loaded, and without a starting time it applies
    // to captures of any date. The match in the capture is not recognised with it, so only its
    // slice is kept.
    await using before = home.start({ schemas: schemaSet([{ schema, fromMs: null }]) });
    expect(await take(before, playScenario('match'))).toEqual([]);
  }
  {
    await using updated = home.start();
    await updated.passes.mended;
    expect(updated.logged('redecode.stored')).toMatchObject([{ status: 'imported', kind: 'unidentified' }]);
    expect(updated.store.counts().matches).toBe(1);
    // Once the match is stored, its slice is no longer pending.
    expect(updated.store.listPendingSlices()).toEqual([]);
    const lost = playEvening({ activities: [{ kind: 'match', missed: 'start', finish: 'unfinished' }] });
    expect(await take(updated, lost)).toEqual([]);
  }
  await using next = home.start();
  await next.passes.mended;
  // The slice without a start stays on the list, but is counted as unrecoverable.
  expect(next.logged('redecode')).toMatchObject([{ pending: 1, unrecoverable: 1, skipped: 0 }]);
});

test('after the database was lost, every match is read from its slice again before that may go', async () => {
  // The times of import and change and the path of the slice may differ after a rebuild, so they
  // are taken out. All other columns of the four tables have to come back exactly the same.
  const rows = ({ store: { driver } }: Started) =>
    ['matches', 'match_players', 'match_units', 'match_fight_units'].map((table) =>
      driver
        .prepare(`SELECT * FROM ${table}`)
        .all()
        .map(({ imported_at, updated_at, evidence_path, ...row }) => row),
    );
  let before: unknown;
  {
    await using first = home.start();
    expect(await take(first, playEvening(LONG_EVENING))).toHaveLength(25);
    before = rows(first);
  }
  // Only the database goes. The slices stay and are now the only record of the 25 matches.
  rmSync(join(home.dataDir, DATABASE_FILE));
  // The clock of the next start is two days ahead and slices are kept for one, so all of them are
  // due for deletion at once. Deleting before reading would lose the matches for good.
  const later = () => Date.now() + 2 * 86_400_000;
  await using next = home.start({ now: later, retention: () => ({ mode: 'keep-days', days: 1, count: 1 }) });
  await next.passes.mended;
  expect(rows(next)).toEqual(before);
  expect(evidence()).toEqual([]);
});

test('what is no slice in the folder holds up no start', async () => {
  windowsCannot('keep a pipe in a folder');
  {
    await using first = home.start();
    await take(first, playScenario('match'));
    // Without its row, the match can be found only by looking through the folder, which is where
    // the two odd entries lie as well.
    first.store.driver.exec('DELETE FROM matches');
  }
  const path = (name: string) => join(home.dataDir, 'evidence', name);
  // Opening a pipe for reading waits until somebody writes to it, and /dev/zero never ends.
  // Reading either like a slice would hold up the start forever.
  execFileSync('mkfifo', [path('7000000000000000001.pcapng')]);
  symlinkSync('/dev/zero', path('7000000000000000002.pcapng'));
  await using next = home.start();
  await next.passes.mended;
  // The real slice is found and stored. The other two are passed over without being counted as
  // failed reads.
  expect(next.logged('redecode')).toMatchObject([{ found: 1, stored: 1, readFailed: 0 }]);
});

// The number tells whether the store could still note the slice as pending. It could when only the
// match was refused, but not while the whole database was locked.
test.each([
  ['refused one match', 1],
  ['was locked by another program', 0],
])('what the store did not take because it %s is stored by the next start', async (_, listed) => {
  {
    await using first = home.start();
    if (listed > 0) {
      // The refusal is set on this one store object, so the next start, which opens its own, is
      // not affected.
      vi.spyOn(first.store, 'ingest').mockImplementation(() => {
        throw new StoreError('database is locked');
      });
      await take(first, playScenario('match'));
    } else {
      // Neither SQLite nor the import waits for the lock here, so the failure comes at once. The
      // other connection holds the exclusive lock during the whole import.
      first.store.driver.exec('PRAGMA busy_timeout = 0');
      const other = openDriver(join(home.dataDir, DATABASE_FILE));
      other.exec('BEGIN EXCLUSIVE');
      await take(first, playScenario('match'), { lockPatienceMs: 0 });
      // Closing the connection ends its transaction and with it the lock, so that the store can be
      // used again below.
      other.close();
    }
    expect(first.store.listPendingSlices()).toHaveLength(listed);
    expect(first.store.counts().matches).toBe(0);
  }
  await using next = home.start();
  await next.passes.mended;
  // Both ways lead to one pending slice. If it was not listed, it is first found in the folder, so
  // found is 1 for the locked database and 0 for the refused match.
  expect(next.logged('redecode')).toMatchObject([{ pending: 1, found: 1 - listed, stored: 1 }]);
  expect(next.store.counts().matches).toBe(1);
  expect(evidence()).toHaveLength(1);
});

test('whoever listens hears of an imported match at once, and again when its fight is stored and old slices are gone', async () => {
  await using app = home.start({ retention: () => ({ mode: 'keep-count', days: 1, count: 1 }) });
  const told: unknown[] = [];
  // The state of the fight and the number of slices are taken inside the listener, so they show
  // what a listener can rely on at that moment.
  app.pipeline.on('matches-changed', ({ reason, matchIds }) => {
    told.push([reason, ...matchIds.map((id) => app.store.fightState(id)?.state), evidence().length]);
  });
  await take(app, playScenario('match'));
  // Both events of the first match must have come before the second import begins, or the order in
  // the list would be left to chance.
  await expect.poll(() => told).toHaveLength(2);
  const played = playScenario('match', { seed: 2 });
  const matchId = (await take(app, played))[0]!;
  await expect.poll(() => told).toHaveLength(4);
  // The first event of each match comes before its fight is read, hence undefined. The second
  // import briefly makes two slices, and the older one is gone by the time the update is told.
  expect(told).toEqual([
    ['imported', undefined, 1],
    ['updated', 'summarised', 1],
    ['imported', undefined, 2],
    ['updated', 'summarised', 1],
  ]);
  const { turns, hpEnd } = played.matches[0]!.fight;
  expect(app.store.fightState(matchId)).toMatchObject({ turns, unexplainedHits: 0 });
  const units = app.store.fightUnits(matchId);
  // The health at the end of the fight is compared for each unit with what was played, so a
  // missing or additional unit fails too.
  expect(new Map(units.map((unit) => [unit.battleUnitId, unit.hpEnd]))).toEqual(hpEnd);
});

test('no slice goes before its fight was read, and then those that are too many', async () => {
  const matchIds: string[] = [];
  {
    await using first = home.start();
    for (const seed of [1, 2, 3]) matchIds.push(...(await take(first, playScenario('match', { seed }))));
    // The matches stay but appear as if no fight had been read, which leaves all three to the next
    // start.
    first.store.driver.exec('DELETE FROM match_fight_state');
  }
  await using next = home.start({ retention: () => ({ mode: 'keep-count', days: 1, count: 1 }) });
  await next.passes.mended;
  await expect.poll(evidence).toHaveLength(1);
  // Only one slice may remain, yet all three fights are there, so the two others were read before
  // they were deleted.
  expect(matchIds.map((id) => next.store.fightState(id)?.state)).toEqual(Array(3).fill('summarised'));
});

test('a fight is read again from a better copy of its match, also when only the next start comes to it', async () => {
  const matchIds: string[] = [];
  const states = ({ store }: Started) => matchIds.map((id) => store.fightState(id)?.state);
  {
    await using first = home.start();
    const played = playScenario('two-matches');
    // Frames are lost from this first capture, enough to make both fights unreadable.
    matchIds.push(...(await take(first, played, { lose: 0.02 })));
    expect(states(first)).toEqual(['unreadable', 'unreadable']);
    // This pipeline reads no fights, as if the application were killed right after the import.
    const { dataDir } = home;
    const pipeline = new Pipeline({ dataDir, store: first.store, ...protocol });
    // The complete capture improves the stored matches. The wait for the fights ends at once,
    // because the old unreadable states still count as read.
    await take({ ...first, pipeline }, played);
    await pipeline.close();
  }
  await using next = home.start({ retention: () => ({ mode: 'keep-count', days: 1, count: 1 }) });
  await next.passes.mended;
  // Both fights are read from the better slices, although the retention leaves room for only one
  // of them.
  expect(states(next)).toEqual(['summarised', 'summarised']);
});

test('matches whose slices have gone keep their fights when they are imported again, also from a poor capture', async () => {
  await using app = home.start({ retention: () => ({ mode: 'keep-count', days: 1, count: 1 }) });
  const played = playEvening(LONG_EVENING);
  // The first round stores the fights, the second repeats the same capture, and the third brings
  // copies with lost frames. After each round 24 of the 25 slices are gone, so a fight that was
  // thrown away could not be read again from them.
  for (const lose of [0, 0, 0.01]) {
    const matchIds = await take(app, played, { lose });
    await expect.poll(evidence).toHaveLength(1);
    const states = matchIds.map((id) => app.store.fightState(id)?.state);
    expect(states).toEqual(Array(25).fill('summarised'));
  }
});

test('a pass that fails is told, and the others go on', async () => {
  {
    await using first = home.start();
    await take(first, playScenario('match'));
    // The missing table makes the pass that decodes slices again fail. The deleted states give the
    // reading of fights something to do, so that its success can be seen.
    first.store.driver.exec('DELETE FROM match_fight_state; DROP TABLE pending_slices');
  }
  await using next = home.start();
  // The promise is fulfilled in spite of the failed pass. The failure shows only in the log.
  await next.passes.mended;
  expect(next.logged('redecode.failed')).toMatchObject([
    { error: expect.stringContaining('pending_slices') },
  ]);
  await expect.poll(() => next.logged('fight.backfill.done')).toMatchObject([{ matches: 1 }]);
});

test('a folder that is gone does not disturb a start', async () => {
  {
    await using first = home.start();
    await take(first, playScenario('match'));
  }
  // The match stays in the database while its slice is gone with the folder.
  rmSync(join(home.dataDir, 'evidence'), { recursive: true });
  await using next = home.start();
  await next.passes.mended;
  // A missing folder counts like an empty one: nothing is found, and nothing is reported as
  // failed.
  expect(next.logged('redecode')).toMatchObject([IDLE]);
});
