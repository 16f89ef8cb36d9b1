// Makes the session's warnings, and names matches in them.
import { type FrameEvent, ticksToIsoString } from '@orvane/capture';
import { MAX_STORED, STORED_SECONDS } from '../server-floods.ts';
import type { SessionWarning } from '../types.ts';
import type { SessionState, TrackedMatch } from './state.ts';

/** Nobody reads a longer list, and a flood of damaged frames could bring any number of warnings. */
const MAX_MATCH_WARNINGS = 10_000;

export function matchIdText(match: TrackedMatch | null): string | null {
  return match === null || match.matchId === null ? null : String(match.matchId);
}

export function emitWarning(session: SessionState, warning: SessionWarning): void {
  session.stats.warnings += 1;
  session.events.push({ kind: 'warning', warning });
}

/** Emits a warning, and adds its text to the match that it concerns. */
export function warn(
  session: SessionState,
  kind: 'match' | 'evidence',
  message: string,
  frame: FrameEvent | null,
  match: TrackedMatch | null,
): void {
  if (match !== null) addWarning(match, message);
  emitWarning(session, {
    kind,
    message,
    at: frame && ticksToIsoString(frame.arrivalTicks, frame.tsResolution),
    flowKey: frame?.flowKey ?? null,
    matchKey: match?.key ?? null,
    matchId: matchIdText(match),
    frame: null,
  });
}

export function addWarning({ warnings }: TrackedMatch, text: string): void {
  if (warnings.length < MAX_MATCH_WARNINGS) warnings.push(text);
}

/** Counts a packet from which something will be stored. True if its server has sent too many packets of this kind. */
export function isFlood(session: SessionState, frame: FrameEvent): boolean {
  const count = session.settings.floods?.count(frame);
  if (count === 'last') {
    const message = `${MAX_STORED} packets ${frame.packetId} came from ${frame.src} within ${STORED_SECONDS} s: more are passed over`;
    warn(session, 'match', message, frame, null);
  }
  return count === 'refused';
}
