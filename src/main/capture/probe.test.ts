/*
 * Tests the packet counter on capture bytes built by hand, and the probe on small scripts that run
 * as child processes in place of the capture program. Each script lives in a temporary folder made
 * for its test. The probe's answer tells how it settled, and the recorded children tell whether
 * and by which signal their process was ended.
 */
import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { windowsCannot } from '../../../test/this-computer.ts';
import { parseInterfaceList } from './adapters.ts';
import { countPacketBlocks, createDumpcapProbe, type ProbeOptions, probeFailure } from './probe.ts';
import { scriptProgram } from './test-program.ts';

/**
 * The interval keeps the script's process alive, so it ends by a signal and not by itself.
 */
const FOR_EVER = 'setInterval(() => {}, 1000);';
const [adapter] = parseInterfaceList('1. en0');

let dir: string;
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'probe-'));
});
afterEach(() => {
  // Restored here and not in the test, so that a failed expectation cannot leave pretended timers
  // to the next one.
  vi.useRealTimers();
  rmSync(dir, { recursive: true, force: true });
});

/** A section header, an interface and one packet of four bytes. */
function capture(little: boolean): Uint8Array {
  const view = new DataView(new ArrayBuffer(28 + 20 + 36));
  // The length stands at both ends of a block. Fields not set stay zero, which the counter does
  // not mind, as it reads only type and length.
  const block = (at: number, type: number, length: number) => {
    view.setUint32(at, type, little);
    view.setUint32(at + 4, length, little);
    view.setUint32(at + length - 4, length, little);
  };
  // This type reads the same in both byte orders, so a section can be recognised before its order
  // is known; the number at offset 8 then tells the order.
  block(0, 0x0a0d0d0a, 28);
  view.setUint32(8, 0x1a2b3c4d, little);
  block(28, 1, 20);
  // 36 bytes are 32 of fixed fields and 4 of packet data.
  block(48, 6, 36);
  return new Uint8Array(view.buffer);
}

/** A probe that runs a script in place of the capture program, and the child that it started. */
function scripted(script: string, options: Partial<ProbeOptions> = {}) {
  const program = scriptProgram(dir, script);
  const children: ChildProcess[] = [];
  const startProcess: ProbeOptions['startProcess'] = (...args) => {
    const child = program.startProcess(...args);
    children.push(child);
    return child;
  };
  // The options come last, so a test can replace anything, the recording starter included.
  return { children, probe: createDumpcapProbe({ ...program, startProcess, ...options }) };
}

const never = new AbortController().signal;

test.each([true, false])('packets are counted in whole blocks (little-endian: %s)', (little) => {
  const bytes = capture(little);
  expect(countPacketBlocks(bytes)).toBe(1);
  // The packet block starts at 48 and needs 36 bytes, so with 83 of 84 present it is not whole and
  // does not count.
  expect(countPacketBlocks(bytes.subarray(0, -1))).toBe(0);
  // The second section has the other byte order, which must be read anew at its header for its
  // packet to be found.
  expect(countPacketBlocks(Buffer.concat([bytes, capture(!little)]))).toBe(2);
  expect(countPacketBlocks(bytes.subarray(0, 9))).toBe(0);
});

test('the first packet ends the probe and its program', async () => {
  writeFileSync(join(dir, 'capture'), capture(true));
  const { probe, children } = scripted(
    `process.stdout.write(require('node:fs').readFileSync(__dirname + '/capture')); ${FOR_EVER}`,
  );
  expect(await probe(adapter!, never)).toBe(true);
  // The first two arguments belong to starting the script. The duration is the default limit of
  // 20,000 ms in seconds.
  expect(children[0]?.spawnargs.slice(2).join(' ')).toBe(
    '-i en0 -f tcp portrange 9300-9400 -p -q -s 0 -B 32 -c 1 -a duration:20 -w -',
  );
  // The script would run on for ever, so this exit shows that the probe ended it once it had its
  // answer.
  expect(await once(children[0]!, 'exit')).toEqual([
    null,
    process.platform === 'win32' ? 'SIGTERM' : 'SIGINT',
  ]);
});

test('a probe that sees nothing ends at the program’s end, at the time limit, or when cancelled', async () => {
  expect(await scripted('').probe(adapter!, never)).toBe(false);

  // The probe gives up after 10 + 10 ms. The platform is set so that the Windows way of ending, a
  // plain kill with SIGTERM, is tested on any system.
  const hung = scripted(FOR_EVER, { timeoutMs: 10, graceMs: 10, platform: 'win32' });
  expect(await hung.probe(adapter!, never)).toBe(false);
  expect(await once(hung.children[0]!, 'exit')).toEqual([null, 'SIGTERM']);

  const cancel = new AbortController();
  const cancelled = scripted(FOR_EVER);
  // The probe runs up to its wait before it returns, so the child is started and the abort is
  // listened for when the next line cancels.
  const probing = cancelled.probe(adapter!, cancel.signal);
  cancel.abort();
  expect(await probing).toBe(false);
  expect(await cancelled.probe(adapter!, cancel.signal)).toBe(false);
  // The second call found the signal already aborted and returned before starting anything.
  expect(cancelled.children).toHaveLength(1);
});

test('a program that ignores the interrupt is killed after two seconds', async () => {
  windowsCannot('interrupt a program');
  // The probe gives up after so much output without a packet.
  const { probe, children } = scripted(
    `process.on('SIGINT', () => {}); process.stdout.write(Buffer.alloc(1048577)); ${FOR_EVER}`,
  );
  // Pretended before the probe starts, so that both its time limit and the later kill timer obey
  // the test. Other timers stay real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  expect(await probe(adapter!, never)).toBe(false);
  vi.advanceTimersByTime(1_999);
  expect(children[0]?.signalCode).toBeNull();
  // Listened for before the last millisecond passes, so that the exit cannot be missed.
  const exit = once(children[0]!, 'exit');
  vi.advanceTimersByTime(1);
  expect(await exit).toEqual([null, 'SIGKILL']);
});

test('a program that fails or cannot start tells the adapter or the path', async () => {
  // The first line only announces the capture, so the second is reported, without its full stop
  // because the message adds its own.
  const failing = scripted(
    "console.error(`Capturing on 'Wi-Fi'\\ndumpcap: permission denied.`); process.exitCode = 1;",
  );
  await expect(failing.probe(adapter!, never)).rejects.toMatchObject({
    code: 'probe-failed',
    message: 'Dumpcap could not capture on en0 (exit 1: dumpcap: permission denied).',
    params: { adapter: 'en0', status: 'exit 1: dumpcap: permission denied' },
  });
  // The real spawn is used here. It reports a missing program through the child's error event and
  // does not throw.
  const missing = createDumpcapProbe({ dumpcapPath: '/nowhere' })(adapter!, never);
  await expect(missing).rejects.toMatchObject({
    code: 'spawn-failed',
    message: 'Dumpcap could not be started at /nowhere: spawn /nowhere ENOENT.',
  });
  const status = (...ending: [number | null, string | null, string]) =>
    probeFailure('en0', ...ending).params?.status;
  const nosuch =
    'Capturing on \'nosuch\'\ndumpcap: There is no device named "nosuch".\n(No such device exists)\n';
  expect(status(1, null, nosuch)).toBe('exit 1: dumpcap: There is no device named "nosuch"');
  // Only an announcement and blank lines were printed, so the status is the bare ending.
  expect(status(null, 'SIGSEGV', 'File: -\n\r\n')).toBe('signal SIGSEGV');
  // One of the two full stops is dropped, and with neither code nor signal the ending is unknown.
  expect(status(null, null, '\rcapturing failed..\n')).toBe('signal unknown: capturing failed.');
});
