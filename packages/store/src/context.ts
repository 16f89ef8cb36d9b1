// What every operation of the store works with.
import type { SqliteDriver } from './driver.ts';

export interface StoreContext {
  driver: SqliteDriver;
  identityKey: Uint8Array;
  dataDir: string;
  /** The current instant as ISO text. */
  now: () => string;
  /** A unit template's display name; null when it is not known. */
  unitName: (templateId: number) => string | null;
}
