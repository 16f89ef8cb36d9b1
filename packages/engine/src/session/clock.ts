// Capture time, kept for each interface by itself, and what runs out on it.
import { giveUpOverdueEnds } from './battle-ends.ts';
import { endMatch, onTime } from './match-life.ts';
import type { Clock, SessionState } from './state.ts';

/**
 * A clock never moves back. But deadlines are checked against the time given here: what began with a late packet has
 * its full time, too.
 */
export function setClock(session: SessionState, clock: Clock): void {
  const { interfaceId, tsResolution, ticks } = clock;
  const known = session.clocks.get(interfaceId);
  if (known === undefined || known.tsResolution !== tsResolution || known.ticks < ticks) {
    session.clocks.set(interfaceId, clock);
  }
  giveUpOverdueEnds(session, clock);
  for (const match of session.matches) {
    if (match.interfaceId !== interfaceId) continue;
    if (match.tsResolution === tsResolution) onTime(session, match, ticks);
    // The interface now counts its time in other units: it belongs to another capture.
    else endMatch(session, match, match.lastTicks);
  }
  session.settings.claimer?.tick?.(interfaceId, ticks, tsResolution);
}
