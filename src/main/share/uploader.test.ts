/*
 * Runs the uploader against an intake service on this computer and a store in a temporary folder,
 * then compares what it tells, what the intake received, what the store lists as shared and what
 * lies in the uploads folder. Faults are queued before a run and taken one per request, where null
 * lets the request be answered as usual. Several uploaders opened on one store play the part of
 * restarts: what the next one knows has to come from the store, the disk or the intake. Where time
 * matters, a test fakes just the clock functions it needs, so that files and sockets go on
 * working.
 */
import {
  closeSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ContributionChooser, INTAKE_LIMITS } from '@orvane/share';
import type { UploadStatus } from '@orvane/shared';
import type { Store } from '@orvane/store';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { memoryStore } from '../../../packages/store/src/test-matches.ts';
import { windowsCannot } from '../../../test/this-computer.ts';
import { type Fault, type Intake, startIntake } from '../../../tools/intake/service.ts';
import { type UploadHost, uploadUnavailableReason } from './create-upload.ts';
import { MATCH_BYTES, openUploader, storeMatches } from './test-uploads.ts';
import type { UploaderOptions } from './uploader.ts';

const IS_WINDOWS = process.platform === 'win32';
const DAY = 24 * 60 * 60 * 1000;
const FAST = { manifest: 300, bundle: 300 };

let folder: string;
let store: Store;
let intake: Intake;

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'orvane-upload-'));
  store = memoryStore({ dataDir: join(folder, 'data') });
  intake = await startIntake(join(folder, 'intake'));
});
// Real timers come back first, so that closing the intake does not hang on a clock that stands
// still. The folder goes last, once the intake and the store have let go of it.
afterEach(async () => {
  vi.useRealTimers();
  await intake.close();
  store.close();
  rmSync(folder, { recursive: true });
});

/**
 * Reads the store and the intake when it is called, so it has to be called within a test, after
 * they were made.
 */
const open = (options: Partial<UploaderOptions> = {}) =>
  openUploader(store, { origin: intake.origin, ...options });
/** Without those that are just being removed. */
const staged = () => {
  // Before anything was staged the folder may not exist, which counts as nothing waiting.
  const uploads = join(store.dataDir, 'uploads');
  const names = existsSync(uploads) ? readdirSync(uploads) : [];
  // The refusals lie beside the uploads and are not one of them. What is left is one name for each
  // upload, plus anything foreign that a test has put there.
  return names.filter((name) => name !== 'refused.json' && !name.startsWith('.done-'));
};
/**
 * The newest share comes first, so a bundle that was made anew stands before the one it replaces.
 */
const kinds = () => store.listShares().map(({ note }) => note);

// 25 matches are just enough for a batch, so a scheduled run does not wait for more.
test('a batch is uploaded once, and told step by step', async () => {
  const matchIds = storeMatches(store, 25);
  const { uploader, logged } = open();
  const states: [UploadStatus['state'], number | undefined][] = [];
  uploader.subscribe(({ state, progress }) => states.push([state, progress?.matchesSent]));
  expect(await uploader.run('scheduled')).toMatchObject({
    state: 'up-to-date',
    queued: 0,
    sent: { bundles: 1, matches: 25 },
    staged: 0,
    message: null,
  });
  // The first state comes before anything is counted and has no progress yet. The queue is then
  // read twice, with 0 sent before the bundle and 25 after it, and the empty second queue ends the
  // run, which clears the progress.
  expect(states).toEqual([
    ['uploading', undefined],
    ['uploading', 0],
    ['uploading', 25],
    ['up-to-date', undefined],
  ]);
  expect(intake.matchIds()).toEqual(matchIds);
  expect(staged()).toEqual([]);
  expect(store.listShares()).toMatchObject([{ note: 'upload', destination: intake.origin, matchIds }]);
  expect(logged).toEqual(['upload.staged', 'upload.recorded']);
  // The matches are unchanged since their upload, so the queue is empty and the second run makes
  // no request.
  await uploader.run('manual');
  expect(intake.requests).toEqual(['POST manifest', 'PUT bundle']);
});

test('a few matches wait for a batch, unless the player asks or a day has passed', async () => {
  storeMatches(store, 24);
  const { uploader } = open();
  expect(await uploader.run('scheduled')).toMatchObject({
    state: 'waiting-for-batch',
    queued: 24,
    message: { params: { n: 25 } },
  });
  expect(intake.requests).toEqual([]);
  // Moves the date alone. The matches were imported a moment ago by the real clock, so the oldest
  // is now a full day old and the wait comes out as zero or less.
  const tomorrow = vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + DAY });
  await uploader.run('scheduled');
  tomorrow.useRealTimers();
  expect(intake.matchIds()).toHaveLength(24);
  // Ids and times follow from the index, so this stores the same 24 again and adds one. The manual
  // run sends that one without waiting for a batch.
  storeMatches(store, 25);
  await uploader.run('manual');
  expect(intake.matchIds()).toHaveLength(25);
});

test('what waits is not told before a run has counted it', async () => {
  storeMatches(store, 25);
  const { uploader, stored, sharing } = open();
  uploader.start();
  expect(await uploader.run('scheduled')).toMatchObject({ state: 'up-to-date', queued: 0 });
  storeMatches(store, 26);
  // Calls the listener that the uploader has registered. From then on the old count of 0 may be
  // wrong, so the status gives null until a run has counted again.
  stored.tell();
  expect(uploader.status()).toMatchObject({ state: 'idle', queued: null });
  expect(await uploader.run('scheduled')).toMatchObject({ state: 'waiting-for-batch', queued: 1 });
  sharing.isOn = false;
  await uploader.sharingChanged(false);
  // Stored while sharing is off and without telling the uploader: the count has to be dropped by
  // the switch itself.
  storeMatches(store, 27);
  sharing.isOn = true;
  await uploader.sharingChanged(true);
  expect(uploader.status()).toMatchObject({ state: 'idle', queued: null });
  await uploader.stop();
});

/** What the intake does, and what the player is told. The upload stays for later. */
test.each<[string, (Fault | null)[], UploadStatus['state'], string]>([
  ['asks to wait', [{ status: 429, headers: { 'retry-after': '120' } }], 'paused', 'paused.wait'],
  ['asks to wait without a time', [null, { status: 429 }], 'paused', 'paused.wait'],
  ['is closed', [{ status: 503, body: { error: 'not-configured' } }], 'paused', 'paused.not-configured'],
  [
    'is closed to this install',
    [{ status: 403, body: { error: 'not-allowed' } }],
    'paused',
    'paused.not-allowed',
  ],
  ['fails', [{ status: 500 }], 'error', 'stopped.answered'],
  ['fails with a code', [{ status: 503, body: { error: 'busy' } }], 'error', 'stopped.answered-error'],
  [
    'names another address',
    [{ status: 307, headers: { location: '/elsewhere' } }],
    'error',
    'stopped.unreachable',
  ],
  ['answers without an end', ['flood'], 'error', 'stopped.too-large'],
  ['breaks off', [null, 'drop'], 'error', 'stopped.unreachable'],
  [
    'speaks another protocol',
    [{ status: 101, headers: { connection: 'upgrade', upgrade: 'other' } }],
    'error',
    'stopped.unreachable',
  ],
  ['says nothing', ['silence'], 'error', 'stopped.timeout'],
  ['begins an answer and never ends it', ['trickle'], 'error', 'stopped.timeout'],
  [
    'speaks of another bundle',
    [{ status: 200, body: { stage: 'challenged' } }],
    'error',
    'stopped.other-bundle',
  ],
  [
    'forgets the manifest twice',
    [
      null,
      { status: 404, body: { error: 'unknown-bundle' } },
      null,
      { status: 404, body: { error: 'unknown-bundle' } },
    ],
    'error',
    'stopped.manifest-lost',
  ],
])('an intake that %s ends the run', async (_, faults, state, message) => {
  const matchIds = storeMatches(store, 3);
  // A row lists one entry per request. With null and then a fault, the manifest is accepted and
  // the fault meets the bundle. The row with four entries shows that a lost manifest is sent once
  // more, and that the second loss ends the run.
  intake.faults.push(...faults);
  // Only the intake that never answers gets a short timeout: elsewhere, a busy computer could exceed it.
  const { uploader } = open(message === 'stopped.timeout' ? { timeouts: FAST } : {});
  expect(await uploader.run('manual')).toMatchObject({ state, message: { code: `upload.${message}` } });
  // As many requests as faults: the run made none after the last fault of its row.
  expect(intake.requests).toHaveLength(faults.length);
  expect(staged()).toHaveLength(1);
  // Whatever it was, the next run that may send brings every match there once.
  const next = open();
  // The wait that an intake asked for is kept by the uploader that was told of it, so a new one
  // may send at once, even after a 429.
  expect(await next.uploader.run('manual')).toMatchObject({ state: 'up-to-date' });
  expect(intake.matchIds()).toEqual(matchIds);
  expect(kinds()).toEqual(['upload']);
});

test('a bundle that the full disk does not take is made again a quarter of an hour later', async () => {
  // setImmediate stays real, because the helper that waits for a state resolves through it.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  const matchIds = storeMatches(store, 25);
  const full = Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' });
  // Fails the first write and leaves later ones to the real method. It sits on the prototype, as
  // the chooser is made inside the uploader's context, and so has to be restored at the end.
  const write = vi.spyOn(ContributionChooser.prototype, 'writeBundle').mockRejectedValueOnce(full);
  const { uploader, reached } = open();
  expect(await uploader.run('manual')).toMatchObject({
    state: 'error',
    staged: 0,
    message: { code: 'upload.stopped.not-staged', text: expect.stringContaining('the disk is full') },
  });
  expect(staged()).toEqual([]);
  // Subscribes before the clock moves, otherwise the state could have come and gone unseen.
  const isSent = reached('up-to-date');
  vi.advanceTimersByTime(15 * 60_000);
  await isSent;
  expect(intake.matchIds()).toEqual(matchIds);
  write.mockRestore();
});

test('a bundle that breaks a bound of the intake is halved, and a match that fits into none stays out', async () => {
  const matchIds = storeMatches(store, 7);
  // A manifest of seven matches exceeds 1000 bytes, so the bound per bundle drops to half of
  // seven, rounded up: four go first, then the other three. The list of shares has them the other
  // way round, newest first.
  const halved = { ...INTAKE_LIMITS, maxManifestBytes: 1000 };
  expect(await open({ limits: halved }).uploader.run('manual')).toMatchObject({ state: 'up-to-date' });
  const uploads = store.listShares().map((share) => share.matchIds);
  expect(uploads).toEqual([matchIds.slice(4), matchIds.slice(0, 4)]);

  storeMatches(store, 9);
  // No match fits into 1000 bytes. A bundle of one that is still too large cannot be halved, so
  // its match is refused, and both new ones end that way without a request.
  const tiny = { ...INTAKE_LIMITS, maxBundleBytes: 1000 };
  expect(await open({ limits: tiny }).uploader.run('manual')).toMatchObject({
    state: 'up-to-date',
    refused: 2,
  });
  // Still the manifest and the bundle of each of the two earlier uploads.
  expect(intake.requests).toHaveLength(4);
});

test('a bundle that arrives as other bytes is made anew', async () => {
  const matchIds = storeMatches(store, 3);
  // The manifest passes and the bundle is answered with a mismatch. Its bytes had left the
  // computer by then, so the first attempt stays listed as unconfirmed beside the one that
  // succeeded.
  intake.faults.push(null, { status: 422, body: { error: 'hash-mismatch' } });
  expect(await open().uploader.run('manual')).toMatchObject({ state: 'up-to-date' });
  expect(intake.matchIds()).toEqual(matchIds);
  expect(kinds()).toEqual(['upload', 'upload-unconfirmed']);
});

test('nothing is sent before the time that the intake asked for', async () => {
  storeMatches(store, 3);
  intake.faults.push({ status: 429, headers: { 'retry-after': '120' } });
  const { uploader } = open();
  await uploader.run('manual');
  // The same uploader remembers the wait. Slightly less than 120 seconds are left, which is told
  // as 2 minutes because minutes are rounded up.
  expect(await uploader.run('manual')).toMatchObject({ state: 'paused', message: { params: { n: 2 } } });
  expect(intake.requests).toHaveLength(1);
  // A computer that began with a wrong date has got the right one.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() - 365 * DAY });
  // Measured by the new date, the wait would end a year from now. The run sends all the same, so a
  // corrected clock cannot block uploads for that long.
  expect(await uploader.run('manual')).toMatchObject({ state: 'up-to-date', sent: { matches: 3 } });
});

test('a refused match stays out, and the others go in the same run', async () => {
  const [first, second, third] = storeMatches(store, 3);
  // The index in the first finding picks the second match. The other finding names no match, and
  // is kept in the entry without widening the refusal.
  const findings = ['$.matches[1].slice: is not a capture', 'something else'];
  intake.faults.push({ status: 422, body: { error: 'invalid-manifest', findings } });
  const { uploader } = open();
  expect(await uploader.run('manual')).toMatchObject({ state: 'up-to-date', refused: 1 });
  expect(intake.matchIds()).toEqual([first, third]);
  const { entries } = JSON.parse(readFileSync(join(store.dataDir, 'uploads', 'refused.json'), 'utf8'));
  expect(entries).toMatchObject([{ error: 'invalid-manifest', findings }]);
  expect(Object.keys(entries[0].digests)).toEqual([second]);
  // A new uploader knows of the refusal from the file, and leaves the match out again.
  await open().uploader.run('manual');
  expect(intake.matchIds()).toHaveLength(2);
});

test('a bundle that the intake finds invalid is not sent again', async () => {
  const [first, second, third] = storeMatches(store, 3);
  const isInvalid = (findings: string[]) => ({ status: 422, body: { error: 'invalid-bundle', findings } });
  // Here the bundle itself was sent before it was found invalid. The finding's index again singles
  // out one match, and the other two go in a new bundle.
  intake.faults.push(null, isInvalid(['$.contributions[1].playedAt: is not a valid instant']));
  const { uploader, logged } = open();
  expect(await uploader.run('manual')).toMatchObject({ state: 'up-to-date', refused: 1, staged: 0 });
  expect(intake.matchIds()).toEqual([first, third]);
  expect(logged).toContain('upload.refused');
  // The refused bundle is listed with all three matches, the good ones too, since all of them had
  // left the computer.
  expect(store.listShares()).toMatchObject([
    { note: 'upload', matchIds: [first, third] },
    { note: 'upload-unconfirmed', matchIds: [first, second, third] },
  ]);

  // Nothing tells which match it is: both new ones stay out, also after the next start.
  storeMatches(store, 5);
  intake.faults.push(null, isInvalid(['$.installation: is not known']));
  // One refusal from before and the two new matches, which no finding could tell apart, make
  // three.
  expect(await open().uploader.run('manual')).toMatchObject({ state: 'up-to-date', refused: 3 });
  const sent = intake.requests.length;
  expect(await open().uploader.run('manual')).toMatchObject({ state: 'up-to-date', refused: 3 });
  expect(intake.requests).toHaveLength(sent);
});

test('a lost answer is asked for again, and sharing switched off lists what may have left', async () => {
  const matchIds = storeMatches(store, 3);
  // The intake takes the bundle but its answer is lost: the uploader reports an error while the
  // matches have arrived.
  intake.faults.push(null, 'drop-answer');
  const first = open();
  expect(await first.uploader.run('manual')).toMatchObject({ state: 'error', staged: 1 });
  expect(intake.matchIds()).toEqual(matchIds);
  expect(await open().uploader.run('manual')).toMatchObject({ state: 'up-to-date', sent: { matches: 3 } });
  // The second run asks with the manifest first, learns that the bundle is there and does not send
  // it again. The three matches still count as sent in that run.
  expect(intake.requests).toEqual(['POST manifest', 'PUT bundle', 'POST manifest']);

  const more = storeMatches(store, 6).slice(3);
  intake.faults.push(null, 'silence');
  const second = open();
  const run = second.uploader.run('manual');
  // Three requests are from before, so the fifth is the new bundle on its way. Sharing has to be
  // switched off at this point, when nobody can tell whether it arrived.
  await expect.poll(() => intake.requests).toHaveLength(5);
  second.sharing.isOn = false;
  await second.uploader.sharingChanged(false);
  expect(await run).toMatchObject({ state: 'off', sharing: false });
  expect(second.uploader.status()).toMatchObject({ state: 'off', staged: 0 });
  expect(store.listShares()).toMatchObject([
    { note: 'upload-unconfirmed', matchIds: more },
    { note: 'upload' },
  ]);
  // The matches are recorded before the files go, because the files are what tells which matches
  // the bundle held.
  expect(second.logged.slice(-2)).toEqual(['upload.unconfirmed', 'upload.staged-removed']);
  await second.uploader.run('manual');
  expect(intake.requests).toHaveLength(5);
});

test('an upload waits also in a folder that the system calls a link, as in a synced one', async () => {
  windowsCannot('make a link without an administrator');
  const matchIds = storeMatches(store, 3);
  intake.faults.push(null, 'drop-answer');
  await open().uploader.run('manual');
  // The listing of a folder reports a link as a link and not as a folder, so an upload behind one
  // is easily passed over.
  const waiting = join(store.dataDir, 'uploads', staged()[0]!);
  renameSync(waiting, join(folder, 'elsewhere'));
  symlinkSync(join(folder, 'elsewhere'), waiting);
  expect(await open().uploader.run('manual')).toMatchObject({ state: 'up-to-date', sent: { bundles: 1 } });
  // The bundle had arrived the first time, so finding the upload again costs one more manifest and
  // no second bundle.
  expect(intake.requests).toEqual(['POST manifest', 'PUT bundle', 'POST manifest']);
  expect(intake.matchIds()).toEqual(matchIds);
  expect(staged()).toEqual([]);
});

test('sharing that is switched off and on at once stays on, with all that waits', async () => {
  storeMatches(store, 3);
  // The first request is never answered, which keeps the run going while the switch is turned.
  intake.faults.push('silence');
  const { uploader, sharing } = open();
  void uploader.run('manual');
  await expect.poll(() => intake.requests).toHaveLength(1);
  sharing.isOn = false;
  // Not awaited before sharing is on again: the two changes overlap, and the removal that belongs
  // to the first must not take the waiting upload.
  const off = uploader.sharingChanged(false);
  sharing.isOn = true;
  await Promise.all([off, uploader.sharingChanged(true)]);
  expect(uploader.status()).toMatchObject({ state: 'idle', sharing: true, staged: 1 });
});

test('runs begin by themselves: after the start, after the last match, and for what is left', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  storeMatches(store, 45);
  // Five matches fit into a bundle and a run sends three bundles, so each of the first two runs
  // sends 15 of the 45.
  const { uploader, stored, reached } = open({ bundleBytes: 5 * MATCH_BYTES });
  uploader.start();
  const isIdle = reached('idle');
  vi.advanceTimersByTime(60_000);
  expect(await isIdle).toMatchObject({ queued: 30, progress: { matchesSent: 15, matchesQueued: 30 } });
  expect(intake.requests).toHaveLength(6);
  const isIdleAgain = reached('idle');
  // What was left over brings the next run after a quarter of an hour. 30 matches are still enough
  // for a batch, and 15 remain.
  vi.advanceTimersByTime(15 * 60_000);
  expect(await isIdleAgain).toMatchObject({ queued: 15, progress: { matchesSent: 15, matchesQueued: 15 } });
  stored.tell();
  vi.advanceTimersByTime(4 * 60_000);
  // The second match starts the five minutes anew. The run therefore comes nine minutes after the
  // first one, and with 15 matches it waits for a batch.
  stored.tell();
  const isDone = reached('waiting-for-batch');
  vi.advanceTimersByTime(5 * 60_000 - 1);
  expect(uploader.status().state).toBe('idle');
  vi.advanceTimersByTime(1);
  expect(await isDone).toMatchObject({ queued: 15 });
  await uploader.stop();
  // A timer left behind would begin a run on a store that is already closed.
  expect(vi.getTimerCount()).toBe(0);
});

test('the intake hears of three bundles a minute', async () => {
  // The date stands still between the calls, so the three manifests of the first run count as
  // posted at one moment.
  vi.useFakeTimers({ toFake: ['Date'] });
  const matchIds = storeMatches(store, 4);
  // A match is larger than one byte and is still sent, alone in its bundle. Four matches make four
  // bundles, one more than a run takes.
  const { uploader, logged } = open({ bundleBytes: 1 });
  expect(await uploader.run('manual')).toMatchObject({ state: 'idle', queued: 1 });
  expect(intake.requests).toHaveLength(6);
  // Half a second of the minute is left. Timers are real here, so the run truly waits, and the
  // measured bound of 490 ms leaves some room for their inaccuracy.
  vi.setSystemTime(Date.now() + 59_500);
  const begun = performance.now();
  expect(await uploader.run('manual')).toMatchObject({ state: 'up-to-date' });
  expect(performance.now() - begun).toBeGreaterThan(490);
  expect(logged).toContain('upload.post-spaced');
  expect(intake.matchIds().sort()).toEqual(matchIds);
});

test('a run tidies the folder first, and keeps what cannot be read for a moment', async () => {
  storeMatches(store, 3);
  // Leaves one proper upload waiting, which the tidying has to spare.
  intake.faults.push({ status: 500 });
  await open().uploader.run('manual');
  const uploads = join(store.dataDir, 'uploads');
  const [kept] = staged();
  for (const name of ['.partial-0123456789ab', '.done-0123456789ab', 'a'.repeat(64), 'b'.repeat(64)]) {
    mkdirSync(join(uploads, name));
  }
  // Valid JSON that describes no upload: such a folder is removed, as is the empty one.
  writeFileSync(join(uploads, 'b'.repeat(64), 'upload.json'), '{}');
  // A folder in the place of the file fails to be read, but not for its absence.
  mkdirSync(join(uploads, 'c'.repeat(64), 'upload.json'), { recursive: true });
  // The folder may be a link to where the player keeps other things.
  mkdirSync(join(uploads, 'thesis'));
  const { uploader, logged } = open();
  await uploader.run('manual');
  // The proper upload is still waiting as well: while one folder cannot be read, the run does not
  // get as far as completing it.
  expect(staged().sort()).toEqual([kept!, 'c'.repeat(64), 'thesis'].sort());
  // Needs its own check, since the helper leaves such names out of its list.
  expect(existsSync(join(uploads, '.done-0123456789ab'))).toBe(false);
  expect(logged.slice(0, 3)).toEqual(['upload.swept', 'upload.swept', 'upload.sweep-failed']);
});

/** Opens a file of Windows for nobody else, as a virus scanner may. */
const EXCLUSIVE = 0x10000000;

/** Makes a file or folder fail to be read, though it is there. */
function hold(path: string): () => void {
  // On Windows an open handle is enough to keep others out, and closing it gives the path back.
  if (IS_WINDOWS) {
    const held = openSync(path, EXCLUSIVE);
    return () => closeSync(held);
  }
  // Elsewhere a link to itself takes the place of the path. Reading it fails with a loop of links
  // and not with a missing file, so the code cannot take it for absent.
  renameSync(path, `${path}.held`);
  symlinkSync(path, path);
  return () => {
    // Removes the link itself, after which the original can return to its name.
    rmSync(path);
    renameSync(`${path}.held`, path);
  };
}

test.each(['upload.json', 'progress.json', '.evidence.json', '-of-2.json', 'refused.json'])(
  'an upload is neither sent twice nor forgotten while %s cannot be read',
  async (name) => {
    const matchIds = storeMatches(store, 4);
    const findings = ['$.matches[3]: is another'];
    // The conflict refuses the fourth match, which writes the refusals. The other three go into a
    // second bundle, whose manifest passes before the connection drops. One run thus leaves every
    // file that the cases hold, and the second bundle is part 2 of 2, hence the ending
    // "-of-2.json".
    intake.faults.push({ status: 409, body: { error: 'conflict', findings } }, null, 'drop');
    expect(await open().uploader.run('manual')).toMatchObject({ state: 'error', staged: 1, refused: 1 });
    const files = readdirSync(join(store.dataDir, 'uploads'), { recursive: true, encoding: 'utf8' });
    const release = hold(join(store.dataDir, 'uploads', files.find((file) => file.endsWith(name))!));
    const message = { code: 'upload.stopped.failed' };
    // The run has to fail here. Taking the file for missing could send a bundle twice or bring the
    // refused match back.
    expect(await open().uploader.run('manual')).toMatchObject({ state: 'error', message });
    release();
    expect(await open().uploader.run('manual')).toMatchObject({ state: 'up-to-date', refused: 1 });
    expect(intake.matchIds()).toEqual(matchIds.slice(0, 3));
    expect(kinds()).toEqual(['upload']);
  },
);

test('sharing is off although files cannot be read, and what may have left is listed once they can', async () => {
  const matchIds = storeMatches(store, 3);
  intake.faults.push(null, 'drop');
  await open().uploader.run('manual');
  const uploads = join(store.dataDir, 'uploads');
  const startOff = async () => {
    const { uploader } = open({ sharing: () => false });
    uploader.start();
    await uploader.sharingChanged(false);
    expect(uploader.status()).toMatchObject({ state: 'off', sharing: false });
    await uploader.stop();
  };
  // Both paths are worked out before the first is held, because the uploads cannot be listed while
  // their folder is.
  for (const path of [join(uploads, staged()[0]!, 'progress.json'), uploads]) {
    const release = hold(path);
    await startOff();
    release();
    // Sharing is off, but nothing is listed yet: what cannot be read now may be readable at a
    // later start.
    expect(kinds()).toEqual([]);
  }
  // Unlike a held file, a damaged one will not get better. The upload is then treated as one that
  // may have left, so it is listed and removed.
  writeFileSync(join(uploads, staged()[0]!, 'progress.json'), 'damaged');
  await startOff();
  expect(store.listShares()).toMatchObject([{ note: 'upload-unconfirmed', matchIds }]);
  expect(staged()).toEqual([]);
});

test.each<[string, (Fault | null)[], (Fault | null)[]]>([
  ['was never sent', [{ status: 500 }], []],
  ['did not arrive', [null, 'drop'], []],
  ['the intake has forgotten', [null, 'drop'], [{ status: 404, body: { error: 'unknown-bundle' } }]],
])('an upload that %s is made anew after a week', async (_, then, now) => {
  const matchIds = storeMatches(store, 3);
  intake.faults.push(...then);
  await open().uploader.run('manual');
  // Queued after the first run has used up its own faults, so these meet the requests of the run a
  // week later.
  intake.faults.push(...now);
  const [old] = staged();
  // One second past seven days, so that the upload is just over the limit.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 7 * DAY + 1000 });
  const { uploader, logged } = open();
  expect(await uploader.run('manual')).toMatchObject({ state: 'up-to-date' });
  expect(logged[0]).toBe('upload.expired');
  expect(intake.matchIds()).toEqual(matchIds);
  // The folder of an upload carries the hash of its bundle, so another hash shows that the bundle
  // was built again and not merely resent.
  expect(store.listShares()[0]!.bundleSha256).not.toBe(old);
});

test('a run without uploads says why', () => {
  const launch = { captureAllowed: true, allowUpload: false, intake: null };
  // Holds just the fields that the function is given to judge by, hence the cast.
  const host = { packaged: false, launch, source: { kind: 'pipeline' } } as UploadHost;
  const code = (changes: object) => uploadUnavailableReason({ ...host, ...changes })?.code;
  // Changes replace whole fields of the host, so the launch has to be repeated with its other
  // values.
  const smoke = { launch: { ...launch, captureAllowed: false } };
  // This host matches several reasons at once and shows their order: the fixture comes before the
  // smoke run, and that before development. A packaged app, or a launch that allows uploads, has
  // no reason at all.
  expect(code({ ...smoke, source: { kind: 'fixture' } })).toBe('upload.unavailable.fixture');
  expect(code(smoke)).toBe('upload.unavailable.smoke');
  expect(code({})).toBe('upload.unavailable.development');
  expect(code({ packaged: true })).toBeUndefined();
  expect(code({ launch: { ...launch, allowUpload: true } })).toBeUndefined();
});
