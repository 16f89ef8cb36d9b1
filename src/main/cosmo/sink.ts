// Stands between the capture runs and the store of attempts: decides what is recorded, and counts what is not.
import type { CosmoIngestResult, CosmoStore } from '@orvane/cosmo';
import type { PveAttempt, PveInfo, PveOrphan, PveSink } from '@orvane/engine';
import type { CosmoChange, CosmoImportTally, CosmoPassingFailure } from '@orvane/shared';
import type { Log } from '../log/json-lines.ts';
import { passingFailure } from './open.ts';

/** What is erased: everything, or one boss. */
export type EraseScope = 'all' | { raidGroup: number };

interface CosmoSinkOptions {
  /** The store that is open now. */
  store: () => CosmoStore | null;
  /** Why no store is open, if a later try may open it. Null otherwise, also while a store is open. */
  passing: () => CosmoPassingFailure | null;
  log: Log;
  changed: (change: CosmoChange) => void;
}

interface CosmoImport {
  /** Takes the place of the sink for this import alone. */
  sink: PveSink;
  /**
   * To be called once the import has ended, also after a failure. Null when there is nothing to tell, and at a second
   * call.
   */
  end(): CosmoImportTally | null;
}

type StoredStatus = CosmoIngestResult['status'];
/** "later": the store cannot take the record just now, but may in a while. */
type RecordStatus = StoredStatus | 'not-recorded' | 'failed' | 'later';

/** What a capture run brought. */
interface Brought {
  /** The event that tells of it in the log. */
  event: string;
  mode: string;
  raidGroups: readonly (number | null)[];
  /** Null for a record that is no attempt. */
  battleUid: string | null;
  keep(store: CosmoStore): StoredStatus;
}

/** More than an evening brings. */
const MAX_WAITING = 500;

export class CosmoSink implements PveSink {
  readonly #options: CosmoSinkOptions;
  readonly #notRecorded = new Set<string>();
  #failed = 0;
  /** The oldest first. */
  #waiting: Brought[] = [];
  /** Why the last record that had to wait did so. */
  #trouble: CosmoPassingFailure | null = null;
  /** For each open import, what was erased since it began. */
  readonly #imports = new Set<EraseScope[]>();

  constructor(options: CosmoSinkOptions) {
    this.#options = options;
  }

  /** Attempts that came while recording was off or no store was open, and that were never kept. */
  get notRecorded(): number {
    return this.#notRecorded.size;
  }

  /** Records that were lost to an error. */
  get failed(): number {
    return this.#failed;
  }

  /** Why records wait for the store; null while none do. */
  get trouble(): CosmoPassingFailure | null {
    return this.#waiting.length > 0 ? this.#trouble : null;
  }

  /** Attempts that wait for the store. */
  get unsaved(): number {
    return this.#waiting.filter(({ battleUid }) => battleUid !== null).length;
  }

  attempt(attempt: PveAttempt): void {
    this.#recordOrWait(broughtAttempt(attempt));
  }

  info(info: PveInfo): void {
    this.#recordOrWait(broughtInfo(info));
  }

  orphan(orphan: PveOrphan): void {
    this.#recordOrWait(broughtOrphan(orphan));
  }

  // ---- What waits for the store. ----

  /**
   * What was captured live comes only once, so it waits when the store cannot take it. Whatever comes next waits behind
   * it, which keeps records in order.
   */
  #recordOrWait(brought: Brought): void {
    if (this.#waiting.length > 0 || this.#record(brought) === 'later') this.#wait(brought);
  }

  #wait(brought: Brought): void {
    const { log, changed } = this.#options;
    this.#waiting.push(brought);
    log('warn', 'cosmo.waiting', { mode: brought.mode, count: this.#waiting.length });
    // The page shows whether records wait, so it hears of the first one.
    if (this.#waiting.length === 1) changed({ reason: 'recorded', count: 0 });
    if (this.#waiting.length > MAX_WAITING) this.#fail(this.#waiting.shift()!.mode);
  }

  /** Stores what waits, as far as the store takes it now. */
  recordWaiting(): void {
    if (this.#waiting.length === 0) return;
    while (this.#waiting.length > 0) {
      if (this.#record(this.#waiting[0]!) === 'later') return;
      this.#waiting.shift();
    }
    this.#options.changed({ reason: 'recorded', count: 0 });
  }

  /** Tries a last time, and counts what is lost. */
  close(): void {
    this.recordWaiting();
    for (const { mode } of this.#waiting.splice(0)) this.#fail(mode);
  }

  // ---- Erases and imports. ----

  /** Announces an erase, so that nothing that is on its way brings back what was erased. */
  erasing(scope: EraseScope): void {
    this.#waiting = this.#waiting.filter((brought) => !isCovered(brought, scope));
    for (const erased of this.#imports) erased.push(scope);
  }

  beginImport(): CosmoImport {
    const tally: CosmoImportTally = { read: 0, added: 0, notKept: 0, failed: 0 };
    const erased: EraseScope[] = [];
    this.#imports.add(erased);
    const record = (brought: Brought): RecordStatus => {
      const { mode } = brought;
      if (erased.some((scope) => isCovered(brought, scope))) {
        this.#options.log('info', 'cosmo.not-recorded', { mode, code: 'erased-during-import' });
        return 'not-recorded';
      }
      const status = this.#record(brought);
      if (status !== 'later') return status;
      // A waiting record is lost if the application ends first. A file can be imported again, so it is better to report
      // a failure now. But while no store is open, the import reports nothing on attempts, so the record has to wait.
      if (this.#options.store() !== null) return this.#fail(mode);
      this.#wait(brought);
      return 'later';
    };
    return {
      sink: {
        attempt: (attempt) => {
          const status = record(broughtAttempt(attempt));
          tally.read += 1;
          if (status === 'imported' || status === 'updated' || status === 'merged') tally.added += 1;
          if (status === 'not-recorded') tally.notKept += 1;
          if (status === 'failed') tally.failed += 1;
        },
        info: (info) => void record(broughtInfo(info)),
        orphan: (orphan) => void record(broughtOrphan(orphan)),
      },
      end: () => {
        const isOpen = this.#imports.delete(erased);
        return isOpen && tally.read > 0 && this.#isSectionShown() ? tally : null;
      },
    };
  }

  #isSectionShown(): boolean {
    try {
      return this.#options.store()?.settings().sectionEnabled ?? false;
    } catch {
      // Settings that cannot be read count as a section that is not shown.
      return false;
    }
  }

  // ---- One record. ----

  /** Never throws: the capture goes on, whatever happens to a record. */
  #record({ event, mode, battleUid, keep }: Brought): RecordStatus {
    const { log, changed, passing } = this.#options;
    try {
      const trouble = passing();
      if (trouble !== null) {
        this.#trouble = trouble;
        return 'later';
      }
      const store = this.#options.store();
      if (!store?.settings().recording) {
        if (battleUid !== null && !store?.attempt(battleUid)) this.#notRecorded.add(battleUid);
        const why = store === null ? { code: 'store-unavailable' } : { recording: false };
        log('info', 'cosmo.not-recorded', { mode, ...why, count: this.notRecorded });
        return 'not-recorded';
      }
      const status = keep(store);
      if (battleUid !== null) this.#notRecorded.delete(battleUid);
      log('info', event, { mode, status });
      if (status !== 'duplicate') changed({ reason: 'recorded', count: 1 });
      return status;
    } catch (error) {
      this.#trouble = passingFailure(error);
      return this.#trouble === null ? this.#fail(mode) : 'later';
    }
  }

  #fail(mode: string): 'failed' {
    this.#failed += 1;
    this.#options.log('error', 'cosmo.sink-failed', { mode, count: this.#failed });
    return 'failed';
  }
}

function isCovered({ raidGroups }: Brought, scope: EraseScope): boolean {
  return scope === 'all' || raidGroups.includes(scope.raidGroup);
}

function broughtAttempt(attempt: PveAttempt): Brought {
  const { mode, battleUid, raidGroup } = attempt;
  return {
    event: 'cosmo.recorded',
    mode,
    raidGroups: [raidGroup],
    battleUid,
    keep: (store) => store.ingest(attempt).status,
  };
}

function broughtInfo(info: PveInfo): Brought {
  return {
    event: 'cosmo.info',
    mode: info.mode,
    raidGroups: info.records.map(({ raidGroup }) => raidGroup),
    battleUid: null,
    keep: (store) => store.ingestInfo(info),
  };
}

function broughtOrphan(orphan: PveOrphan): Brought {
  return {
    event: 'cosmo.orphan',
    mode: orphan.mode,
    raidGroups: [orphan.raidGroup],
    battleUid: null,
    keep: (store) => store.ingestOrphan(orphan),
  };
}
