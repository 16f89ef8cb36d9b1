/*
 * Checks that no request channel name occurs twice, within a list or across both.
 */
import { expect, it } from 'vitest';
import { COSMO_IPC_CHANNELS, IPC_CHANNELS } from './channels.ts';

it('channel names are each used once', () => {
  const channels = [...IPC_CHANNELS, ...COSMO_IPC_CHANNELS];
  expect(new Set(channels).size).toBe(channels.length);
});
