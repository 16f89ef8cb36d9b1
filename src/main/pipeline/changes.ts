// Announces which stored matches changed: those of a live run at once, those of an import a batch at a time,
// because every announcement makes the screens read the store again.
import { errorMessage, inSteps } from '@orvane/base';
import type { MatchesChange } from '@orvane/shared';
import type { Log } from '../log/json-lines.ts';
import type { Listeners } from './listeners.ts';

/** What has to be done with changed matches before anybody hears of them, in short steps. */
export type Preparation = (change: MatchesChange) => Generator<void, void>;

export class MatchChanges {
  readonly #listeners: Listeners;
  readonly #log: Log;
  readonly #preparations: Preparation[] = [];
  #told = Promise.resolve();
  readonly #batched = new Map<MatchesChange['reason'], Set<string>>();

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
      await inSteps(this.#tell({ reason, matchIds }));
    })();
  }

  /** Settled when every change that was announced has been told. */
  get told(): Promise<void> {
    return this.#told;
  }

  batch(reason: MatchesChange['reason'], matchId: string): void {
    this.#batched.getOrInsertComputed(reason, () => new Set()).add(matchId);
  }

  *flush(): Generator<void, void> {
    const batches = [...this.#batched];
    this.#batched.clear();
    for (const [reason, ids] of batches) yield* this.#tell({ reason, matchIds: [...ids] });
  }

  *#tell(change: MatchesChange): Generator<void, void> {
    for (const prepare of this.#preparations) {
      try {
        yield* prepare(change);
      } catch (error) {
        this.#log('error', 'listener.failed', { listener: 'matches-changed', error: errorMessage(error) });
      }
    }
    this.#listeners.emit('matches-changed', change);
  }
}
