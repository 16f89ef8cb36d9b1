// Reads every fight that no one has read yet, or not as fights are read today: one match at a time, in the background.
import { errorMessage } from '@orvane/base';
import type { LogFields } from '../log/json-lines.ts';
import { FIGHT_REVISION, type FightContext, refreshMatchFight } from './fights.ts';
import { StepTimer } from './step-timer.ts';

/** How often in a row a failed step is tried again. */
const FIGHT_BACKFILL_RETRIES = 5;

export class FightBackfill {
  readonly revision: number;
  readonly #context: FightContext;
  readonly #pauseMs: number;
  readonly #retryMs: number;
  readonly #whenDone: () => void;
  readonly #timer = new StepTimer(() => this.#tick());
  #done = 0;
  #kept = 0;
  /** Matches whose slice could not be read; the next start tries them again. */
  readonly #deferred = new Set<string>();
  /** Failed steps in a row. */
  #failures = 0;
  /** The match of the step before. */
  #last: string | null = null;

  constructor(context: FightContext, pauseMs = 50, retryMs = 1000, whenDone = () => {}) {
    this.revision = context.revision ?? FIGHT_REVISION;
    this.#context = context;
    this.#pauseMs = pauseMs;
    this.#retryMs = retryMs;
    this.#whenDone = whenDone;
  }

  start(): void {
    if (this.#timer.pending || this.#timer.stopped) return;
    const { store, log } = this.#context;
    const { revision } = this;
    try {
      if (store.listFightsToRefresh(revision, 1).length > 0)
        log('info', 'fight.backfill.start', { revision });
    } catch (error) {
      log('warn', 'fight.backfill.failed', { revision, error: errorMessage(error) });
    }
    this.#timer.next(0);
  }

  stop(): void {
    this.#timer.stop();
  }

  #tick(): void {
    try {
      this.#step();
    } catch (error) {
      const fields = { revision: this.revision, error: errorMessage(error) };
      if (!this.#retries(fields)) this.#giveUp({ ...fields, attempt: this.#failures });
    }
  }

  #step(): void {
    const { store, log } = this.#context;
    const { revision } = this;
    const listed = store.listFightsToRefresh(revision, this.#deferred.size + 1);
    const entry = listed.find(({ matchId }) => !this.#deferred.has(matchId));
    if (entry === undefined) {
      this.#failures = 0;
      const counts = { matches: this.#done, kept: this.#kept, deferred: this.#deferred.size };
      if (this.#done > 0) log('info', 'fight.backfill.done', { ...counts, revision });
      this.#whenDone();
      return;
    }
    const { matchId, state } = entry;
    if (matchId === this.#last) {
      log('warn', 'fight.backfill.stuck', { matchId, state, revision });
      this.stop();
      return;
    }
    try {
      const outcome = refreshMatchFight(this.#context, entry);
      if (outcome === 'kept') this.#kept += 1;
      if (outcome === 'deferred') this.#deferred.add(matchId);
    } catch (error) {
      const fields = { matchId, revision, error: errorMessage(error) };
      if (this.#retries(fields)) return;
      log('warn', 'fight.backfill.failed', { ...fields, attempt: this.#failures });
      try {
        this.#passOver(matchId, state);
      } catch (error) {
        this.#giveUp({ matchId, revision, error: errorMessage(error) });
        return;
      }
    }
    this.#failures = 0;
    this.#last = matchId;
    this.#done += 1;
    this.#timer.next(this.#pauseMs);
  }

  /** Whether the failed step will be tried again; each time the wait is twice as long. */
  #retries(fields: LogFields): boolean {
    this.#failures += 1;
    if (this.#failures > FIGHT_BACKFILL_RETRIES) return false;
    this.#context.log('warn', 'fight.backfill.failed', { ...fields, attempt: this.#failures });
    this.#timer.next(this.#retryMs * 2 ** (this.#failures - 1));
    return true;
  }

  /** Takes a match off the list that nothing could be stored for, so that the others have their turn. */
  #passOver(matchId: string, state: string | null): void {
    const { store } = this.#context;
    const { revision } = this;
    if (state !== null) store.markFightChecked(matchId, revision);
    else {
      const detail = 'The fight could not be recorded.';
      store.recordFight({ matchId, revision, state: 'unreadable', detail });
    }
  }

  #giveUp(fields: LogFields): void {
    this.#context.log('warn', 'fight.backfill.stopped', fields);
    this.stop();
  }
}
