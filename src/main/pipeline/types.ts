// What a pipeline is built from, and what it tells while it works.
import type { SchemaSet } from '@orvane/capture';
import type { CloseReason, MatchLookups, PveSink, SessionMatch, SessionOptions } from '@orvane/engine';
import type { CaptureStatus, DriftStatus, MatchesChange } from '@orvane/shared';
import type { IngestResult, Store } from '@orvane/store';
import type { CaptureFactory } from '../capture/types.ts';
import type { Listeners } from '../contracts/listeners.ts';
import type { JsonLinesLogger } from '../log/json-lines.ts';

export interface PipelineOptions {
  /** Where slices and logs lie: as a rule the store's data directory, since the store looks for slices there. */
  dataDir: string;
  schemas: SchemaSet;
  lookups: MatchLookups;
  store: Store;
  /** By default a new one that writes `logs/pipeline.jsonl` in the data directory. */
  logger?: JsonLinesLogger;
  captureFactory?: CaptureFactory;
  cosmo?: CosmoOptions;

  // The application sets none of the others: they are for tests, and for whoever uses the pipeline without it.

  /** Take the place of the options that the pipeline gives its sessions. */
  session?: Partial<SessionOptions>;
  /** How much of an imported file is decoded at a time. */
  chunkBytes?: number;
  /** How often a silent live capture's clock is moved on, and a change of the network looked for; null for never. */
  silenceTimerMs?: number | null;
  /** How close to now a packet's capture time must lie for the capture's clock to count as live. */
  liveClockToleranceMs?: number;
  /** Milliseconds since 1970. */
  now?: () => number;
  monotonicNow?: () => number;
}

/**
 * How boss fights are followed, and who takes their records. The application gives `sink` alone; the others are for
 * whoever uses the pipeline without it.
 */
export interface CosmoOptions {
  sink?: PveSink;
  off?: boolean;
  /** For imports, in place of `sink`. */
  fileSink?: PveSink;
  attemptSeconds?: number;
  maxFrames?: number;
}

export interface ImportOptions {
  /** For this import alone. */
  cosmoSink?: PveSink;
  /** How long, all in all, the import waits for a database that another program holds. Tests wait less. */
  lockPatienceMs?: number;
  /** Told about once for each mebibyte. */
  onProgress?: (bytesRead: number, fileBytes: number) => void;
}

interface MatchClosedEvent {
  /** The run's name. */
  source: string;
  key: string;
  match: SessionMatch;
  closeReason: CloseReason;
  /** Null for a match without an id, and for a match that could not be stored. */
  ingest: IngestResult | null;
  /** Why the match could not be stored. */
  error: string | null;
}

export interface PipelineEvents {
  status: CaptureStatus;
  'matches-changed': MatchesChange;
  drift: DriftStatus;
  /** For the import command. A live match that the store refuses is reported again at every try. */
  'match-closed': MatchClosedEvent;
}

export type PipelineListeners = Listeners<PipelineEvents>;
