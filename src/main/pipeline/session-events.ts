// Handles what a run's session tells: the course of its matches, drift and warnings.
import type { DriftReport, SessionEvent, SessionWarning } from '@orvane/engine';
import { coded } from '@orvane/shared';
import { saveClosedMatch } from './closed-match.ts';
import type { PipelineContext } from './context.ts';
import { recordObservation } from './lobby-observations.ts';
import type { RunRecord } from './run-record.ts';

/** How many battle ends without a match a run may store. Without a limit, a crafted capture could fill the database. */
const MAX_ORPHANS = 1000;
/**
 * How many warnings about single frames an import may log. Without a limit, a bad capture would push everything else
 * out of the log. A live capture may run for days: with a limit, the log would lack what goes wrong late.
 */
const MAX_DETAILS = 1000;

export function onSessionEvent(context: PipelineContext, run: RunRecord, event: SessionEvent): void {
  const { source } = run;
  switch (event.kind) {
    case 'match-opened': {
      const { key, state, at, match } = event;
      const { clientPort, serverPort } = match.connections.battle;
      context.log('info', 'match.opened', { source, key, state, at, clientPort, serverPort });
      break;
    }
    case 'match-updated': {
      const { key, reason, state, at, match } = event;
      context.log('info', 'match.updated', { source, key, reason, state, matchId: match.matchId, at });
      break;
    }
    case 'match-closed':
      saveClosedMatch(context, run, event);
      // Stored before the next event is read, which may depend on whose match this was.
      run.writes.flush();
      break;
    case 'lobby-observation':
      recordObservation(context, run, event.observation);
      break;
    case 'drift':
      onDrift(context, run, event.drift);
      break;
    case 'warning':
      onWarning(context, run, event.warning);
      break;
  }
}

// ---- Drift. ----

const LOGGED_REASONS = 5;

function onDrift({ drift, log }: PipelineContext, run: RunRecord, report: DriftReport): void {
  const { kind, at, matchKey, matchId, flowKey, reasons } = report;
  const fields = { source: run.source, kind, at, matchKey, matchId, flowKey };
  log('warn', 'drift', { ...fields, reasons: reasons.slice(0, LOGGED_REASONS) });
  drift.add(report, run.kind === 'live');
  // Drift within a match is told with that match.
  if (matchKey === null) run.warn('packets', coded(`drift.kind.${kind}`));
}

// ---- Warnings. ----

function onWarning(context: PipelineContext, run: RunRecord, warning: SessionWarning): void {
  const { kind, at, matchKey, matchId, flowKey, message } = warning;
  const { source } = run;
  // Where the frame belongs to a match, the match itself has the same warning.
  const isDetail = kind === 'frame' || kind === 'stream';
  if (isDetail && run.kind === 'file') {
    run.details += 1;
    if (run.details === MAX_DETAILS + 1) context.log('warn', 'session.more-warnings', { source });
    if (run.details > MAX_DETAILS) return;
  }
  context.log('warn', 'session.warning', { source, kind, at, matchKey, matchId, flowKey, message });
  if (isDetail) return;
  if (kind === 'orphan-end' || kind === 'duplicate-end') recordOrphan(context, run, kind, warning);
  run.warn('packets', coded('import.engine', { detail: message }));
}

/** Stores a battle's end that belongs to no match. */
function recordOrphan(
  { log, now, store }: PipelineContext,
  run: RunRecord,
  kind: 'orphan-end' | 'duplicate-end',
  { at, matchId, message: reason, frame }: SessionWarning,
): void {
  run.orphans += 1;
  if (run.orphans > MAX_ORPHANS) return;
  // With the names that the database uses.
  const payload = frame && {
    source: run.source,
    packet_id: frame.packetId,
    sequence: String(frame.sequence),
    offset: frame.offset,
    frame_len: frame.frameLen,
    src: frame.src,
    dst: frame.dst,
    sport: frame.sport,
    dport: frame.dport,
    arrival: String(frame.arrival),
    interface: frame.interface,
  };
  const observedAt = at ?? new Date(now()).toISOString();
  run.writes.add({
    write: () => store.recordOrphan({ kind, reason, observedAt, matchId, payload }),
    done: ({ inserted }) => {
      if (!inserted) log('info', 'orphan.seen-before', { kind, matchId, at });
    },
    failed: (error) => log('error', 'orphan.record-failed', { kind, error }),
  });
}
