// Stores a closed match and brings everything that follows in line with the store's answer.
import { existsSync } from 'node:fs';
import { basename } from 'node:path';
import { errorMessage } from '@orvane/capture';
import {
  type EvidenceSliceWrite,
  holdKind,
  type SessionEvent,
  type SessionMatch,
  warningsWithSlice,
} from '@orvane/engine';
import { type CodedMessage, coded } from '@orvane/shared';
import { EVIDENCE_DIR, type IngestResult, type PendingSliceKind } from '@orvane/store';
import { storeRefusal } from '../app/record-trouble.ts';
import type { LogFields } from '../log/json-lines.ts';
import type { PipelineContext } from './context.ts';
import type { RunRecord } from './run-record.ts';

type MatchClosed = Extract<SessionEvent, { kind: 'match-closed' }>;

/** `wasImported` is for a match that this run has stored before, without its slice. */
export function onMatchClosed(
  context: PipelineContext,
  run: RunRecord,
  event: MatchClosed,
  wasImported = false,
): void {
  const { log, store } = context;
  const { key, match } = event;
  const { matchId } = match;
  const slice = run.unwrittenSlices.get(key) ?? null;
  run.unwrittenSlices.delete(key);
  if (matchId === null) {
    keepUnidentified(context, run, event);
    if (slice !== null) closeAgain(context, run, event, { slice, counter: 'matchesUnidentified' });
    tell(context, run, event, null, null);
    return;
  }
  log(match.status === 'complete' ? 'info' : 'warn', 'match.closed', logFields(run, event));
  run.store({
    prepare: () => store.prepareIngest(match),
    write: () => {
      const previous = storedSlice(context, matchId);
      return { previous, ingest: store.ingest(match) };
    },
    done: ({ previous, ingest }) => {
      // An import can have brought the slice by now.
      if (wasImported || isNews(ingest)) run.counters.matchesImported += 1;
      followStored(context, run, event, slice, ingest, previous);
      tell(context, run, event, ingest, null);
    },
    failed: (error, cause) => {
      keepUnstored(context, run, event, slice, matchId, error, cause);
      tell(context, run, event, null, error);
    },
  });
}

function isNews({ status }: IngestResult): boolean {
  return status === 'imported' || status === 'updated';
}

function tell(
  { drift, listeners }: PipelineContext,
  { source }: RunRecord,
  { key, match, closeReason }: MatchClosed,
  ingest: IngestResult | null,
  error: string | null,
): void {
  drift.refresh();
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

function keepUnstored(
  context: PipelineContext,
  run: RunRecord,
  event: MatchClosed,
  slice: EvidenceSliceWrite | null,
  matchId: string,
  error: string,
  cause: unknown,
): void {
  const { log, status } = context;
  const { key, match } = event;
  const isLive = run.kind === 'live';
  const hasSlice = match.evidence.path !== null;
  log('error', 'ingest.failed', { key, matchId, error, evidenceKept: hasSlice });
  const params = { match: matchId, error: storeRefusal(cause) ?? error };
  const countNotStored = (evidenceKept: boolean) => {
    run.counters.matchesNotStored += 1;
    if (!evidenceKept) run.counters.matchesNotKept += 1;
    run.addWarning(coded(evidenceKept ? 'import.not-stored' : 'import.not-stored-lost', params));
    const notice = evidenceKept ? 'pipeline.not-stored' : 'pipeline.not-stored-lost';
    if (isLive) status.noticeIngest(coded(notice, params));
  };
  if (isLive && !hasSlice) {
    status.noticeIngest(coded('pipeline.not-stored-waiting', params));
    const lose = (evidenceKept: boolean) => {
      if (!evidenceKept) log('error', 'match.lost', { matchId });
      countNotStored(evidenceKept);
    };
    closeAgain(context, run, event, { slice, lose });
    return;
  }
  countNotStored(hasSlice);
  keepPending(context, run, match, 'not-stored', error);
  if (isLive) closeAgain(context, run, event, { slice, counter: 'matchesNotStored' });
}

interface Unsaved {
  /** What could not be written. */
  slice: EvidenceSliceWrite | null;
  /** Where the match is counted until then. */
  counter?: 'matchesImported' | 'matchesNotStored' | 'matchesUnidentified';
  /** Hears whether the slice at least could be written since. */
  lose?: ((evidenceKept: boolean) => void) | null;
}

/** Lets a live match close once more when the disk may have room, as if for the first time. */
function closeAgain(
  context: PipelineContext,
  run: RunRecord,
  event: MatchClosed,
  { slice, counter, lose = null }: Unsaved,
): void {
  const { evidence, store, unsaved } = context;
  let { match } = event;
  const retry = () => {
    let { path } = match.evidence;
    // An earlier try can have written it.
    if (slice !== null && (path === null || !existsSync(path))) {
      path = evidence.write(slice);
      const warnings = warningsWithSlice(match.warnings);
      match = { ...match, warnings, evidence: { ...match.evidence, path } };
    }
    if (path !== null) store.forgetPendingSlice(path);
    if (counter !== undefined) run.counters[counter] -= 1;
    onMatchClosed(context, run, { ...event, match }, counter === 'matchesImported');
  };
  unsaved.add({
    kind: 'match',
    matchId: match.matchId,
    bytes: slice?.bytes.length ?? 0,
    retry,
    lose: lose && (() => lose(match.evidence.path !== null)),
  });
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

  // The store takes the slice of a copy for a match that has none.
  if (slice !== null && isNews(ingest))
    closeAgain(context, run, event, { slice, counter: 'matchesImported' });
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
