// Stands in for the Cosmo Gate service while there is no store behind it: nothing is recorded, and nothing can change.
import type { CosmoSettings } from '@orvane/shared';
import { type CosmoSource, CosmoUnavailableError } from '../cosmo/source.ts';

const SETTINGS: CosmoSettings = {
  available: false,
  sectionEnabled: false,
  recording: false,
  retention: { kind: 'keep-all' },
  secureDelete: true,
};

const refuse = () => {
  throw new CosmoUnavailableError();
};
const ignore = () => {};

export const NO_COSMO: CosmoSource = {
  sink: {
    notRecorded: 0,
    attempt: ignore,
    beginImport: () => ({ sink: NO_COSMO.sink, end: () => null }),
  } as unknown as CosmoSource['sink'],
  bosses: () => [],
  attempts: () => ({ attempts: [], nextBefore: null, total: 0 }),
  attempt: () => null,
  battleLog: refuse,
  health: refuse,
  settings: () => SETTINGS,
  setSettings: refuse,
  erase: refuse,
  subscribe: () => ignore,
  rederive: () => null,
  applyRetention: ignore,
  close: ignore,
};
