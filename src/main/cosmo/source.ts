// The service behind the page's Cosmo Gate screens. It owns the store of attempts, or the reason why none is open.

import { randomBytes } from 'node:crypto';
import type { ProtocolSchema } from '@orvane/capture';
import type { RaidLookup } from '@orvane/catalog';
import {
  type CosmoRederiveResult,
  type CosmoStore,
  type CosmoStoreSettings,
  DEFAULT_COSMO_SETTINGS,
  type RederiveOptions,
  removeLocalOnly,
} from '@orvane/cosmo';
import type { BattleLogRecord } from '@orvane/engine';
import {
  type BattleLogResult,
  type CosmoAttemptDetail,
  type CosmoAttemptsPage,
  type CosmoAttemptsRequest,
  type CosmoBossSummary,
  type CosmoChange,
  type CosmoEraseAnswer,
  type CosmoEraseRequest,
  type CosmoHealth,
  type CosmoPassingFailure,
  type CosmoSettings,
  type CosmoSettingsPatch,
  type CosmoStoreFailure,
  coded,
  type EventContract,
  IPC_EVENTS,
  isPassing,
} from '@orvane/shared';
import { listPreMigrationCopies } from '@orvane/store';
import { emptyCatalogView } from '../catalog/catalog-view.ts';
import type { CatalogView } from '../catalog/view-types.ts';
import { Listeners } from '../contracts/listeners.ts';
import type { Unsaved } from '../contracts/unsaved.ts';
import { readCosmoBattleLog } from './fight-from-frames.ts';
import type { LocalOnlyLog } from './log.ts';
import type { CosmoOpened } from './open.ts';
import { attemptInfo, attemptRow, bossInfo, type Names } from './records.ts';
import { CosmoSink, type EraseScope } from './sink.ts';

export interface CosmoSourceOptions {
  /** Opened by the caller, which may have attempts to write into the store: sample data has. */
  opened: CosmoOpened;
  log: LocalOnlyLog;
  /** Null for a source without a folder, where an erase of everything has nothing to remove. All have one so far. */
  dataDir: string | null;
  /** `lastFailure` says why the last try failed. With it, the next try does not wait for other programs. */
  reopen: (lastFailure: CosmoStoreFailure | null) => CosmoOpened;
  /** Whether old frames must stay for now, because the game's protocol may have changed. */
  drift: () => boolean;
  /** Milliseconds since 1970. */
  now?: () => number;
  /** Null until it is loaded. */
  catalog?: () => CatalogView | null;
  /** The protocol generation of that version. */
  schema?: (version: string | null) => ProtocolSchema | null;
  /** Takes the place of reading an attempt's frames, for sample data. */
  fixtureLog?: (battleUid: string) => BattleLogRecord | null;
  raids: RaidLookup | null;
}

/** Thrown by what would change a store that is not open. */
export class CosmoUnavailableError extends Error {
  override readonly name = 'CosmoUnavailableError';

  constructor() {
    super('The Cosmo store is not open');
  }
}

/** How long an erase can be confirmed. */
export const ERASE_TOKEN_MS = 60_000;
const COSMO_ATTEMPTS_PAGE = 50;

type Erased = Extract<CosmoEraseAnswer, { state: 'erased' }>;

const UNKNOWN_COUNTS = { attempts: null, infos: null, orphans: null, copies: null };

const NOTHING_HELD: Omit<CosmoHealth, 'available' | 'failure' | 'notRecorded'> = {
  attempts: 0,
  byStatus: { complete: 0, unfinished: 0, 'end-only': 0 },
  frames: 0,
  framesPruned: 0,
  truncated: 0,
  conflicts: 0,
  undecodableFrames: 0,
  checksFailing: 0,
  infos: 0,
  orphans: {},
};

export class CosmoSource {
  /** Takes the records of every capture run. */
  readonly sink: CosmoSink;
  readonly #options: CosmoSourceOptions;
  readonly #listeners: Listeners<EventContract>;
  #store: CosmoStore | null;
  #failure: CosmoStoreFailure | null;
  #pendingErase: { token: string; request: CosmoEraseRequest; until: number } | null = null;

  constructor(options: CosmoSourceOptions) {
    this.#options = options;
    this.#listeners = new Listeners(options.log.log);
    this.#store = options.opened.store;
    this.#failure = options.opened.failure;
    this.sink = new CosmoSink({
      store: () => this.#store,
      passing: () => this.#passing,
      log: options.log.log,
      changed: (change) => {
        this.applyRetention();
        this.#publish(change);
      },
    });
  }

  // ---- What the page asks for. ----

  bosses(): CosmoBossSummary[] {
    const names = this.#names();
    return (this.#store?.bosses() ?? []).map((line) => bossInfo(line, names, this.#options.raids));
  }

  attempts(request: CosmoAttemptsRequest = {}): CosmoAttemptsPage {
    if (this.#store === null) return { attempts: [], nextBefore: null, total: 0 };
    const { limit = COSMO_ATTEMPTS_PAGE } = request;
    // One more than asked for tells whether there is another page.
    const found = this.#store.attempts({ ...request, limit: limit + 1 });
    const page = found.slice(0, limit);
    const names = this.#names();
    return {
      attempts: page.map((summary) => attemptRow(summary, names)),
      nextBefore: found.length > limit ? page.at(-1)!.battleUid : null,
      total: this.#store.attemptCount(request),
    };
  }

  attempt(battleUid: string): CosmoAttemptDetail | null {
    const stored = this.#store?.attempt(battleUid) ?? null;
    return stored && attemptInfo(stored, this.#names(), this.#options.raids);
  }

  battleLog(battleUid: string): BattleLogResult {
    const { schema, fixtureLog } = this.#options;
    const attempt = this.#store?.attempt(battleUid) ?? null;
    return readCosmoBattleLog({
      attempt,
      frames: this.#store?.frames(battleUid) ?? [],
      schema: schema?.(attempt?.schemaVersion ?? null) ?? null,
      view: this.#view(),
      ...(fixtureLog && { fixtureLog: fixtureLog(battleUid) }),
    });
  }

  health(): CosmoHealth {
    const { notRecorded } = this.sink;
    if (this.#store === null) {
      return { available: false, failure: this.#failure, ...NOTHING_HELD, notRecorded };
    }
    return { available: true, failure: this.sink.trouble, ...this.#store.health(), notRecorded };
  }

  settings(): CosmoSettings {
    return { available: this.#store !== null, ...(this.#store?.settings() ?? DEFAULT_COSMO_SETTINGS) };
  }

  setSettings(patch: CosmoSettingsPatch): CosmoSettings {
    const saved = this.#requireStore().setSettings(patch);
    this.#options.log.log('info', 'cosmo.settings', { recording: saved.recording });
    if (patch.retention !== undefined) this.applyRetention();
    this.#publish({ reason: 'settings', count: 0 });
    return { available: true, ...saved };
  }

  /**
   * Erases when the same request comes again in time with the token that it was answered with: no single message of the
   * page takes anything away.
   */
  erase(request: CosmoEraseRequest): CosmoEraseAnswer {
    const { now = Date.now } = this.#options;
    const pending = this.#pendingErase;
    const isConfirmed =
      pending !== null &&
      request.token === pending.token &&
      request.scope === pending.request.scope &&
      request.raidGroup === pending.request.raidGroup &&
      now() <= pending.until;
    if (!isConfirmed) {
      const token = randomBytes(16).toString('hex');
      this.#pendingErase = { token, request, until: now() + ERASE_TOKEN_MS };
      return { state: 'confirm', token };
    }
    this.#pendingErase = null;
    return request.scope === 'all' ? this.#eraseAll() : this.#eraseBoss(request.raidGroup);
  }

  /** Adds a listener and returns what removes it. */
  subscribe(listener: (change: CosmoChange) => void): () => void {
    return this.#listeners.on(IPC_EVENTS.cosmoChanged, listener);
  }

  // ---- Upkeep. ----

  /**
   * Stores what waits, once another program has let go of the database or the disk has room again. True when the store
   * itself had to be opened for that.
   */
  tryAgain(): boolean {
    const isReopened = this.#passing !== null && this.#reopen();
    if (this.#store === null) {
      // The waiting records learn why they still wait, or that no store will take them any more.
      this.sink.recordWaiting();
      return false;
    }
    this.#store.withoutWaiting(() => this.sink.recordWaiting());
    if (isReopened) this.#publish({ reason: 'settings', count: 0 });
    return isReopened;
  }

  /** Tries once more before the application ends; answers what ends with it. */
  storeLast(): Unsaved | null {
    this.tryAgain();
    const { trouble, unsaved } = this.sink;
    if (trouble === null || unsaved === 0) return null;
    return { what: 'attempts', count: unsaved, reason: coded(`error.reason.${trouble}`) };
  }

  /** Why no store is open, as long as another try may open it; null while one is. */
  get #passing(): CosmoPassingFailure | null {
    return isPassing(this.#failure) ? this.#failure : null;
  }

  #reopen(): boolean {
    const { store, failure } = this.#options.reopen(this.#failure);
    this.#store = store;
    this.#failure = failure;
    return store !== null;
  }

  /** Derives one batch of stored attempts again; null when no store is open. */
  rederive(options: RederiveOptions): CosmoRederiveResult | null {
    const result = this.#store?.rederive(options) ?? null;
    if (result !== null && result.changed > 0) this.#publish({ reason: 'rederived', count: result.changed });
    return result;
  }

  /** Drops the frames that the player doesn't want to keep any longer. */
  applyRetention(): void {
    const { log } = this.#options.log;
    try {
      if (this.#store === null || this.#options.drift()) return;
      const { attempts, frames } = this.#store.pruneFrames();
      if (attempts > 0) log('info', 'cosmo.pruned', { attempts, frames });
    } catch {
      log('warn', 'cosmo.pruned', { code: 'unexpected' });
    }
  }

  close(): void {
    this.#listeners.clear();
    this.sink.close();
    this.#store?.close();
    this.#store = null;
  }

  // ---- Erasing. ----

  #eraseBoss(raidGroup: number | undefined): Erased {
    // A request that names no boss erases nothing.
    if (raidGroup === undefined) throw new CosmoUnavailableError();
    return this.#tellErased({ raidGroup }, this.#requireStore().eraseBoss(raidGroup));
  }

  /** Removes the whole folder, so that a damaged store goes, too. Throws when something of it could not be removed. */
  #eraseAll(): Erased {
    const { dataDir } = this.#options;
    const held = this.#store && holdingsOf(this.#store);
    this.#store?.close();
    try {
      if (dataDir !== null) removeLocalOnly(dataDir);
    } finally {
      this.#reopen();
      if (held !== null) this.#keepSettings(held.settings);
    }
    return this.#tellErased('all', held?.counts ?? UNKNOWN_COUNTS);
  }

  #keepSettings(settings: CosmoStoreSettings): void {
    try {
      this.#store?.setSettings(settings);
    } catch {
      // The player finds the defaults, and can set them again.
    }
  }

  #tellErased(scope: EraseScope, counts: Omit<Erased, 'state'>): Erased {
    // Only after the erase: one that fails must not drop the records that wait.
    this.sink.erasing(scope);
    // To erase everything has erased the log, too. The new log begins with the number of attempts, where it is known.
    const known =
      scope === 'all' ? { scope, attempts: counts.attempts ?? undefined } : { scope: 'boss', ...counts };
    this.#options.log.log('info', 'cosmo.erased', known);
    this.#publish({ reason: 'erased', count: counts.attempts ?? 0 });
    return { state: 'erased', ...counts };
  }

  // ---- What the operations share. ----

  #requireStore(): CosmoStore {
    if (this.#store === null) throw new CosmoUnavailableError();
    return this.#store;
  }

  #view(): CatalogView {
    return this.#options.catalog?.() ?? emptyCatalogView();
  }

  #names(): Names {
    const view = this.#view();
    return (templateId) => view.unitRef(templateId);
  }

  /** A listener that fails cannot undo what was stored. */
  #publish(change: CosmoChange): void {
    this.#listeners.emit(IPC_EVENTS.cosmoChanged, change);
  }
}

/** What an erase of everything takes and what it keeps; null for a store that can't be read. */
function holdingsOf(
  store: CosmoStore,
): { counts: Omit<Erased, 'state'>; settings: CosmoStoreSettings } | null {
  try {
    const { attempts, infos, orphans } = store.health();
    return {
      counts: {
        attempts,
        infos,
        orphans: Object.values(orphans).reduce((sum, count) => sum + count, 0),
        copies: listPreMigrationCopies(store.databasePath).length,
      },
      settings: store.settings(),
    };
  } catch {
    return null;
  }
}
