// The real capture program on the loopback adapter. Each test listens to a port of its own, deaf to all others.

import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { type AddressInfo, connect, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { runCommand } from '@orvane/base';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { needsRoot } from '../../../test/this-computer.ts';
import { listInterfaces } from './adapters.ts';
import { discoverDumpcap } from './discover.ts';
import { endLeftoverDumpcap, readChildPid } from './leftover.ts';
import { preflight } from './preflight.ts';
import { createDumpcapProbe } from './probe.ts';
import { DumpcapSupervisor } from './supervisor.ts';
import type { DumpcapInterface } from './types.ts';

/**
 * Reading and dropping the data lets each connection reach its end; otherwise it would stay open
 * and hold up the closing of the server.
 */
const server = createServer((socket) => socket.on('error', () => {}).resume());
let dir: string;
let captureFilter: string;
let dumpcapPath: string;
let loopback: DumpcapInterface;

beforeAll(async () => {
  dir = mkdtempSync(join(tmpdir(), 'live-'));
  // Port 0 lets the system pick a free port, which is known only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  captureFilter = `tcp port ${(server.address() as AddressInfo).port}`;
});
beforeEach(async () => {
  needsRoot();
  // Throws here when Dumpcap is not found. A missing loopback adapter shows only where `loopback`
  // is first used.
  dumpcapPath = (await discoverDumpcap()).found!.path;
  loopback = (await listInterfaces(dumpcapPath)).find(({ kind }) => kind === 'loopback')!;
});
afterAll(() => {
  server.close();
  rmSync(dir, { recursive: true, force: true });
});

/** Sends a text over the loopback adapter. */
function say(text: string): void {
  // The handshake of the connection matches the filter too, so packets flow even before the text.
  connect((server.address() as AddressInfo).port, '127.0.0.1')
    .on('error', () => {})
    .end(text);
}

test('a capture goes on after its program was killed, and ends in peace', async ({ onTestFinished }) => {
  const supervisor = new DumpcapSupervisor({
    dumpcapPath,
    interfaceId: loopback.name,
    logPath: join(dir, 'capture.log'),
    captureFilter,
    restart: { initialDelayMs: 20 },
  });
  // Runs even when an expectation fails, so that no capture outlives the test.
  onTestFinished(async () => void (await supervisor.stop()));
  await supervisor.start();
  const record = join(dir, 'dumpcap.pid');
  expect(readChildPid(record)?.pid).toBe(supervisor.status().pid);

  // Indexed by generation, which starts at 1, so the first entry stays empty.
  const streams = ['', '', ''];
  for await (const chunk of supervisor.bytes()) {
    const child = supervisor.deliveringGeneration;
    // The first chunk shows that this child has begun to write. Words sent earlier could fall into
    // the gap between two children.
    if (streams[child] === '') say(`words for child ${child}`);
    // Latin-1 turns each byte into one character, so binary data survives and words split over two
    // chunks are still found.
    streams[child] += Buffer.from(chunk).toString('latin1');
    if (!streams[child]!.includes(`words for child ${child}`)) continue;
    if (child === 2) break;
    const { pid, restarts } = supervisor.status();
    // More chunks of child 1 may arrive after the kill. Once a restart is counted, the guard keeps
    // them from killing its successor.
    if (pid !== null && restarts === 0) process.kill(pid, 'SIGKILL');
  }
  // Each child starts a pcapng stream of its own, and these are the four bytes that open one.
  expect(streams.slice(1).map((stream) => stream.slice(0, 4))).toEqual(['\n\r\r\n', '\n\r\r\n']);
  expect(await supervisor.stop()).toMatchObject({ graceful: true, escalation: 'sigint', exit: { code: 0 } });
  expect(supervisor.status().restarts).toBe(1);
  expect(existsSync(record)).toBe(false);
});

test('a probe tells traffic, silence and a missing adapter apart', async () => {
  const { signal } = new AbortController();
  const probe = createDumpcapProbe({ dumpcapPath, captureFilter });
  // Both probes share the adapter and the talk, so only the filter can explain the silence of this
  // one.
  const silent = createDumpcapProbe({ dumpcapPath, captureFilter: 'tcp port 1', timeoutMs: 1_000 });
  // Repeats because nobody knows when the probe begins to listen; a single message could pass too
  // early.
  const talk = setInterval(say, 50, 'hello');
  try {
    expect(await Promise.all([probe(loopback, signal), silent(loopback, signal)])).toEqual([true, false]);
  } finally {
    clearInterval(talk);
  }
  await expect(probe({ ...loopback, name: 'nosuch' }, signal)).rejects.toThrow(
    /^Dumpcap could not capture on nosuch \(exit \d+: .+\)\.$/,
  );
});

test('the check before a capture sees that a user may not capture', async () => {
  // Puts `setpriv` before each command of the check. Without options it changes nothing, which
  // gives the first report as the control.
  const report = async (...as: string[]) =>
    (await preflight({ run: (program, args, ms) => runCommand('setpriv', [...as, program, ...args], ms) }))
      .checks;
  const access = { id: 'capture-access', ok: true };
  expect(await report()).toContainEqual(expect.objectContaining(access));
  // The groups are dropped as well, since membership in one could still grant the right to
  // capture.
  const nobody = await report('--reuid=65534', '--regid=65534', '--clear-groups');
  expect(nobody).toContainEqual(expect.objectContaining({ ...access, ok: false }));
});

test('a capture that outlived its killed application is ended', async () => {
  const logPath = join(dir, 'killed.log');
  const pidPath = join(dir, 'killed.pid');
  const options = { dumpcapPath, interfaceId: loopback.name, logPath, pidPath, captureFilter: 'tcp port 1' };
  // A process of its own can be killed without ending the test. The module is imported by its full
  // URL because an inline script has no file to resolve a relative path from.
  const application = `
    const { DumpcapSupervisor } = await import(${JSON.stringify(new URL('supervisor.ts', import.meta.url).href)});
    const supervisor = new DumpcapSupervisor(${JSON.stringify(options)});
    await supervisor.start();
    for await (const chunk of supervisor.bytes()) console.log('capturing');`;
  const owner = spawn(process.execPath, ['--input-type=module', '-e', application], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  await once(owner.stdout, 'data');
  // The owner still lives, so the record must survive this check; the next line reads it.
  expect(await endLeftoverDumpcap(pidPath)).toBeNull();
  const { pid, command } = readChildPid(pidPath)!;

  owner.kill('SIGKILL');
  // Until the owner is gone, the child still has it as parent and would be left alone.
  await once(owner, 'exit');
  // The filter lets no packet through, so the child writes nothing and does not notice that its
  // reader is gone.
  expect(processState(pid)).toMatch(/^[RSD]/);
  expect(await endLeftoverDumpcap(pidPath)).toEqual({ pid, command, ended: true, error: null });
  expect(existsSync(pidPath)).toBe(false);
  // The kill takes effect a little later, and a dead process stays listed as `Z` until its new
  // parent collects it.
  await expect.poll(() => processState(pid)).toMatch(/^(Z.*)?$/);
});

/** The state letters of the process list; nothing for a process that is gone. */
function processState(pid: number): string {
  try {
    // `ps` exits with an error for an unknown process, which makes this call throw.
    return execFileSync('ps', ['-o', 'stat=', '-p', String(pid)], { encoding: 'utf8' }).trim();
  } catch {
    return '';
  }
}
