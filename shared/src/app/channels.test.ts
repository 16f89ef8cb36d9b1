import { expect, it } from 'vitest';
import { COSMO_IPC_CHANNELS, IPC_CHANNELS } from './channels.ts';

it('channel names are each used once', () => {
  expect([IPC_CHANNELS.length, COSMO_IPC_CHANNELS.length]).toEqual([35, 9]);
  expect(new Set([...IPC_CHANNELS, ...COSMO_IPC_CHANNELS]).size).toBe(44);
});
