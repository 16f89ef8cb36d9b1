// Stands between the capture runs and the store of attempts: what is recorded, and what an import brought.
import type { PveSink } from '@orvane/engine';
import type { CosmoImportTally } from '@orvane/shared';

export interface CosmoImport {
  /** Takes the place of the sink for this import alone. */
  sink: PveSink;
  /** To be called once the import has ended, however it ended; null when there is nothing to tell. */
  end(): CosmoImportTally | null;
}

export interface CosmoSink extends PveSink {
  /** Records that came while recording was off or no store was open. */
  readonly notRecorded: number;
  beginImport(): CosmoImport;
}
