/*
 * Follows the record of a running child from its writing to its removal. `check` runs the real
 * decision on a record file in a fresh temporary folder, but with a made-up process list and a
 * `kill` that only notes its arguments, so no real process is touched. What matters in each case
 * is whether the process was killed, what was reported and whether the record was kept for another
 * try.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { CommandResult } from '@orvane/base';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { clearChildPid, endLeftoverDumpcap, type LeftoverEnv, writeChildPid } from './leftover.ts';

const COMMAND = '/usr/bin/dumpcap -i en0 -w -';
/**
 * A listed parent of 50 means that the owner still lives; the orphans below have parent 1.
 */
const RECORD = { pid: 77, ownerPid: 50, command: COMMAND, startedAt: '2026-10-22T19:00:00.000Z' };

let dir: string;
let path: string;
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'leftover-'));
  path = join(dir, 'dumpcap.pid');
});
afterEach(() => rmSync(dir, { recursive: true, force: true }));

/** The check of the standing record, where the process list answers so; and whom it killed. */
async function check(listing: Partial<CommandResult>, more: Partial<LeftoverEnv> = {}) {
  const killed: unknown[] = [];
  const result = await endLeftoverDumpcap(path, {
    platform: 'linux',
    run: async () => ({
      code: 0,
      signal: null,
      stdout: '',
      stderr: '',
      timedOut: false,
      error: null,
      ...listing,
    }),
    kill: (...args) => killed.push(args),
    ...more,
  });
  return { result, killed, kept: existsSync(path) };
}

/**
 * The code has to be a property of the error, because `ESRCH` is told from other failures by it
 * and not by the message.
 */
const refusal = (code: string) => () => {
  throw Object.assign(new Error(`kill ${code}`), { code });
};
const told = (ended: boolean, error: string | null) => ({ pid: 77, command: COMMAND, ended, error });

test('a capture whose application is gone is killed', async () => {
  writeChildPid(path, RECORD);
  expect(readFileSync(path, 'utf8')).toBe(
    `{"pid":77,"ownerPid":50,"command":"${COMMAND}","startedAt":"2026-10-22T19:00:00.000Z"}\n`,
  );
  // The spaces around the line are dropped before the commands are compared. Parent 1 is not owner
  // 50, so process 77 is killed.
  expect(await check({ stdout: `    1 ${COMMAND}  \n` })).toEqual({
    result: told(true, null),
    killed: [[77, 'SIGKILL']],
    kept: false,
  });
});

// Code 1 with nothing on stderr means that no such process exists. A different command means that
// the number now belongs to another program. Both make the record useless, while a living owner
// still needs it.
test.each([
  ['gone', { code: 1 }, false],
  ['another program', { stdout: '1 /usr/bin/vi\n' }, false],
  ['still its owner’s', { stdout: `   50 ${COMMAND}\n` }, true],
])('a recorded process that is %s is left alone', async (_, listing, kept) => {
  writeChildPid(path, RECORD);
  expect(await check(listing)).toEqual({ result: null, killed: [], kept });
});

// The same code 1 counts as trouble once stderr says something. Its first line that is not blank
// is taken, without its full stop, since the report adds one.
test.each([
  [{ code: null, error: 'spawn ps ENOENT' }, 'spawn ps ENOENT'],
  [{ code: null, timedOut: true }, 'timed out'],
  [{ code: 1, stderr: '\nps: no such option.\nusage' }, 'ps: no such option'],
  [{ code: null, signal: 'SIGSEGV' }, 'signal SIGSEGV'],
])('a process list that answers %j is reported, and tried again next time', async (listing, trouble) => {
  writeChildPid(path, RECORD);
  const result = told(false, `ps could not check it: ${trouble}.`);
  expect(await check(listing)).toEqual({ result, killed: [], kept: true });
});

test('a kill that fails is reported unless the process was gone already', async () => {
  writeChildPid(path, RECORD);
  const orphan = { stdout: `1 ${COMMAND}` };
  // The refused kill must come first: it leaves the record that the second check reads. `ESRCH`
  // means that the process ended between listing and kill, which counts as ended.
  expect(await check(orphan, { kill: refusal('EPERM') })).toMatchObject({
    result: told(false, 'kill EPERM'),
    kept: true,
  });
  expect(await check(orphan, { kill: refusal('ESRCH') })).toMatchObject({
    result: told(true, null),
    kept: false,
  });
});

test('what is no record is removed, except on Windows, where there is none', async () => {
  const records = [
    '{"pid":0}',
    'no JSON',
    '[]',
    'null',
    JSON.stringify({ ...RECORD, pid: 1.5 }),
    JSON.stringify({ ...RECORD, command: '' }),
  ];
  for (const text of records) {
    writeFileSync(path, text);
    // Windows goes first because the second check removes the file. There the listing would match,
    // yet a bad record is dropped before it is asked for.
    expect(await check({}, { platform: 'win32' })).toMatchObject({ result: null, kept: true });
    expect(await check({ stdout: `1 ${COMMAND}` })).toEqual({ result: null, killed: [], kept: false });
  }
});

// Process 76 does not match the recorded 77, so the late exit of one child cannot remove the
// record of another.
test('a child’s exit clears its own record only', () => {
  writeChildPid(path, RECORD);
  clearChildPid(path, 76);
  expect(existsSync(path)).toBe(true);
  clearChildPid(path, 77);
  expect(existsSync(path)).toBe(false);
});
