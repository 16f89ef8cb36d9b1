// Keeps live matches that the disk did not take, and what the lobby showed beside them, and tries again while the
// application runs.
import { errorMessage, inSteps } from '@orvane/base';
import type { CodedMessage } from '@orvane/shared';
import type { Log } from '../log/json-lines.ts';
import { troubleInShort } from '../words/record-trouble.ts';
import type { StatusBoard } from './status.ts';

const RETRY_MS = 10_000;
/** How long tries may fail before the rest is left for later: a locked database takes a second to refuse a match. */
const PATIENCE_MS = 500;
const MOST = { match: 20, observation: 500 };
/** Enough for any one match. */
const MAX_BYTES = 128 * 1024 * 1024;

export interface UnsavedMatch {
  /** Of an observation, the match that it was made in, if any. */
  matchId: string | null;
  kind: keyof typeof MOST;
  /** What its evidence slice takes of the memory. */
  bytes: number;
  /** What the disk does not have of it. The player hears that it waits when that is all. */
  missing: 'all' | 'record' | 'slice';
  /** Why it waits, as the log was told last. */
  reason: CodedMessage | null;
  /** Takes the match's whole way again, which can end with it being added anew. Throws when it cannot even begin. */
  retry(): void;
  /** Saves what takes no more than a moment, and tells what becomes of the match without another try. True for a lost one. */
  lose(): boolean;
}

export class UnsavedMatches {
  readonly #log: Log;
  readonly #status: StatusBoard;
  /** The oldest first. */
  readonly #matches = new Set<UnsavedMatch>();
  readonly #timer: NodeJS.Timeout;

  constructor(log: Log, status: StatusBoard) {
    this.#log = log;
    this.#status = status;
    status.matchesWaiting = () => this.onlyHere().length;
    this.#timer = setInterval(() => void inSteps(this.retry()), RETRY_MS).unref();
  }

  add(match: UnsavedMatch): void {
    this.#matches.add(match);
    const alike = [...this.#matches].filter(({ kind }) => kind === match.kind);
    let left = alike.length;
    let bytes = alike.reduce((sum, kept) => sum + kept.bytes, 0);
    for (const oldest of alike) {
      if (left <= MOST[match.kind] && bytes <= MAX_BYTES) break;
      this.#giveUp(oldest);
      left -= 1;
      bytes -= oldest.bytes;
    }
    this.#status.publish();
  }

  /** Those that end with this process. */
  onlyHere(): UnsavedMatch[] {
    return [...this.#matches].filter(({ missing }) => missing === 'all');
  }

  /** The store has a better copy of this match than those whose slices wait. */
  forgetSlices(matchId: string): void {
    for (const match of this.#matches)
      if (match.matchId === matchId && match.missing === 'slice') this.#matches.delete(match);
  }

  #giveUp(match: UnsavedMatch): boolean {
    this.#matches.delete(match);
    return match.lose();
  }

  /** Tries each match once, a match a step. They keep their order. */
  *retry(): Generator<void, void> {
    if (this.#matches.size === 0) return;
    const start = performance.now();
    let isPatient = true;
    for (const match of [...this.#matches]) {
      // Another round can have had it, or all was given up.
      if (!this.#matches.delete(match)) continue;
      if (!isPatient) {
        this.#matches.add(match);
        continue;
      }
      const others = this.#matches.size;
      try {
        match.retry();
      } catch (error) {
        this.#matches.add(match);
        const { kind, matchId } = match;
        const reason = troubleInShort(error);
        if (kind === 'match' && reason.text !== match.reason?.text)
          this.#log('warn', 'match.retry-failed', { matchId, error: errorMessage(error) });
        match.reason = reason;
      }
      if (this.#matches.size > others) isPatient = performance.now() - start <= PATIENCE_MS;
      if (isPatient) yield;
    }
    this.#status.publish();
  }

  /** Gives up what is left, as the store is about to close; answers the matches that are lost with it. */
  close(): UnsavedMatch[] {
    clearInterval(this.#timer);
    return [...this.#matches].filter((match) => this.#giveUp(match));
  }
}
