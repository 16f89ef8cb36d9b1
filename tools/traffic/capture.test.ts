import { execFileSync, spawnSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, describe, expect, test } from 'vitest';
import { needs } from '../../test/this-computer.ts';
import { captureBytes, writeCapture } from './capture.ts';
import { playScenario } from './scenarios.ts';
import type { CaptureOptions, Played, Sender } from './types.ts';

const folder = mkdtempSync(join(tmpdir(), 'traffic-'));
afterAll(() => rmSync(folder, { recursive: true }));

const CHECKSUMS = ['-o', 'tcp.check_checksum:TRUE', '-o', 'ip.check_checksum:TRUE'];

function tshark(path: string, ...args: string[]): { out: string; complaints: string } {
  needs('tshark');
  const { stdout, stderr } = spawnSync('tshark', ['-r', path, ...args], {
    encoding: 'utf8',
    maxBuffer: 1 << 28,
  });
  return { out: stdout, complaints: stderr.replace(/^Running as user "root".*\n/m, '') };
}

/** Arguments that make tshark follow these connections after its other output. */
const follow = (...streams: number[]) => streams.flatMap((stream) => ['-z', `follow,tcp,raw,${stream}`]);

/** The lines that tshark prints before the followed connections. */
const told = (out: string) => out.slice(0, out.indexOf('\n\n=====')).split('\n');

/** The bytes that tshark put together for each direction of a connection that it followed. */
function followed(out: string, stream: number): Record<Sender, string> {
  const [, connection = ''] = out.split(`\nFilter: tcp.stream eq ${stream}\n`);
  const lines = connection.slice(0, connection.indexOf('\n=====')).split('\n');
  const data = lines.filter((line) => /^\t?[0-9a-f]+$/.test(line));
  return {
    client: data.filter((line) => !line.startsWith('\t')).join(''),
    server: data.flatMap((line) => (line.startsWith('\t') ? [line.slice(1)] : [])).join(''),
  };
}

const sent = ({ frames }: Played, connection: number, from: Sender) =>
  Buffer.concat(
    frames
      .filter((frame) => frame.connection === connection && frame.from === from)
      .map(({ bytes }) => bytes),
  ).toString('hex');

describe('a written capture is read by others as it was played', () => {
  const played = playScenario('arena-end', { seed: 2 });

  test.each<[name: string, options: CaptureOptions]>([
    ['plain.pcapng', {}],
    ['rough.pcapng', { ipv6: true, sequenceWrap: true, reorder: 0.1, repeat: 0.1 }],
    ['classic.pcap', { format: 'pcap', link: 'null', sequenceWrap: true }],
    ['nanoseconds.pcap', { format: 'pcap-ns', link: 'raw', ipv6: true }],
  ])('%s', (name, options) => {
    const path = join(folder, name);
    writeCapture(played, path, options);
    const fields = [
      '-T',
      'fields',
      '-e',
      'tcp.checksum.status',
      '-e',
      'ip.checksum.status',
      '-e',
      '_ws.malformed',
    ];
    const { out, complaints } = tshark(
      path,
      ...CHECKSUMS,
      ...fields,
      ...follow(...played.connections.keys()),
    );
    expect(complaints).toBe('');
    expect(new Set(told(out))).toEqual(new Set([options.ipv6 === true ? '1\t\t' : '1\t1\t']));
    played.connections.forEach((_, connection) => {
      const { client, server } = followed(out, connection);
      expect(client === sent(played, connection, 'client')).toBe(true);
      expect(server === sent(played, connection, 'server')).toBe(true);
    });
  });
});

test('times are those of the play', () => {
  const played = playScenario('match', { start: Date.UTC(2026, 10, 20, 19) });
  for (const format of ['pcapng', 'pcap-ns'] as const) {
    const path = join(folder, `times-${format}`);
    writeCapture(played, path, { format });
    const times = tshark(path, '-Y', 'tcp.len > 0', '-T', 'fields', '-e', 'frame.time_epoch')
      .out.trim()
      .split('\n');
    expect(Math.round(Number(times[0]) * 1e6)).toBe(played.frames[0]!.at);
    expect(Number(times.at(-1))).toBeCloseTo(played.frames.at(-1)!.at / 1e6, 2);
  }
});

test('what the capture lost is missing, and nothing else', () => {
  const played = playScenario('match');
  const start = played.frames.find(({ packetId }) => packetId === 1609)!;
  const path = join(folder, 'lost.pcapng');
  writeCapture(played, path, { lose: ({ frame, part }) => frame === start && part === 1 });
  const { out } = tshark(
    path,
    '-Y',
    'tcp.analysis.lost_segment || tcp.analysis.ack_lost_segment',
    '-T',
    'fields',
    '-e',
    'tcp.stream',
    ...follow(1),
  );
  expect(new Set(told(out))).toEqual(new Set(['1']));
  const stream = followed(out, 1).server;
  expect(stream.length).toBeGreaterThan(1000);
  expect(stream).not.toContain(Buffer.from(start.bytes).toString('hex'));
});

test('a cut file ends within its last packet', () => {
  const played = playScenario('match');
  const path = join(folder, 'cut.pcapng');
  writeCapture(played, path, { cut: 5 });
  expect(statSync(path).size).toBe(captureBytes(played).length - 5);
  expect(tshark(path).complaints).toContain('cut short');
});

test('one stretch after another, and the same bytes in memory as on disk', () => {
  needs('capinfos');
  const evenings = [
    playScenario('match', { seed: 4 }),
    playScenario('surrender', { seed: 5, start: Date.UTC(2026, 10, 25) }),
  ];
  const path = join(folder, 'two.pcapng');
  writeCapture(evenings, path);
  expect(Buffer.compare(readFileSync(path), captureBytes(evenings))).toBe(0);
  const packetsIn = (file: string) =>
    Number(/(\d+)\s*$/.exec(execFileSync('capinfos', ['-cM', file], { encoding: 'utf8' }))?.[1]);
  const [first, second] = evenings.map((played) => {
    const single = join(folder, 'one.pcapng');
    writeCapture(played, single);
    return packetsIn(single);
  });
  expect(packetsIn(path)).toBe(first! + second!);
});
