// Traffic that was crafted to fill the memory: a session must keep little of it.
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import {
  PID_BATTLE_NEXT_TURN_NOT,
  PID_HEART_BEAT_ACK,
  PID_HEART_BEAT_REQ,
  PID_PVP_START_BATTLE_NOT,
  PID_RANK_HISTORY_ACK,
} from '@orvane/capture';
import { expect, test } from 'vitest';
import { lz4Frame } from '../../../../tools/traffic/lz4.ts';
import { captured, ethernet, ipv4Packet } from '../../../capture/src/test-packets.ts';
import { ServerFloods } from '../server-floods.ts';
import { protocol } from '../test-frames.ts';
import { PacketBuffer } from './packet-buffer.ts';
import { startBody, Traffic, type Wire } from './test-traffic.ts';

const LONG = 2 * 1024 * 1024;

/** Feeds a frame that claims to be very long, but takes hardly any memory. */
function longFrame(traffic: Traffic, wire: Wire, packetId: number): void {
  const frame = wire.server(PID_HEART_BEAT_REQ);
  traffic.feed({ ...frame, packetId, frameLen: LONG });
}

test('the lobby and a match keep no more long frames than they could ever need', () => {
  const traffic = new Traffic();
  const lobby = traffic.wire(50_000);
  for (let i = 0; i < 100; i++) longFrame(traffic, lobby, PID_HEART_BEAT_ACK);
  expect(traffic.session.stats.lobbyFramesDropped).toBeGreaterThanOrEqual(84);

  const wire = traffic.wire(50_001);
  wire.server(PID_PVP_START_BATTLE_NOT, startBody(5n));
  for (let i = 0; i < 100; i++) longFrame(traffic, wire, PID_BATTLE_NEXT_TURN_NOT);
  traffic.close();
  const { closed, warnings } = traffic.look();
  expect(closed[0]!.counts.matchFrames).toBeLessThan(70);
  expect(warnings).toEqual([expect.stringContaining('the others were passed over')]);
});

test('packets that unpack to very many bytes are decoded again each time, not remembered', () => {
  const entries = Array.from({ length: 60_000 }, (_, index) => [5n, 2n ** 53n + BigInt(index)]);
  const body = lz4Frame(protocol.encode(PID_RANK_HISTORY_ACK, ['NEC_OK', entries]));
  const traffic = new Traffic();
  const wire = traffic.wire(50_000);
  const frame = wire.server(PID_HEART_BEAT_ACK);
  const feed = () => traffic.feed({ ...frame, packetId: PID_RANK_HISTORY_ACK, compressed: true, body });
  feed();
  const [first] = traffic.look().observations;
  expect(first).toMatchObject({ entriesInAck: 60_000 });
  expect(first!.historyEntries).toHaveLength(1000);

  const before = heapUsed();
  for (let i = 0; i < 4; i++) feed();
  traffic.look();
  expect(heapUsed() - before).toBeLessThan(50e6);
});

/** The memory in use after garbage collection. */
function heapUsed(): number {
  setFlagsFromString('--expose-gc');
  runInNewContext('gc')();
  return process.memoryUsage().heapUsed;
}

test('a server that begins thousands of matches is ignored for a minute, and other servers are not', () => {
  const traffic = new Traffic({ floods: new ServerFloods() });
  const hostile = traffic.wire(50_000);
  for (let id = 1n; id <= 1000n; id++) hostile.server(PID_PVP_START_BATTLE_NOT, startBody(id));
  expect(traffic.session.stats.matchesOpened).toBe(32);
  expect(traffic.look().warnings).toEqual([
    '32 packets 1609 came from 203.0.113.7 within 60 s: more are passed over',
  ]);
  traffic.wire(50_001, { server: '203.0.113.8' }).server(PID_PVP_START_BATTLE_NOT, startBody(5n));
  traffic.wait(61);
  hostile.server(PID_PVP_START_BATTLE_NOT, startBody(5000n));
  expect(traffic.session.stats.matchesOpened).toBe(34);
});

test('a match keeps only the first ten thousand warnings', () => {
  const traffic = new Traffic();
  const arena = traffic.wire(50_001);
  arena.server(PID_PVP_START_BATTLE_NOT, startBody(5n));
  for (let i = 0; i < 11_000; i++) arena.server(PID_PVP_START_BATTLE_NOT, startBody(5n));
  traffic.close();
  expect(traffic.look().closed[0]!.warnings.length).toBeLessThan(10_010);
});

test('the packet buffer drops the oldest packets when they are long, and finds the others by their index', () => {
  const buffer = new PacketBuffer(1000);
  const bytes = ethernet(ipv4Packet({}), 1024 * 1024);
  for (let index = 5_000_000; index < 5_000_100; index++) buffer.add(captured(bytes, { index }));
  const kept = Array.from({ length: 100 }, (_, at) => buffer.get(5_000_000 + at)?.index);
  expect(kept.slice(-32)).toEqual(Array.from({ length: 32 }, (_, at) => 5_000_068 + at));
  expect(kept.filter((index) => index !== undefined).length).toBeLessThanOrEqual(66);
});
