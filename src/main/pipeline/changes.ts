// Announces which stored matches changed: those of a live run at once, those of an import a batch at a time,
// because every announcement makes the screens read the store again.
import type { MatchesChange } from '@orvane/shared';
import type { Listeners } from './listeners.ts';

export class MatchChanges {
  readonly #listeners: Listeners;
  readonly #batched = new Map<MatchesChange['reason'], Set<string>>();

  constructor(listeners: Listeners) {
    this.#listeners = listeners;
  }

  announce(reason: MatchesChange['reason'], matchId: string): void {
    this.#listeners.emit('matches-changed', { reason, matchIds: [matchId] });
  }

  batch(reason: MatchesChange['reason'], matchId: string): void {
    this.#batched.getOrInsertComputed(reason, () => new Set()).add(matchId);
  }

  flush(): void {
    const batches = [...this.#batched];
    this.#batched.clear();
    for (const [reason, ids] of batches) {
      this.#listeners.emit('matches-changed', { reason, matchIds: [...ids] });
    }
  }
}
