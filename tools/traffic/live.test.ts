import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { playLive, playScenario } from './index.ts';

const PORT = 9380;

test('a running capture sees the frames as they were played', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'live-'));
  const path = join(folder, 'live.pcapng');
  const filter = `tcp portrange ${PORT}-${PORT + 2}`;
  const dumpcap = spawn('dumpcap', ['-i', 'lo', '-f', filter, '-w', path], {
    stdio: ['ignore', 'ignore', 'pipe'],
  });
  // It names its file once it captures.
  for await (const text of dumpcap.stderr.iterator({ destroyOnReturn: false })) {
    if (String(text).includes('File:')) break;
  }
  dumpcap.stderr.resume();

  const played = playScenario('reconnect', { start: Date.now() });
  const places: number[] = [];
  await playLive(played, {
    port: PORT,
    speed: Number.POSITIVE_INFINITY,
    before: (frame) => void places.push(played.frames.indexOf(frame)),
  });
  expect(places).toEqual(played.frames.map((_, place) => place));
  // The kernel hands packets on a moment later.
  await new Promise((resolve) => setTimeout(resolve, 300));
  dumpcap.kill('SIGINT');
  await once(dumpcap, 'exit');

  const fields = ['-T', 'fields', '-e', 'tcp.srcport', '-e', 'tcp.payload'];
  const { stdout } = spawnSync('tshark', ['-r', path, '-Y', 'tcp.len > 0', ...fields], { encoding: 'utf8' });
  const seen = stdout
    .trim()
    .split('\n')
    .map((line) => line.split('\t')[1])
    .join('');
  expect(seen === played.frames.map(({ bytes }) => Buffer.from(bytes).toString('hex')).join('')).toBe(true);
  rmSync(folder, { recursive: true });
});
