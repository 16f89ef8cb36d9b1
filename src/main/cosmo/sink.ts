// Stands between the capture runs and the store of attempts: decides what is recorded, and counts what is not.
import type { CosmoStore } from '@orvane/cosmo';
import type { PveAttempt, PveInfo, PveOrphan, PveSink } from '@orvane/engine';
import type { CosmoChange, CosmoImportTally } from '@orvane/shared';
import type { Log } from '../log/json-lines.ts';

/** What is about to be erased: everything, or one boss. */
type EraseScope = 'all' | { raidGroup: number };

interface CosmoSinkOptions {
  /** The store that is open now. */
  store: () => CosmoStore | null;
  log: Log;
  changed: (change: CosmoChange) => void;
}

interface CosmoImport {
  /** Takes the place of the sink for this import alone. */
  sink: PveSink;
  /** To be called once the import has ended, however it ended; null when there is nothing to tell. */
  end(): CosmoImportTally | null;
}

type RecordStatus = 'imported' | 'updated' | 'merged' | 'duplicate' | 'conflict' | 'not-recorded' | 'failed';

export class CosmoSink implements PveSink {
  readonly #options: CosmoSinkOptions;
  #notRecorded = 0;
  #failed = 0;
  /** Rises with every erase. */
  #generation = 0;
  #openImports = 0;
  /** The erases since the oldest open import began; null stands for everything. */
  #erasures: { generation: number; raidGroup: number | null }[] = [];

  constructor(options: CosmoSinkOptions) {
    this.#options = options;
  }

  /** Records that came while recording was off or no store was open. */
  get notRecorded(): number {
    return this.#notRecorded;
  }

  /** Records that were lost to an error. */
  get failed(): number {
    return this.#failed;
  }

  attempt(attempt: PveAttempt): void {
    this.#recordAttempt(attempt);
  }

  info(info: PveInfo): void {
    this.#record('cosmo.info', info.mode, (store) => store.ingestInfo(info));
  }

  orphan(orphan: PveOrphan): void {
    this.#record('cosmo.orphan', orphan.mode, (store) => store.ingestOrphan(orphan));
  }

  /** Announces an erase, so that an import that is still running doesn't bring back what was erased. */
  erasing(scope: EraseScope): void {
    this.#generation += 1;
    if (this.#openImports === 0) return;
    const raidGroup = scope === 'all' ? null : scope.raidGroup;
    this.#erasures.push({ generation: this.#generation, raidGroup });
  }

  beginImport(): CosmoImport {
    const start = this.#generation;
    const tally: CosmoImportTally = { read: 0, added: 0, notKept: 0, failed: 0 };
    let open = true;
    this.#openImports += 1;
    const erased = (mode: string, raidGroups: readonly (number | null)[]): boolean => {
      const covered = this.#erasures.some(
        ({ generation, raidGroup }) =>
          generation > start && (raidGroup === null || raidGroups.includes(raidGroup)),
      );
      if (covered) this.#options.log('info', 'cosmo.not-recorded', { mode, code: 'erased-during-import' });
      return covered;
    };
    return {
      sink: {
        attempt: (attempt) => {
          const covered = erased(attempt.mode, [attempt.raidGroup]);
          const status = covered ? 'not-recorded' : this.#recordAttempt(attempt);
          if (!open) return;
          tally.read += 1;
          if (status === 'imported' || status === 'updated' || status === 'merged') tally.added += 1;
          if (status === 'not-recorded') tally.notKept += 1;
          if (status === 'failed') tally.failed += 1;
        },
        info: (info) => {
          const raidGroups = info.records.map(({ raidGroup }) => raidGroup);
          if (!erased(info.mode, raidGroups)) this.info(info);
        },
        orphan: (orphan) => {
          if (!erased(orphan.mode, [orphan.raidGroup])) this.orphan(orphan);
        },
      },
      end: () => {
        if (!open) return null;
        open = false;
        this.#openImports -= 1;
        if (this.#openImports === 0) this.#erasures = [];
        return tally.read > 0 && this.#isSectionShown() ? tally : null;
      },
    };
  }

  #isSectionShown(): boolean {
    try {
      return this.#options.store()?.settings().sectionEnabled ?? false;
    } catch {
      // Settings that can't be read have nothing to show.
      return false;
    }
  }

  #recordAttempt(attempt: PveAttempt): RecordStatus {
    return this.#record('cosmo.recorded', attempt.mode, (store) => store.ingest(attempt).status);
  }

  /** The capture run goes on whatever happens here. */
  #record(event: string, mode: string, keep: (store: CosmoStore) => RecordStatus): RecordStatus {
    const { log, changed } = this.#options;
    try {
      const store = this.#options.store();
      if (!store?.settings().recording) {
        this.#notRecorded += 1;
        const why = store === null ? { code: 'store-unavailable' } : { recording: false };
        log('info', 'cosmo.not-recorded', { mode, ...why, count: this.#notRecorded });
        return 'not-recorded';
      }
      const status = keep(store);
      log('info', event, { mode, status });
      if (status !== 'duplicate') changed({ reason: 'recorded', count: 1 });
      return status;
    } catch {
      this.#failed += 1;
      log('error', 'cosmo.sink-failed', { mode, count: this.#failed });
      return 'failed';
    }
  }
}
