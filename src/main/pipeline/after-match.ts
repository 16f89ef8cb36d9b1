// What follows the end of a match: its lines in the log, and all that must be in line with the store's answer.

import { basename } from 'node:path';
import { errorMessage } from '@orvane/base';
import { holdKind, type SessionEvent, type SessionMatch } from '@orvane/engine';
import { type CodedMessage, coded } from '@orvane/shared';
import { EVIDENCE_DIR, type IngestResult, type PendingSliceKind } from '@orvane/store';
import type { LogFields } from '../log/json-lines.ts';
import type { PipelineContext } from './context.ts';
import { matchName } from './match-name.ts';
import type { RunRecord } from './run-record.ts';

export type MatchClosed = Extract<SessionEvent, { kind: 'match-closed' }>;

/** A match without an id cannot be stored, which the player is told as well. */
export function logClosed({ log }: PipelineContext, run: RunRecord, event: MatchClosed): void {
  const { match } = event;
  const fields = logFields(run, event);
  if (match.matchId !== null) {
    log(match.status === 'complete' ? 'info' : 'warn', 'match.closed', fields);
    return;
  }
  log('warn', 'match.unidentified', fields);
  run.warn('match', unidentifiedNotice(match));
}

export function tellClosed(
  { drift, listeners }: PipelineContext,
  { kind, source }: RunRecord,
  { key, match, closeReason }: MatchClosed,
  ingest: IngestResult | null,
  error: string | null,
): void {
  // Not for each match of an import: the drift's counts are read from the store every time.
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

/** Why a match without an id is not stored, for the player. */
export function unidentifiedNotice(match: SessionMatch): CodedMessage {
  const { holds, evidence } = match;
  const lostStart = holds.length > 0 && holds.every((hold) => holdKind(hold) === 'start-not-captured');
  const undecoded = evidence.path === null ? 'import.no-id.undecoded' : 'import.no-id.undecoded-kept';
  return coded(lostStart ? 'import.no-id.start-lost' : undecoded, { key: matchName(match) });
}

export function followStored(
  context: PipelineContext,
  run: RunRecord,
  event: MatchClosed,
  ingest: IngestResult,
  previous: string | null,
): void {
  const { key, match } = event;
  const { status, matchId, issues, contentHash } = ingest;
  if (run.kind === 'live') context.status.noticeIngest(null);
  else run.results.push({ matchId, status });
  context.log('info', 'ingest', { key, matchId, status, issues, contentHash });
  context.evidence.tidy(match, ingest, previous);

  if (status === 'conflict') run.warn('match', coded('import.conflict', { match: matchName(match) }));
  if (status !== 'duplicate') {
    if (run.kind === 'live') context.changes.announce(status, matchId);
    else context.changes.batch(status, matchId);
  }

  if (match.status !== 'complete') {
    const params = { match: matchName(match), status: match.status };
    const [hold] = match.holds;
    run.warn(
      'match',
      hold === undefined
        ? coded('import.incomplete', params)
        : coded('import.incomplete-hold', { ...params, hold }),
    );
  }
}

/** Lists a slice that no stored match names, for the next start to read again. */
export function listPending(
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
    // The next start finds the file all the same, as a slice that the store does not name.
    log('error', 'evidence.pending-failed', { file, kind, error: errorMessage(cause) });
  }
}
