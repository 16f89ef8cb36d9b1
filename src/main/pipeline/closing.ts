// Stores a closed match and brings everything that follows in line with the store's answer.

import { existsSync } from 'node:fs';
import { basename } from 'node:path';
import { errorMessage } from '@orvane/base';
import {
  type EvidenceSliceWrite,
  holdKind,
  type SessionEvent,
  type SessionMatch,
  warningsWithSlice,
} from '@orvane/engine';
import { type CodedMessage, coded } from '@orvane/shared';
import { EVIDENCE_DIR, type IngestResult, type PendingSliceKind } from '@orvane/store';
import type { LogFields } from '../log/json-lines.ts';
import { troubleInShort } from '../words/record-trouble.ts';
import type { PipelineContext } from './context.ts';
import type { RunRecord } from './run-record.ts';
import type { UnsavedMatch } from './unsaved-matches.ts';

type MatchClosed = Extract<SessionEvent, { kind: 'match-closed' }>;

/** What an earlier try to store the match came to. */
interface EarlierTry extends Pick<UnsavedMatch, 'missing' | 'reason'> {
  /** The match was stored and counted, without its slice. */
  wasImported: boolean;
}

export function onMatchClosed(
  context: PipelineContext,
  run: RunRecord,
  event: MatchClosed,
  earlier: EarlierTry | null = null,
): void {
  const { log, store } = context;
  const { key, match } = event;
  const { matchId } = match;
  const { path } = match.evidence;
  const slice = run.unwrittenSlices.get(key) ?? null;
  run.unwrittenSlices.delete(key);
  if (matchId === null) {
    keepUnidentified(context, run, event);
    if (slice !== null) {
      const counter = 'matchesUnidentified';
      closeAgain(context, run, event, { slice, missing: 'slice', counter });
    }
    tell(context, run, event, null, null);
    return;
  }
  if (earlier === null)
    log(match.status === 'complete' ? 'info' : 'warn', 'match.closed', logFields(run, event));
  run.store({
    prepare: () => store.prepareIngest(match),
    write: () => {
      const previous = storedSlice(context, matchId);
      const ingest = store.driver.transaction(() => {
        if (earlier?.missing === 'record' && path !== null) store.forgetPendingSlice(path);
        return store.ingest(match);
      });
      return { previous, ingest };
    },
    done: ({ previous, ingest }) => {
      // An import can have brought the slice by now.
      if (earlier?.wasImported || isNews(ingest)) run.counters.matchesImported += 1;
      followStored(context, run, event, slice, ingest, previous);
      tell(context, run, event, ingest, null);
    },
    failed: (error, cause) => {
      keepUnstored(context, run, event, { slice, error, cause, earlier });
      tell(context, run, event, null, error);
    },
  });
}

function isNews({ status }: IngestResult): boolean {
  return status === 'imported' || status === 'updated';
}

function tell(
  { drift, listeners }: PipelineContext,
  { kind, source }: RunRecord,
  { key, match, closeReason }: MatchClosed,
  ingest: IngestResult | null,
  error: string | null,
): void {
  // An import does so for many matches at once: to count what drift held back takes a look at all of it.
  if (kind === 'live') drift.refresh();
  listeners.emit('match-closed', { source, key, match, closeReason, ingest, error });
}

function logFields({ source }: RunRecord, { key, match, closeReason }: MatchClosed): LogFields {
  const { matchId, status, counts, extras, holds, warnings, connections, evidence, timing } = match;
  return {
    source,
    key,
    matchId,
    status,
    closeReason,
    frames: counts.frames,
    matchFrames: counts.matchFrames,
    unknownPacketIds: counts.unknownPacketIds,
    selfAttribution: extras.selfAttribution,
    holds: holds.length,
    warnings: warnings.length,
    endTransport: connections.endTransport,
    evidence: evidence.path && basename(evidence.path),
    evidenceBytes: evidence.bytes,
    evidencePackets: evidence.packets,
    startedAt: timing.startedAt,
    endedAt: timing.endedAt,
    closedAt: timing.closedAt,
  };
}

/** A match that nothing names cannot be stored. Its slice is kept: a later protocol may read more in it. */
function keepUnidentified(context: PipelineContext, run: RunRecord, event: MatchClosed): void {
  const { key, match } = event;
  run.counters.matchesUnidentified += 1;
  context.log('warn', 'match.unidentified', logFields(run, event));
  run.addWarning(unidentifiedNotice(key, match));
  keepPending(context, run, match, 'unidentified', null);
}

/** Why a match without an id is not stored, for the player. */
export function unidentifiedNotice(key: string, { holds, evidence }: SessionMatch): CodedMessage {
  const lostStart = holds.length > 0 && holds.every((hold) => holdKind(hold) === 'start-not-captured');
  const undecoded = evidence.path === null ? 'import.no-id.undecoded' : 'import.no-id.undecoded-kept';
  return coded(lostStart ? 'import.no-id.start-lost' : undecoded, { key });
}

/** The slice that the store names for the match now. */
function storedSlice({ store }: PipelineContext, matchId: string): string | null {
  try {
    return store.committedSlice(matchId)?.path ?? null;
  } catch {
    // The ingest that follows meets the same trouble and tells it.
    return null;
  }
}

interface Refusal {
  slice: EvidenceSliceWrite | null;
  error: string;
  cause: unknown;
  earlier: EarlierTry | null;
}

function keepUnstored(
  context: PipelineContext,
  run: RunRecord,
  event: MatchClosed,
  { slice, error, cause, earlier }: Refusal,
): void {
  const { log, status } = context;
  const { key, match } = event;
  const matchId = String(match.matchId);
  const isLive = run.kind === 'live';
  const hasSlice = match.evidence.path !== null;
  const reason = troubleInShort(cause);
  if (reason.text !== earlier?.reason?.text)
    log('error', 'ingest.failed', { key, matchId, error, evidenceKept: hasSlice });
  const params = { match: matchId, error: reason };
  const countNotStored = (evidenceKept: boolean) => {
    run.counters.matchesNotStored += 1;
    if (!evidenceKept) run.counters.matchesNotKept += 1;
    run.addWarning(coded(evidenceKept ? 'import.not-stored' : 'import.not-stored-lost', params));
    const notice = evidenceKept ? 'pipeline.not-stored' : 'pipeline.not-stored-lost';
    if (isLive) status.noticeIngest(coded(notice, params));
  };
  if (isLive && !hasSlice) {
    status.noticeIngest(coded('pipeline.not-stored-waiting', params));
    closeAgain(context, run, event, { slice, missing: 'all', reason, lose: countNotStored });
    return;
  }
  countNotStored(hasSlice);
  if (earlier?.missing !== 'record') keepPending(context, run, match, 'not-stored', error);
  if (isLive) {
    const counter = 'matchesNotStored';
    closeAgain(context, run, event, { slice, missing: 'record', reason, counter });
  }
}

interface Unsaved extends Pick<UnsavedMatch, 'missing'> {
  /** What could not be written. */
  slice: EvidenceSliceWrite | null;
  /** Why, as the log was told. */
  reason?: CodedMessage | null;
  /** Where the match is counted until then. */
  counter?: 'matchesImported' | 'matchesNotStored' | 'matchesUnidentified' | null;
  /** Hears at the end whether the slice at least could be written. */
  lose?: (evidenceKept: boolean) => void;
}

/** Lets a live match close once more when the disk may have room, as if for the first time. */
function closeAgain(
  context: PipelineContext,
  run: RunRecord,
  event: MatchClosed,
  { slice, missing, reason = null, counter = null, lose }: Unsaved,
): void {
  const { evidence, log, unsaved } = context;
  const { matchId } = event.match;
  let { match } = event;
  const writeSlice = () => {
    const { path } = match.evidence;
    // An earlier try can have written it.
    if (slice === null || (path !== null && existsSync(path))) return;
    const warnings = warningsWithSlice(match.warnings);
    match = { ...match, warnings, evidence: { ...match.evidence, path: evidence.write(slice) } };
  };
  const waiting: UnsavedMatch = {
    kind: 'match',
    matchId,
    bytes: slice?.bytes.length ?? 0,
    missing,
    reason,
    retry() {
      try {
        writeSlice();
      } catch (error) {
        // The store may have room all the same.
        if (missing !== 'all' || slice === null) throw error;
        run.unwrittenSlices.set(event.key, slice);
      }
      if (counter !== null) run.counters[counter] -= 1;
      const wasImported = counter === 'matchesImported';
      onMatchClosed(context, run, { ...event, match }, { missing, wasImported, reason: waiting.reason });
    },
    lose() {
      let error = waiting.reason?.text;
      let isKept = false;
      try {
        // From a slice, the next start stores the match.
        writeSlice();
        isKept = match.evidence.path !== null;
      } catch (cause) {
        error = errorMessage(cause);
      }
      const lost = missing === 'slice' ? 'evidence.lost' : 'match.lost';
      if (!isKept) log('error', lost, { key: event.key, matchId, error });
      lose?.(isKept);
      return !isKept && missing !== 'slice';
    },
  };
  unsaved.add(waiting);
}

function followStored(
  context: PipelineContext,
  run: RunRecord,
  event: MatchClosed,
  slice: EvidenceSliceWrite | null,
  ingest: IngestResult,
  previous: string | null,
): void {
  const { key, match, closeReason } = event;
  const { status, matchId, issues, contentHash } = ingest;
  if (run.kind === 'live') context.status.noticeIngest(null);
  else run.results.push({ matchId, status });
  context.log('info', 'ingest', { key, matchId, status, issues, contentHash });
  context.evidence.tidy(match, ingest, previous);

  // The store takes the slice of a copy for a match that has none. Without its slice, a better copy passes for a duplicate.
  if (slice !== null && status !== 'conflict') {
    if (status === 'updated') context.unsaved.forgetSlices(matchId);
    const counter = isNews(ingest) ? 'matchesImported' : null;
    closeAgain(context, run, event, { slice, missing: 'slice', counter });
  }
  if (status === 'conflict') run.addWarning(coded('import.conflict', { match: matchId }));
  if (status !== 'duplicate') {
    if (run.kind === 'live') context.changes.announce(status, matchId);
    else context.changes.batch(status, matchId);
  }

  if (match.status !== 'complete') {
    const params = { match: matchId, status: match.status, reason: closeReason ?? 'unknown' };
    const [hold] = match.holds;
    run.addWarning(
      hold === undefined
        ? coded('import.incomplete', params)
        : coded('import.incomplete-hold', { ...params, hold }),
    );
  }
}

/** Lists a slice that no stored match names, for the next start to read again. */
function keepPending(
  { log, store }: PipelineContext,
  { source }: RunRecord,
  { matchId, evidence, timing, holds }: SessionMatch,
  kind: PendingSliceKind,
  error: string | null,
): void {
  if (evidence.path === null) return;
  const file = basename(evidence.path);
  const path = `${EVIDENCE_DIR}/${file}`;
  try {
    const observedAt = timing.startedAt;
    const { inserted } = store.recordPendingSlice({ kind, path, matchId, observedAt, source, holds, error });
    log('info', 'evidence.pending', { file, kind, inserted });
  } catch (cause) {
    // The next start finds the file all the same, as one that no row names.
    log('error', 'evidence.pending-failed', { file, kind, error: errorMessage(cause) });
  }
}
