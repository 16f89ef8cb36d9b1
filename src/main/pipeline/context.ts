// What the parts of one pipeline share.
import type { SchemaSet } from '@orvane/capture';
import type { MatchLookups, SessionOptions } from '@orvane/engine';
import type { Store } from '@orvane/store';
import type { Log } from '../log/json-lines.ts';
import type { DriftRecord } from './drift.ts';
import type { EvidenceFolder } from './evidence-folder.ts';
import type { MatchChanges } from './match-changes.ts';
import type { StatusBoard } from './status.ts';
import type { CosmoOptions, PipelineListeners } from './types.ts';
import type { UnsavedMatches } from './unsaved-matches.ts';

export interface PipelineContext {
  log: Log;
  store: Store;
  schemas: SchemaSet;
  lookups: MatchLookups;
  session: Partial<SessionOptions>;
  cosmo: CosmoOptions;
  chunkBytes: number;
  /** Ends each import before the next piece of its file; the matches that it has read whole are stored. */
  importsEnd: AbortSignal;
  liveClockToleranceMs: number;
  now: () => number;
  monotonicNow: () => number;
  listeners: PipelineListeners;
  status: StatusBoard;
  drift: DriftRecord;
  evidence: EvidenceFolder;
  unsaved: UnsavedMatches;
  changes: MatchChanges;
}
