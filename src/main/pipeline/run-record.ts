// What one run of the pipeline has brought so far.
import type { EvidenceSliceWrite } from '@orvane/engine';
import { type CaptureCounters, type CodedMessage, coded, type ImportResult } from '@orvane/shared';
import type { SqliteDriver } from '@orvane/store';
import { zeroCounters } from './status.ts';
import { StoreWrites } from './store-writes.ts';

export const RUN_WARNINGS_CAP = 100;

/**
 * What has become of a closed match. "known": it was stored before. "waiting": it is in memory until the disk has room.
 * "not-stored": the next start reads it from its slice.
 */
type Fate = 'imported' | 'known' | 'unidentified' | 'waiting' | 'not-stored' | 'lost';

export class RunRecord {
  readonly kind: 'live' | 'file';
  readonly source: string;
  /** To the store. */
  readonly writes: StoreWrites;
  /** The fate of each closed match, by its key. */
  readonly fates = new Map<string, Fate>();
  /** What the store answered to each match. */
  readonly results: ImportResult['matches'] = [];
  /** Slices of live matches that could not be written, by the match's key, until the match is closed. */
  readonly unwrittenSlices = new Map<string, EvidenceSliceWrite>();
  bytes = 0;
  packets = 0;
  frames = 0;
  matchesOpen = 0;
  /** Battle ends that belong to no match. */
  orphans = 0;
  /** Warnings about single frames and streams. */
  details = 0;
  readonly #warnings = { match: [] as CodedMessage[], packets: [] as CodedMessage[] };

  constructor(kind: 'live' | 'file', source: string, driver: SqliteDriver) {
    this.kind = kind;
    this.source = source;
    this.writes = new StoreWrites(driver, kind === 'live');
  }

  counters(): CaptureCounters {
    const { bytes, packets, frames, matchesOpen } = this;
    const fates = [...this.fates.values()];
    const count = (...counted: Fate[]) => fates.filter((fate) => counted.includes(fate)).length;
    return {
      // Restarts are counted by the capture program's supervisor, waiting matches by the status.
      ...zeroCounters(),
      bytes,
      packets,
      frames,
      matchesOpen,
      matchesImported: count('imported'),
      matchesNotStored: count('not-stored', 'lost'),
      matchesNotKept: count('lost'),
      matchesUnidentified: count('unidentified'),
    };
  }

  /** Keeps a warning for the import's answer. */
  warn(about: 'match' | 'packets', message: CodedMessage): void {
    const warnings = this.#warnings[about];
    // One more than is shown, which tells that there were more.
    if (warnings.length <= RUN_WARNINGS_CAP) warnings.push(message);
  }

  /** Warnings about matches come first. When there are too many, the last one says that the log has the rest. */
  warnings(): CodedMessage[] {
    const all = [...this.#warnings.match, ...this.#warnings.packets];
    if (all.length <= RUN_WARNINGS_CAP) return all;
    return [...all.slice(0, RUN_WARNINGS_CAP), coded('import.more-in-log')];
  }
}
