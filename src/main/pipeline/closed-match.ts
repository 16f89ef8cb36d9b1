// A closed match on its way to the disk: its evidence slice, and its row in the store. What the disk refuses of a live
// match is tried again until the disk has it.
import { errorMessage } from '@orvane/base';
import { type EvidenceSliceWrite, warningsWithSlice } from '@orvane/engine';
import { type CaptureCounters, type CodedMessage, coded } from '@orvane/shared';
import type { IngestResult, PendingSliceKind } from '@orvane/store';
import { troubleInShort } from '../words/record-trouble.ts';
import {
  followStored,
  listPending,
  logClosed,
  type MatchClosed,
  storedSlice,
  tellClosed,
} from './after-match.ts';
import type { PipelineContext } from './context.ts';
import { matchName } from './match-name.ts';
import type { RunRecord } from './run-record.ts';
import type { Missing, WaitingWrite } from './unsaved-matches.ts';

export function saveClosedMatch(context: PipelineContext, run: RunRecord, event: MatchClosed): void {
  logClosed(context, run, event);
  const closed = new ClosedMatch(context, run, event);
  closed.save();
  if (closed.matchId === null) tellClosed(context, run, event, null, null);
  // An import can be repeated from its file.
  if (run.kind === 'live' && closed.missing !== null) context.unsaved.add(closed);
}

class ClosedMatch implements WaitingWrite {
  readonly kind = 'match';
  readonly matchId: string | null;
  reason: CodedMessage | null = null;
  readonly #context: PipelineContext;
  readonly #run: RunRecord;
  /** The match in it names its slice as soon as that is written. */
  #event: MatchClosed;
  /** A match without an id gets none. One that was refused for good may be read from its slice by a later start. */
  #row: 'none' | 'waiting' | 'stored' | 'refused';
  /** The store did not have the match, or not as good. */
  #isNews = false;
  /** What could not be written of the slice, until the store knows the match with it. */
  #slice: EvidenceSliceWrite | null;
  /** Whether the slice is listed for the next start to read. */
  #isListed = false;
  #counted: readonly (keyof CaptureCounters)[] = [];

  constructor(context: PipelineContext, run: RunRecord, event: MatchClosed) {
    this.#context = context;
    this.#run = run;
    this.#event = event;
    this.matchId = event.match.matchId;
    this.#row = this.matchId === null ? 'none' : 'waiting';
    this.#slice = run.unwrittenSlices.get(event.key) ?? null;
    run.unwrittenSlices.delete(event.key);
  }

  // ---- What the disk has of it. ----

  get #hasSlice(): boolean {
    return this.#event.match.evidence.path !== null;
  }

  get missing(): Missing | null {
    if (this.#row === 'waiting') return this.#hasSlice ? 'row' : 'all';
    return this.#slice === null ? null : 'slice';
  }

  get bytes(): number {
    return this.#slice?.bytes.length ?? 0;
  }

  #countsAs(): (keyof CaptureCounters)[] {
    if (this.#isNews) return ['matchesImported'];
    if (this.#row === 'none') return ['matchesUnidentified'];
    if (this.#row === 'stored' || this.missing === 'all') return [];
    return this.#hasSlice ? ['matchesNotStored'] : ['matchesNotStored', 'matchesNotKept'];
  }

  /** To be called after each change: lets go of a slice that the disk has, and corrects the run's counters. */
  #settle(): void {
    if (this.#hasSlice) this.#slice = null;
    const { counters } = this.#run;
    for (const counter of this.#counted) counters[counter] -= 1;
    this.#counted = this.#countsAs();
    for (const counter of this.#counted) counters[counter] += 1;
  }

  // ---- Its way there. ----

  /** Brings the match into the store, or lists the slice of one that has no id. */
  save(): void {
    const { matchId } = this;
    if (matchId === null) {
      this.#list('unidentified', null);
      this.#settle();
      return;
    }
    const { store } = this.#context;
    const { match } = this.#event;
    const { path } = match.evidence;
    this.#run.store({
      write: () => {
        const previous = storedSlice(store, matchId);
        const ingest = store.driver.transaction(() => {
          if (this.#isListed && path !== null) store.forgetPendingSlice(path);
          return store.ingest(match);
        });
        return { previous, ingest };
      },
      done: ({ previous, ingest }) => this.#onStored(ingest, previous),
      failed: (error, cause) => this.#onRefused(error, cause),
    });
  }

  retry(): void {
    try {
      this.#writeSlice();
    } catch (error) {
      // The store may have room all the same.
      if (this.missing !== 'all') throw error;
    }
    this.save();
  }

  giveUp(): boolean {
    const wasOnlyHere = this.missing === 'all';
    let error = this.reason?.text;
    try {
      // From a slice, the next start stores the match.
      this.#writeSlice();
    } catch (cause) {
      error = errorMessage(cause);
    }
    if (this.#row === 'waiting') this.#row = 'refused';
    this.#settle();
    if (wasOnlyHere) this.#tellRefused();
    if (this.#hasSlice) return false;
    const { key } = this.#event;
    this.#context.log('error', wasOnlyHere ? 'match.lost' : 'evidence.lost', {
      key,
      matchId: this.matchId,
      error,
    });
    return wasOnlyHere;
  }

  #writeSlice(): void {
    if (this.#slice === null || this.#hasSlice) return;
    const path = this.#context.evidence.write(this.#slice);
    const { match } = this.#event;
    const warnings = warningsWithSlice(match.warnings);
    this.#event = { ...this.#event, match: { ...match, warnings, evidence: { ...match.evidence, path } } };
  }

  #onStored(ingest: IngestResult, previous: string | null): void {
    const { status, matchId } = ingest;
    const wasStored = this.#row === 'stored';
    // The store takes the slice of any copy for a match that has none: a worse one must not bring its own meanwhile.
    if (status === 'updated' && this.#slice !== null && !this.#hasSlice)
      this.#context.unsaved.forgetSlices(matchId);
    if (status === 'conflict') this.#slice = null;
    this.#row = 'stored';
    this.#isNews ||= status === 'imported' || status === 'updated';
    this.reason = null;
    this.#settle();
    followStored(this.#context, this.#run, this.#event, ingest, previous);
    if (!wasStored) this.#tell(ingest, null);
  }

  #onRefused(error: string, cause: unknown): void {
    // The match itself is safe, and only its slice goes on waiting.
    if (this.#row === 'stored') throw cause;
    const { key } = this.#event;
    const reason = troubleInShort(cause);
    if (reason.text !== this.reason?.text)
      this.#context.log('error', 'ingest.failed', {
        key,
        matchId: this.matchId,
        error,
        evidenceKept: this.#hasSlice,
      });
    this.reason = reason;
    if (this.#run.kind === 'file') this.#row = 'refused';
    this.#list('not-stored', error);
    this.#settle();
    this.#tellRefused();
    this.#tell(null, error);
  }

  #list(kind: PendingSliceKind, error: string | null): void {
    if (this.#isListed || !this.#hasSlice) return;
    listPending(this.#context, this.#run, this.#event.match, kind, error);
    this.#isListed = true;
  }

  // ---- What is told of it. ----

  #tellRefused(): void {
    const error = this.reason ?? coded('error.reason.other');
    if (this.#run.kind === 'file') {
      const params = { match: matchName(this.#event.match), error };
      this.#run.addWarning(coded(this.#hasSlice ? 'import.not-stored' : 'import.not-stored-lost', params));
      return;
    }
    const params = { match: String(this.matchId), error };
    const waits = this.missing === 'all' ? 'pipeline.not-stored-waiting' : 'pipeline.not-stored-lost';
    this.#context.status.noticeIngest(coded(this.#hasSlice ? 'pipeline.not-stored' : waits, params));
  }

  #tell(ingest: IngestResult | null, error: string | null): void {
    tellClosed(this.#context, this.#run, this.#event, ingest, error);
  }
}
