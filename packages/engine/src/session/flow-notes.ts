// Brings the warnings of the capture stages, such as lost bytes, to the match they concern. The next frame of the same
// flow carries them.
import {
  connectionKey,
  type Flow,
  type FrameWarning,
  type StreamWarning,
  ticksToIsoString,
} from '@orvane/capture';
import type { FlowNote } from './attributed.ts';
import type { SessionState, TrackedFlow, TrackedMatch } from './state.ts';
import { addWarning, emitWarning, matchIdText } from './warnings.ts';

/** How many notes a flow keeps. Nothing is lost with older ones: each was also emitted as a warning when it came. */
const MAX_FLOW_NOTES = 1024;

const NO_NOTES: readonly FlowNote[] = [];

export function flowOf(
  session: SessionState,
  { flow, flowKey }: { flow: Flow; flowKey: string },
): TrackedFlow {
  return session.flows.getOrInsertComputed(flowKey, () => ({
    connKey: connectionKey(flow),
    firstSequence: 0,
    notes: NO_NOTES,
    unknown: [],
  }));
}

export function onWarning(session: SessionState, event: StreamWarning | FrameWarning): void {
  const { flow, flowKey, code } = event;
  const tracked = flowOf(session, event);
  const match = session.connections.get(tracked.connKey)?.match ?? null;
  const isOfFrames = 'resync' in event;
  const kind = isOfFrames ? 'frame' : 'stream';
  const text = `${kind} ${code} on ${flowKey}: ${event.message}`;
  // Lost bytes bring two warnings: one of the stream, and one of the frame that they cut. Only the first one counts
  // them.
  const isGap = !isOfFrames && code === 'gap';
  const gap = isGap ? `${event.missingBytes} byte(s) missing at offset ${event.streamOffset}` : null;
  const lost = isGap || code === 'skipped-bytes' || (isOfFrames && event.resync);
  tracked.notes = [...tracked.notes, { text, gap, flow, flowKey, lost }].slice(-MAX_FLOW_NOTES);
  // This warning only comes when the flow is over.
  if (code === 'truncated') endFlow(session, flowKey);
  emitWarning(session, {
    kind,
    message: text,
    at: ticksToIsoString(event.arrivalTicks, event.tsResolution),
    flowKey,
    matchKey: match?.key ?? null,
    matchId: matchIdText(match),
    frame: null,
  });
}

/** Takes the notes that came since the flow's last frame. The next frame carries them. */
export function takeNotes(flow: TrackedFlow): readonly FlowNote[] {
  const { notes } = flow;
  flow.notes = NO_NOTES;
  return notes;
}

/** Forgets a flow. The notes that came since its last frame go to the match that they concern. */
export function endFlow(session: SessionState, flowKey: string): void {
  const flow = session.flows.get(flowKey);
  if (flow === undefined) return;
  session.flows.delete(flowKey);
  const conn = session.connections.get(flow.connKey);
  // A headless connection carries a fight that belongs neither to a match nor to the lobby.
  if (conn?.kind === 'headless') return;
  const match = conn?.match ?? session.owner;
  if (match !== null) chargeNotes(match, flow.notes);
}

/** Adds notes to the match's own warnings and gaps. */
export function chargeNotes(match: TrackedMatch, notes: readonly FlowNote[]): void {
  for (const note of notes) {
    addWarning(match, note.text);
    if (note.gap !== null) match.gaps.push(note);
  }
}
