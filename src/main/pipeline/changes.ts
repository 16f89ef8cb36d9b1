// Announces which stored matches changed: those of a live run when all is done that follows from the change, those of
// an import at once, a batch at a time, because every announcement makes the screens read the store again.
import { type Background, errorMessage, inBackground, inSteps } from '@orvane/base';
import type { MatchesChange } from '@orvane/shared';
import type { Log } from '../log/json-lines.ts';
import type { Listeners } from './listeners.ts';

/** What has to be done with changed matches, in short steps. */
export type Preparation = (change: MatchesChange) => Generator<void, void>;

/** How many imported matches are prepared before they are announced once more. */
const PREPARED_TOGETHER = 20;

export class MatchChanges {
  readonly #listeners: Listeners;
  readonly #log: Log;
  readonly #preparations: Preparation[] = [];
  #told = Promise.resolve();
  readonly #batched = new Map<MatchesChange['reason'], Set<string>>();
  /** What imports changed and nothing was done with yet. */
  readonly #unprepared: MatchesChange[] = [];
  #preparing: Background | null = null;

  constructor(listeners: Listeners, log: Log) {
    this.#listeners = listeners;
    this.#log = log;
  }

  beforeTelling(preparation: Preparation): void {
    this.#preparations.push(preparation);
  }

  announce(reason: MatchesChange['reason'], ...matchIds: string[]): void {
    const told = this.#told;
    this.#told = (async () => {
      await told;
      await inSteps(this.#prepare({ reason, matchIds }));
      this.#listeners.emit('matches-changed', { reason, matchIds });
    })();
  }

  /** Settled when every change that was announced has been told. */
  get told(): Promise<void> {
    return this.#told;
  }

  batch(reason: MatchesChange['reason'], matchId: string): void {
    this.#batched.getOrInsertComputed(reason, () => new Set()).add(matchId);
  }

  /** Tells what was batched. What follows from it takes longer than the import, waits for its end, and is told again. */
  flush(): void {
    for (const [reason, ids] of this.#batched) {
      const matchIds = [...ids];
      this.#listeners.emit('matches-changed', { reason, matchIds });
      if (this.#preparations.length === 0) continue;
      for (let at = 0; at < matchIds.length; at += PREPARED_TOGETHER)
        this.#unprepared.push({ reason, matchIds: matchIds.slice(at, at + PREPARED_TOGETHER) });
    }
    this.#batched.clear();
    if (this.#unprepared.length > 0) this.#preparing ??= this.#prepareRest();
  }

  /** Leaves what was not prepared to the next start. */
  stop(): void {
    this.#unprepared.length = 0;
    this.#preparing?.stop();
  }

  #prepareRest(): Background {
    const failed = (error: unknown) => this.#logFailure(error);
    const work = function* (this: MatchChanges): Generator<void, void> {
      for (let change = this.#unprepared.shift(); change !== undefined; change = this.#unprepared.shift()) {
        yield* this.#prepare(change);
        this.#listeners.emit('matches-changed', { reason: 'updated', matchIds: change.matchIds });
      }
      this.#preparing = null;
    };
    return inBackground(work.call(this), { failed });
  }

  *#prepare(change: MatchesChange): Generator<void, void> {
    for (const prepare of this.#preparations) {
      try {
        yield* prepare(change);
      } catch (error) {
        this.#logFailure(error);
      }
    }
  }

  #logFailure(error: unknown): void {
    this.#log('error', 'listener.failed', { listener: 'matches-changed', error: errorMessage(error) });
  }
}
