// What every operation of the store works with.
import type { SqliteDriver } from '@orvane/store';
import type { CosmoStoreSettings } from './types.ts';

export interface CosmoContext {
  driver: SqliteDriver;
  databasePath: string;
  /** Makes the pseudonyms of game accounts. */
  accountKey: Uint8Array;
  /** The settings that hold until the player saves others. */
  defaults: CosmoStoreSettings;
  /** The current instant as ISO text. */
  now: () => string;
}
