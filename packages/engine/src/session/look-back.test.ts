import { expect, test } from 'vitest';
import { LookBack } from './look-back.ts';
import type { Attributed, SessionSettings } from './state.ts';

test('asking how many frames were dropped drops none, since another mode may still claim some', () => {
  const claimed = new Set<unknown>();
  const claimer = { claimed: (frame: unknown) => claimed.has(frame) };
  const frames = new LookBack({ maxLobbyFrames: 1, claimer } as unknown as SessionSettings);
  const [first, second] = [1, 2].map((sequence) => ({ frame: { sequence } }) as unknown as Attributed);
  frames.add(first!);
  frames.add(second!);
  expect(frames.dropped).toBe(1);
  claimed.add(first!.frame);
  expect(frames.dropped).toBe(0);
  expect(frames.take()).toEqual([first, second]);
});
