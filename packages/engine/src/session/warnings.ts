// What the session tells of trouble: its warnings, the notes that ride on a flow's next frame, and protocol drift.
import {
  connectionKey,
  type FrameEvent,
  type FrameWarning,
  type StreamWarning,
  ticksToIsoString,
} from '@orvane/capture';
import { MAX_STORED, STORED_SECONDS } from '../server-floods.ts';
import type { DriftReport, SessionWarning } from '../types.ts';
import {
  type FlowGaps,
  type FlowNote,
  NO_NOTES,
  type SessionState,
  type TrackedConnection,
  type TrackedMatch,
} from './state.ts';

/** A flow keeps no more notes and gaps than this; each was told of when it came. */
const MAX_FLOW_NOTES = 1024;

/** More flows than can be open: what was told of one that never opened would otherwise wait for good. */
const MAX_NOTED_FLOWS = 256;

/** Nobody reads more, and a flood of damaged frames could bring any number. */
const MAX_MATCH_WARNINGS = 10_000;

export function isoOf(ticks: bigint | null, tsResolution: number): string | null {
  return ticks === null ? null : ticksToIsoString(ticks, tsResolution);
}

export function matchIdText(match: TrackedMatch | null): string | null {
  return match === null || match.matchId === null ? null : String(match.matchId);
}

export function isLive(match: TrackedMatch | null): match is TrackedMatch {
  return match !== null && !match.finalized;
}

export function emitWarning(session: SessionState, warning: SessionWarning): void {
  session.stats.warnings += 1;
  session.events.push({ kind: 'warning', warning });
}

/** Warns of a frame, and puts the text on the match it concerns. */
export function warn(
  session: SessionState,
  kind: 'match' | 'evidence',
  message: string,
  frame: FrameEvent | null,
  match: TrackedMatch | null,
  matchId = matchIdText(match),
): void {
  if (match !== null) addWarning(match, message);
  emitWarning(session, {
    kind,
    message,
    at: frame && ticksToIsoString(frame.arrivalTicks, frame.tsResolution),
    flowKey: frame?.flowKey ?? null,
    matchKey: match?.key ?? null,
    matchId,
    frame: null,
  });
}

/** Counts a packet that is to have something stored; true when its server has sent too many of its kind. */
export function isFlood(session: SessionState, frame: FrameEvent): boolean {
  const count = session.settings.floods?.count(frame);
  if (count === 'last') {
    const message = `${MAX_STORED} packets ${frame.packetId} came from ${frame.src} within ${STORED_SECONDS} s: more are passed over`;
    warn(session, 'match', message, frame, null);
  }
  return count === 'refused';
}

function addWarning({ warnings }: TrackedMatch, text: string): void {
  if (warnings.length < MAX_MATCH_WARNINGS) warnings.push(text);
}

export function emitDrift(
  session: SessionState,
  report: Pick<DriftReport, 'kind' | 'reasons' | 'details' | 'flowKey' | 'at'>,
  match: TrackedMatch | null,
): void {
  session.stats.drift += 1;
  const { kind, at, flowKey, reasons, details } = report;
  session.events.push({
    kind: 'drift',
    drift: { kind, at, matchKey: match?.key ?? null, matchId: matchIdText(match), flowKey, reasons, details },
  });
}

// ---- Notes: the warnings of the capture stages, on their way to the match they concern. ----

export function onWarning(session: SessionState, event: StreamWarning | FrameWarning): void {
  const { flowKey, code } = event;
  const conn = session.connections.get(connectionKey(event.flow)) ?? null;
  const match = conn !== null && isLive(conn.match) ? conn.match : null;
  const kind = 'resync' in event ? 'frame' : 'stream';
  const note: FlowNote = { text: `${kind} ${code} on ${flowKey}: ${event.message}`, gap: null, lost: false };
  if ('resync' in event) {
    note.lost = event.resync || code === 'skipped-bytes';
  } else if (code === 'gap') {
    const text = `${event.missingBytes ?? 0} byte(s) missing at offset ${event.streamOffset}`;
    note.gap = { flow: event.flow, flowKey, text };
    note.lost = true;
  }
  let notes = session.flowNotes.get(flowKey);
  if (notes === undefined) {
    notes = [];
    session.flowNotes.set(flowKey, notes);
  }
  notes.push(note);
  if (notes.length > MAX_FLOW_NOTES) notes.shift();
  if (session.flowNotes.size > MAX_NOTED_FLOWS) {
    const [oldest] = session.flowNotes.keys();
    settleNotes(session, oldest!, null);
  }

  if (kind === 'frame' && code === 'truncated') settleNotes(session, flowKey, conn);
  emitWarning(session, {
    kind,
    message: note.text,
    at: ticksToIsoString(event.arrivalTicks, event.tsResolution),
    flowKey,
    matchKey: match?.key ?? null,
    matchId: matchIdText(match),
    frame: null,
  });
}

/** Takes what was declared on a flow since its last frame. */
export function takeNotes(session: SessionState, flowKey: string): readonly FlowNote[] {
  const notes = session.flowNotes.get(flowKey);
  if (notes === undefined) return NO_NOTES;
  session.flowNotes.delete(flowKey);
  return notes;
}

/** Places the notes of a flow that ended without another frame to carry them. */
export function settleNotes(session: SessionState, flowKey: string, conn: TrackedConnection | null): void {
  const notes = takeNotes(session, flowKey);
  if (notes.length === 0 || conn?.kind === 'headless') return;
  const match = conn?.kind === 'match' ? conn.match : session.owner;
  if (isLive(match)) chargeNotes(match, notes);
}

/** Makes notes the match's own warnings and gaps. */
export function chargeNotes(match: TrackedMatch, notes: readonly FlowNote[]): void {
  for (const { text, gap } of notes) {
    addWarning(match, text);
    if (gap !== null) addGap(match.gaps, gap);
  }
}

export function addGap(gaps: FlowGaps, { flow, flowKey, text }: NonNullable<FlowNote['gap']>): void {
  const known = gaps.get(flowKey);
  if (known === undefined) gaps.set(flowKey, { flow, texts: [text] });
  else if (known.texts.length < MAX_FLOW_NOTES) known.texts.push(text);
}
