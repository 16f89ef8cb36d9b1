// A closed match on its way to the disk: its evidence slice, and its row in the store. What the disk refuses of a live
// match is tried again until the disk has it.
import { errorMessage } from '@orvane/base';
import { type EvidenceSliceWrite, warningsWithSlice } from '@orvane/engine';
import { type CodedMessage, coded } from '@orvane/shared';
import type { IngestResult, PendingSliceKind } from '@orvane/store';
import { troubleInShort } from '../words/record-trouble.ts';
import { followStored, listPending, logClosed, type MatchClosed, tellClosed } from './after-match.ts';
import type { PipelineContext } from './context.ts';
import { matchName } from './match-name.ts';
import type { RunRecord } from './run-record.ts';
import type { WaitingWrite } from './unsaved-matches.ts';

export function saveClosedMatch(context: PipelineContext, run: RunRecord, event: MatchClosed): void {
  logClosed(context, run, event);
  const closed = new ClosedMatch(context, run, event);
  closed.save();
  if (event.match.matchId === null) tellClosed(context, run, event, null, null);
  // A match of an import does not wait: its file can be imported again.
  if (run.kind === 'live' && !closed.isSettled) context.unsaved.add(closed);
}

class ClosedMatch implements WaitingWrite {
  isSettled = false;
  reason: CodedMessage | null = null;
  readonly #context: PipelineContext;
  readonly #run: RunRecord;
  /** Replaced once the slice is written, as the match in it names its slice. */
  #event: MatchClosed;
  /** The slice, as long as the disk does not take it. */
  #unwritten: EvidenceSliceWrite | null;
  /** Whether the store has the match, perhaps still without its slice. */
  #isStored = false;
  /** Whether the slice is listed for the next start to read. */
  #isListed = false;

  constructor(context: PipelineContext, run: RunRecord, event: MatchClosed) {
    this.#context = context;
    this.#run = run;
    this.#event = event;
    this.#unwritten = run.unwrittenSlices.get(event.key) ?? null;
    run.unwrittenSlices.delete(event.key);
  }

  get isOnlyHere(): boolean {
    return this.#event.match.matchId !== null && !this.#isStored && !this.#hasSlice;
  }

  get #hasSlice(): boolean {
    return this.#event.match.evidence.path !== null;
  }

  /** Brings the match into the store, or lists the slice of one that has no id. */
  save(): void {
    const { match, key } = this.#event;
    const { matchId, evidence } = match;
    if (matchId === null) {
      this.#run.fates.set(key, 'unidentified');
      this.#list('unidentified', null);
      this.isSettled = this.#unwritten === null;
      return;
    }
    const { store } = this.#context;
    this.#run.writes.add({
      write: () => {
        const previous = store.committedSlice(matchId)?.path ?? null;
        const ingest = store.driver.transaction(() => {
          if (this.#isListed) store.forgetPendingSlice(evidence.path!);
          return store.ingest(match);
        });
        return { previous, ingest };
      },
      done: ({ previous, ingest }) => this.#onStored(ingest, previous),
      failed: (error, cause) => this.#onRefused(error, cause),
    });
  }

  #onStored(ingest: IngestResult, previous: string | null): void {
    const { status } = ingest;
    const isFirst = !this.#isStored;
    this.#isStored = true;
    this.reason = null;
    // After a conflict, the stored match keeps its own slice, so this one is not needed.
    this.isSettled = this.#unwritten === null || status === 'conflict';
    const isNews = status === 'imported' || status === 'updated';
    if (isFirst || isNews) this.#run.fates.set(this.#event.key, isNews ? 'imported' : 'known');
    followStored(this.#context, this.#run, this.#event, ingest, previous);
    if (isFirst) tellClosed(this.#context, this.#run, this.#event, ingest, null);
  }

  #onRefused(error: string, cause: unknown): void {
    this.#noteTrouble('ingest.failed', cause);
    if (this.#isStored) return;
    this.#list('not-stored', error);
    this.#tellRefused(this.#run.kind === 'live');
    tellClosed(this.#context, this.#run, this.#event, null, error);
  }

  // ---- What the disk refused. ----

  retry(): void {
    const trouble = this.#writeSlice();
    // The store may have room for the match, even if its slice finds none.
    if (trouble === null || this.isOnlyHere) this.save();
    else this.#noteTrouble('evidence.write-failed', trouble);
  }

  /** Tries to write the slice a last time: the next start can store the match from it. */
  giveUp(): void {
    const { match, key } = this.#event;
    const trouble = this.#writeSlice();
    if (match.matchId !== null && !this.#isStored) this.#tellRefused(false);
    if (trouble === null && !this.isOnlyHere) return;
    const event = this.isOnlyHere ? 'match.lost' : 'evidence.lost';
    this.#context.log('error', event, { key, matchId: match.matchId, error: this.reason?.text });
  }

  /** Returns the failure; null when the slice is written. */
  #writeSlice(): unknown {
    if (this.#unwritten === null) return null;
    try {
      const path = this.#context.evidence.write(this.#unwritten);
      const { match } = this.#event;
      const warnings = warningsWithSlice(match.warnings);
      this.#event = { ...this.#event, match: { ...match, warnings, evidence: { ...match.evidence, path } } };
      this.#unwritten = null;
      return null;
    } catch (cause) {
      return cause;
    }
  }

  #list(kind: PendingSliceKind, error: string | null): void {
    if (this.#isListed || !this.#hasSlice) return;
    listPending(this.#context, this.#run, this.#event.match, kind, error);
    this.#isListed = true;
  }

  /** Each try fails for the same reason, so the log is told only of a new one. */
  #noteTrouble(event: string, cause: unknown): void {
    const reason = troubleInShort(cause);
    if (reason.text !== this.reason?.text) {
      const { key, match } = this.#event;
      const fields = {
        key,
        matchId: match.matchId,
        error: errorMessage(cause),
        evidenceKept: this.#hasSlice,
      };
      this.#context.log('error', event, fields);
    }
    this.reason = reason;
  }

  #tellRefused(isTriedAgain: boolean): void {
    const { key, match } = this.#event;
    const fate = this.#hasSlice ? 'not-stored' : isTriedAgain ? 'waiting' : 'lost';
    this.#run.fates.set(key, fate);
    const error = this.reason ?? coded('error.reason.other');
    if (this.#run.kind === 'file') {
      const params = { match: matchName(match), error };
      this.#run.warn(
        'match',
        coded(fate === 'lost' ? 'import.not-stored-lost' : 'import.not-stored', params),
      );
      return;
    }
    const notice = fate === 'not-stored' ? 'pipeline.not-stored' : (`pipeline.not-stored-${fate}` as const);
    this.#context.status.noticeIngest(coded(notice, { match: String(match.matchId), error }));
  }
}
