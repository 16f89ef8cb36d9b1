import { expect, test } from 'vitest';
import type { Claimer } from '../types.ts';
import type { KeptFrame } from './frame-kinds.ts';
import { LookBack } from './look-back.ts';

test('asking how many frames were dropped drops none, since another mode may still claim some', () => {
  const claimed = new Set<unknown>();
  const claimer = { claimed: (frame: unknown) => claimed.has(frame) } as Claimer;
  const frames = new LookBack({ maxLobbyFrames: 1, lobbyLookbackSeconds: 1, claimer });
  const [first, second] = [1, 2].map(
    (sequence) => ({ frame: { sequence }, notes: [] }) as unknown as KeptFrame,
  );
  frames.add(first!);
  frames.add(second!);
  expect(frames.dropped).toBe(1);
  claimed.add(first!.frame);
  expect(frames.dropped).toBe(0);
  expect(frames.take()).toEqual([first, second]);
});
