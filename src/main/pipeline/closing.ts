// Stores a closed match and brings everything that follows in line with the store's answer.
import { basename } from 'node:path';
import { errorMessage } from '@orvane/capture';
import { holdKind, type SessionEvent, type SessionMatch } from '@orvane/engine';
import { type CodedMessage, coded } from '@orvane/shared';
import { EVIDENCE_DIR, type IngestResult, type PendingSliceKind } from '@orvane/store';
import { storeRefusal } from '../app/record-trouble.ts';
import type { LogFields } from '../log/json-lines.ts';
import type { PipelineContext } from './context.ts';
import type { RunRecord } from './run-record.ts';

type MatchClosed = Extract<SessionEvent, { kind: 'match-closed' }>;

export function onMatchClosed(context: PipelineContext, run: RunRecord, event: MatchClosed): void {
  const { log, store } = context;
  const { match } = event;
  const { matchId } = match;
  if (matchId === null) {
    keepUnidentified(context, run, event);
    tell(context, run, event, null, null);
    return;
  }
  log(match.status === 'complete' ? 'info' : 'warn', 'match.closed', logFields(run, event));
  run.store({
    write: () => {
      const previous = storedSlice(context, matchId);
      return { previous, ingest: store.ingest(match) };
    },
    done: ({ previous, ingest }) => {
      followStored(context, run, event, ingest, previous);
      tell(context, run, event, ingest, null);
    },
    failed: (error, cause) => {
      keepUnstored(context, run, event, matchId, error, cause);
      tell(context, run, event, null, error);
    },
  });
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
  { key, match }: MatchClosed,
  matchId: string,
  error: string,
  cause: unknown,
): void {
  const evidenceKept = match.evidence.path !== null;
  run.counters.matchesNotStored += 1;
  if (!evidenceKept) run.counters.matchesNotKept += 1;
  context.log('error', 'ingest.failed', { key, matchId, error, evidenceKept });
  const params = { match: matchId, error: storeRefusal(cause) ?? error };
  run.addWarning(coded(evidenceKept ? 'import.not-stored' : 'import.not-stored-lost', params));
  keepPending(context, run, match, 'not-stored', error);
  if (run.kind === 'live') {
    const notice = evidenceKept ? 'pipeline.not-stored' : 'pipeline.not-stored-lost';
    context.status.noticeIngest(coded(notice, params));
  }
}

function followStored(
  context: PipelineContext,
  run: RunRecord,
  { key, match, closeReason }: MatchClosed,
  ingest: IngestResult,
  previous: string | null,
): void {
  const { status, matchId, issues, contentHash } = ingest;
  if (run.kind === 'live') context.status.noticeIngest(null);
  else run.results.push({ matchId, status });
  context.log('info', 'ingest', { key, matchId, status, issues, contentHash });
  context.evidence.tidy(match, ingest, previous);

  if (status === 'imported' || status === 'updated') run.counters.matchesImported += 1;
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
