/*
 * Plays a scenario over loopback sockets while dumpcap records it, then compares the payloads that
 * tshark reads back with the frames that were played. The capture has to be running before the
 * first frame is sent, and dumpcap has to be finished before tshark opens the file.
 */
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { needsRoot } from '../../test/this-computer.ts';
import { PLAYED_HERE, playLive } from './live.ts';
import { playScenario } from './scenarios.ts';

test('a running capture sees the frames as they were played', async () => {
  needsRoot();
  const folder = mkdtempSync(join(tmpdir(), 'live-'));
  const path = join(folder, 'live.pcapng');
  const dumpcap = spawn('dumpcap', ['-i', 'lo', '-f', PLAYED_HERE, '-w', path], { stdio: 'ignore' });
  // Dumpcap writes the capture's header once it has begun to capture.
  await expect.poll(() => statSync(path).size).toBeGreaterThan(0);

  const played = playScenario('reconnect', { start: Date.now() });
  const places: number[] = [];
  await playLive(played, {
    before: (frame) => void places.push(played.frames.indexOf(frame)),
  });
  // The callback runs once for each frame and in order, even for a frame that playLive then does
  // not send.
  expect(places).toEqual(played.frames.map((_, place) => place));
  // The kernel hands packets on when it has time, in their order.
  const last = played.frames.at(-1)!.bytes.slice(-1000);
  // A long frame may be spread over several packets, with headers between its parts in the file,
  // so only its tail is looked for.
  await expect.poll(() => readFileSync(path).includes(last)).toBe(true);
  // SIGINT lets dumpcap end the capture in an orderly way, and waiting for its close keeps tshark
  // from reading a file still being written.
  dumpcap.kill('SIGINT');
  await once(dumpcap, 'close');

  const fields = ['-T', 'fields', '-e', 'tcp.srcport', '-e', 'tcp.payload'];
  // A busy computer sends a segment again now and then.
  const firstTime = 'tcp.len > 0 && !tcp.analysis.retransmission && !tcp.analysis.spurious_retransmission';
  const { stdout } = spawnSync('tshark', ['-r', path, '-Y', firstTime, ...fields], { encoding: 'utf8' });
  // Joining the payloads of all connections in capture order works because playLive waits until
  // one frame has fully arrived before it writes the next.
  const seen = stdout
    .trim()
    .split('\n')
    .map((line) => line.split('\t')[1])
    .join('');
  // Comparing to a boolean keeps a failure from printing two very long hex strings. Equality also
  // needs a scenario without frames whose captured is false, since those are never sent.
  expect(seen === played.frames.map(({ bytes }) => Buffer.from(bytes).toString('hex')).join('')).toBe(true);
  rmSync(folder, { recursive: true });
});
