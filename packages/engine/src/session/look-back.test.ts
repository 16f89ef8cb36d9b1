import type { FrameEvent } from '@orvane/capture';
import { expect, test } from 'vitest';
import type { Claimer } from '../types.ts';
import type { Attributed } from './attributed.ts';
import { LookBack } from './look-back.ts';

const SECOND = 1_000_000n;
let places = 0n;

function frameAt(seconds: number, ticks = 0n, interfaceId = 0): Attributed {
  const arrivalTicks = BigInt(seconds) * SECOND + ticks;
  const frame = { sequence: places++, arrivalTicks, interfaceId, tsResolution: 1_000_000, frameLen: 20 };
  return { frame, notes: [] } as unknown as Attributed;
}

test('frames are kept for exactly the set time, by the clock of their own interface', () => {
  const frames = new LookBack({ maxLobbyFrames: 4096, lobbyLookbackSeconds: 600, claimer: null });
  const [first, second] = [frameAt(0), frameAt(1)];
  frames.add(first);
  frames.add(second);
  frames.add(frameAt(600));
  frames.add(frameAt(900, 0n, 1));
  expect(frames.dropped).toBe(0);
  expect(frames.take(frameAt(600, 1n).frame)[0]).toBe(second);
  expect(frames.dropped).toBe(1);
});

test('the oldest frames are dropped when there are too many, not counting claimed ones, even if claimed late', () => {
  const claimed = new Set<FrameEvent>();
  const claimer = { claimed: (frame: FrameEvent) => claimed.has(frame) } as Claimer;
  const frames = new LookBack({ maxLobbyFrames: 10, lobbyLookbackSeconds: 600, claimer });
  const fight = Array.from({ length: 200 }, () => frameAt(0));
  const lobby = Array.from({ length: 15 }, () => frameAt(1));
  for (const att of [...fight, ...lobby]) frames.add(att);
  for (const { frame } of fight) claimed.add(frame);
  expect(frames.take(frameAt(2).frame)).toEqual(lobby.slice(5));
});
