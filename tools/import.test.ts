/*
 * Runs the import command as a process of its own and checks its exit status, its output and what
 * it leaves in the data folder. Tests on samples and capture files go through run, which blocks
 * until the command has ended. The live tests go through startCapture instead, which leaves the
 * command running while the test plays traffic to it. Histories lie in one temporary folder, where
 * a test that needs an empty one takes a subfolder.
 */
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as wait } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { CosmoStore } from '@orvane/cosmo';
import { DATABASE_FILE, openDriver, Store } from '@orvane/store';
import { afterAll, beforeEach, describe, expect, test } from 'vitest';
import { claimInstance } from '../src/main/shell/single-instance.ts';
import { damaged } from '../test/damaged-files.ts';
import { needs, needsRoot } from '../test/this-computer.ts';
import { writeCapture } from './traffic/capture.ts';
import { hearingOnlyThis } from './traffic/deaf-dumpcap.ts';
import { playEvening } from './traffic/evening.ts';
import { playLive } from './traffic/live.ts';
import { playScenario } from './traffic/scenarios.ts';

const SCRIPT = fileURLToPath(new URL('import.ts', import.meta.url));
/**
 * Shared by the whole file: what one run without its own --data-dir stores here, the next such run
 * finds again.
 */
const dataDir = mkdtempSync(join(tmpdir(), 'import-'));
afterAll(() => rmSync(dataDir, { recursive: true }));

/**
 * A test may pass a second --data-dir, which then counts instead of the one given here. UTC keeps
 * printed times the same on every computer, such as the 20:30 in the first test.
 */
function run(...args: string[]) {
  const options = { encoding: 'utf8', env: { ...process.env, TZ: 'UTC' } } as const;
  return spawnSync(process.execPath, [SCRIPT, `--data-dir=${dataDir}`, ...args], options);
}

test('the sample evening is told match by match, for people and for programs', () => {
  const first = run();
  expect(first.status).toBe(0);
  // The first two lines are skipped; the next four tell of the first match.
  const [, , headline, own, other, outcome] = first.stdout.split('\n');
  expect(headline).toMatch(/^2026-11-18 20:30 {2}won {2}rating \d+ → \d+ \(\+\d+\) {2}against \w+ \(\d+\)$/);
  expect(own).toMatch(/^ {2}You +\w+(, [\w ()]+){3}; without \w+/);
  expect(other).toMatch(/^ {2}\w+ +\w+(, [\w ()]+){3}; without \w+/);
  expect(outcome).toBe('  stored');

  // The same folder is read into again, so all five matches are already there. With --json, each
  // line is a value of its own.
  const again = run('--json')
    .stdout.trim()
    .split('\n')
    .map((line) => JSON.parse(line));
  // pop also takes the result off the list, so that only the lines of the matches are left for the
  // comparison of ids below.
  const result = again.pop();
  expect(result.matches).toHaveLength(5);
  expect(again.map(({ matchId }) => ({ matchId, status: 'duplicate' }))).toEqual(result.matches);
});

test.each([
  [true, /^1 Cosmo Gate attempt read: 1 new or updated\.$/m, 1],
  [false, /^1 Cosmo Gate attempt read but not kept: .* is off in Settings\.$/m, 0],
])('boss attempts are kept when the player wants that (%s), and told of', (recording, words, kept) => {
  const folder = join(dataDir, `attempts-${recording}`);
  // Opening the history first yields the identity key that CosmoStore needs for the same folder.
  const store = Store.open({ dataDir: folder });
  const { identityKey } = store;
  store.close();
  const attempts = CosmoStore.open({ dataDir: folder, identityKey });
  attempts.setSettings({ sectionEnabled: true, recording });
  attempts.close();
  expect(run(`--data-dir=${folder}`).stdout).toMatch(words);
  const after = CosmoStore.open({ dataDir: folder, identityKey });
  // Counted in the store itself, since the printed words alone would not prove that an attempt was
  // kept or left out.
  expect(after.attemptCount()).toBe(kept);
  after.close();
});

test('a match before which no rating was seen has no change, also when the rating after it was', () => {
  const played = playEvening({ activities: [{ kind: 'match' }, { kind: 'match' }] });
  // find returns the first such packet only, so the rating is missing before the first match and
  // there again before the second.
  played.frames.find(({ packetId }) => packetId === 1673)!.captured = false;
  const path = join(dataDir, 'late.pcapng');
  writeCapture(played, path);
  const lines = run(`--data-dir=${join(dataDir, 'late')}`, path).stdout.split('\n');
  // A headline without a change in brackets gives undefined. The minus sign is the typographic
  // one, here and in the expectation, not a hyphen.
  const changes = lines
    .filter((line) => line.includes('against'))
    .map((line) => /\(([+−]\d+)\)/.exec(line)?.[1]);
  const [, second] = played.matches;
  // The second match has to be a lost one: a fall from 1500 to 1480 would be expected as −20.
  expect(changes).toEqual([undefined, `−${second!.ratingBefore - second!.ratingAfter}`]);
});

test('a crafted name neither fills the terminal nor commands it', () => {
  const path = join(dataDir, 'long-name.pcapng');
  // The name starts with the terminal sequence that clears the screen and a character that turns
  // the writing direction, followed by 32,000 letters.
  const opponentName = `\u001b[2J\u202e${'X'.repeat(32_000)}`;
  writeCapture(playEvening({ activities: [{ kind: 'match', finish: 'unfinished', opponentName }] }), path);
  const { stdout } = run(`--data-dir=${join(dataDir, 'long-name')}`, path);
  // Once in what is told of the match, and once in the warning that it has no end.
  expect(stdout.match(/against ␛\[2J\ufffdX{50,60}…/g)).toHaveLength(2);
  // The double negation matches any control character but the line break. The output may hold none
  // of these, nor more than 60 X in a row.
  expect(stdout).not.toMatch(/[^\P{Cc}\n]|X{61}/u);
});

test('a file that was not read whole makes the command fail', () => {
  // Status 1 stands for a reading that failed, status 2 below for arguments that do not go
  // together.
  const { status, stdout } = run(join(dataDir, 'missing.pcapng'));
  expect([status, stdout]).toEqual([1, expect.stringMatching(/:\n\n! The file could not be read: ENOENT/)]);
  expect(run('--live=lo', 'and-a-file').status).toBe(2);
});

test('no history comes to lie among the sources', () => {
  needs('git');
  // The command inherits the working directory of the tests, so this relative path leads into the
  // sources only if they are started at the root of the project.
  const { status, stderr } = run('--data-dir=tools/history');
  expect([status, stderr]).toEqual([2, expect.stringContaining('your matches could end up in a commit')]);
  // As a shell writes it for a variable that is not set.
  expect(run('--data-dir=').stdout).toMatch(/kept in \S*orvane-sample-/);
});

test('one line tells why the data folder cannot be used', () => {
  // In this test, damaged is a folder and hides the imported function of that name.
  const [busy, damaged, locked, file] = ['busy', 'damaged', 'locked', 'file'].map((name) =>
    join(dataDir, name),
  ) as [string, string, string, string];
  // Both folders need a real database first: one to be overwritten, the other to be locked.
  for (const folder of [damaged, locked]) Store.open({ dataDir: folder }).close();
  writeFileSync(join(damaged, DATABASE_FILE), 'no database');
  writeFileSync(file, '');
  // Claims the folder from this process, as a running application would, and must hold until the
  // command has been run on it.
  const claim = claimInstance(busy, () => {});
  const lock = openDriver(join(locked, DATABASE_FILE));
  // BEGIN EXCLUSIVE takes the lock at once, and the locking mode keeps it until the connection is
  // closed.
  lock.exec('PRAGMA locking_mode = EXCLUSIVE; BEGIN EXCLUSIVE');
  // The outcomes are only collected here and compared after the lock and the claim are given up,
  // so a failed expectation leaves neither behind.
  const outcomes = [busy, damaged, locked, file].map((folder) => {
    const { status, stdout, stderr } = run(`--data-dir=${folder}`);
    return [status, stdout, stderr];
  });
  lock.close();
  if (claim.state === 'first') claim.release();
  expect(outcomes).toEqual([
    [1, '', expect.stringMatching(/^Orvane is at work in .*\. Close it first.*\n$/)],
    [1, '', expect.stringMatching(/^Could not open .*: orvane\.sqlite is damaged\. .*\n$/)],
    [1, '', expect.stringMatching(/^Could not open .*: Another program has locked the database\. .*\n$/)],
    [1, '', expect.stringMatching(/^Could not open .*: There is no such folder.*\n$/)],
  ]);
});

/** Runs the command as if files of the application were broken. */
const runWithBroken = (files: RegExp) =>
  spawnSync(process.execPath, [...damaged(files), SCRIPT], { encoding: 'utf8' });

test('a broken file of the application costs what is read with it, and no more', () => {
  // Without the protocol nothing can be read, so the command ends with status 1 and an empty
  // standard output.
  const protocol = runWithBroken(/protocol\/schema\.json$/);
  expect([protocol.status, protocol.stdout]).toEqual([1, '']);
  expect(protocol.stderr).toMatch(/^Orvane's own files are damaged or missing; install Orvane again\. .*\n$/);

  // Without these two files the matches are still read and stored; the warnings are compared in
  // the order in which they are printed.
  const { status, stdout } = runWithBroken(/(units|stats\/data\/catalog)\.json$/);
  expect([status, stdout.match(/^! Matches are \w+ without|^! The names of/gm)]).toEqual([
    0,
    ['! The names of', '! Matches are stored without', '! Matches are read without'],
  ]);
  // Numbers take the place of the names that are missing, as in "#12, #7".
  expect(stdout).toMatch(/^ {2}You +#\d+(, #\d+){3}; without #\d+\n.*\n {2}stored$/m);
  expect(stdout).toContain('5 matches stored.');
});

/** Records the game from this computer's own network. */
async function startCapture(name: string) {
  const folder = join(dataDir, name);
  // spawn, unlike spawnSync, lets the test go on and play traffic meanwhile. PATH decides which
  // dumpcap the command finds; Node itself is started by its full path.
  const capture = spawn(process.execPath, [SCRIPT, '--live=lo', `--data-dir=${folder}`], {
    stdio: ['ignore', 'pipe', 'pipe'],
    env: { ...process.env, PATH: hearingOnlyThis(join(dataDir, 'bin')) },
  });
  // Listening starts at once, so an early exit is not missed. The promise gives the exit code and
  // the signal, and can be awaited repeatedly.
  const ended = once(capture, 'exit');
  // One iterator serves the whole test, so lines are handed out in order, also those printed
  // before anyone asks.
  const lines = createInterface({ input: capture.stdout })[Symbol.asyncIterator]();
  // Skips empty lines, and throws at the end of the output so that a test fails instead of
  // waiting.
  const line = async (): Promise<string> => {
    const { value, done } = await lines.next();
    if (done) throw new Error('The capture has ended');
    return value || line();
  };
  const logged = (file: string, text: string) =>
    expect.poll(() => readFileSync(join(folder, 'logs', file), 'utf8')).toContain(text);
  // Kills dumpcap, not the command. The id is read anew at each call, as a restarted dumpcap has
  // another one.
  const killProgram = () => {
    const { pid } = JSON.parse(readFileSync(join(folder, 'logs/dumpcap.pid'), 'utf8'));
    process.kill(pid, 'SIGKILL');
  };
  // Traffic played too early would go unheard, so this waits for the command's word and then for
  // dumpcap's own log.
  while (!(await line()).startsWith('Recording'));
  await logged('dumpcap.log', 'File: -');
  return { folder, capture, ended, line, logged, killProgram };
}

describe('a live capture', () => {
  beforeEach(needsRoot);

  test('tells when it is interrupted and goes on, and of a match that it cannot store', async () => {
    const { capture, ended, line, killProgram } = await startCapture('told');
    killProgram();
    expect(await line()).toBe('! Dumpcap exited (signal SIGKILL); restarting in 1 s.');
    expect(await line()).toBe('Recording goes on.');

    // Only the packets at the start and the end of a match have its id.
    const nameless = playScenario('match', { seed: 3, start: Date.now() });
    // Sets the mark on every frame: false for these two packets, true for the rest.
    for (const frame of nameless.frames) frame.captured = ![1609, 612].includes(frame.packetId);
    const told = line();
    await playLive(nameless);
    expect(await told).toMatch(/^! .* not stored: no match id could be read/);
    capture.kill('SIGINT');
    expect(await ended).toEqual([0, null]);
  });

  test('tells once of each match that waits for the history', async () => {
    const { folder, capture, ended, line } = await startCapture('waiting');
    const history = openDriver(join(folder, DATABASE_FILE));
    // The trigger is kept in the database file, so it also refuses what the command inserts over
    // its own connection, while the database can still be opened and read.
    history.exec(`CREATE TRIGGER refuse BEFORE INSERT ON matches BEGIN SELECT RAISE(FAIL, 'full'); END`);
    history.close();
    // If the first match were told of again during the wait, the second round would read that line
    // and fail.
    for (const seed of [1, 2]) {
      const played = playScenario('match', { seed, start: Date.now() });
      await playLive(played);
      expect(await line()).toContain(`! Match ${played.matches[0]!.matchId} could not be stored`);
      // By then, the capture has reported its status again.
      await wait(600);
    }
    // Matches still waiting at the end give status 1, whereas the match without an id above leaves
    // it at 0.
    capture.kill('SIGINT');
    expect(await ended).toEqual([1, null]);
  });

  test.each<[string, (capture: Awaited<ReturnType<typeof startCapture>>) => void]>([
    ['its terminal is closed', ({ capture }) => capture.kill('SIGHUP')],
    // The command notices this as soon as it has something to print.
    ['nobody reads on what it prints', ({ killProgram }) => killProgram()],
  ])('stores the match in play when %s', async (when, end) => {
    // Here run is the started capture and hides the function of that name.
    const run = await startCapture(when);
    const { folder, capture, ended, logged } = run;
    const played = playScenario('match', { start: Date.now() });
    // The shift halves and rounds down: of 9 frames, this is the one at index 4.
    const half = played.frames[played.frames.length >> 1];
    await playLive(played, {
      before: async (frame) => {
        if (frame !== half) return;
        // Ending before the command has noticed the match would leave it nothing to store.
        await logged('pipeline.jsonl', `"in-battle","matchId":"${played.matches[0]!.matchId}"`);
        // Both pipes are closed in either case. When dumpcap is killed after that, the message
        // about its restart meets a closed pipe.
        capture.stdout.destroy();
        capture.stderr.destroy();
        end(run);
        // Holds the traffic back until the command is gone, so the match is stored from its first
        // half alone.
        await ended;
      },
    });
    expect(await ended).toEqual([0, null]);
    // The file with dumpcap's process id has to be gone once the command has ended.
    expect(existsSync(join(folder, 'logs/dumpcap.pid'))).toBe(false);
    const history = openDriver(join(folder, DATABASE_FILE));
    const ids = history.prepare<{ match_id: bigint }>('SELECT match_id FROM matches').all();
    history.close();
    expect(ids).toEqual([{ match_id: played.matches[0]!.matchId }]);
  });
});
