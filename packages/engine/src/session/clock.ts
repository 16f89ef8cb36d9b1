// Keeps the capture time of each interface, and ends what has run out of time.
import { giveUpOverdueEnds } from './battle-ends.ts';
import { endMatch, onTime } from './match-life.ts';
import type { Clock, SessionState } from './state.ts';

/**
 * The stored clock never moves back. But deadlines are checked against the time given here, which may be that of a late
 * packet: what began with such a packet has its full time, too.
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
    // The interface now has another resolution, so it belongs to another capture.
    else endMatch(session, match, match.lastTicks);
  }
  session.settings.claimer?.tick?.(interfaceId, ticks, tsResolution);
}
