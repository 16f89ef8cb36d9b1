// Names an imported match as the player remembers it: by its time and opponent. The log never gets the opponent's name,
// as it may be passed on.
import type { SessionMatch } from '@orvane/engine';
import { type CodedMessage, coded, shortened } from '@orvane/shared';
import { readable } from '../catalog/player-text.ts';

/** Swedish writes a date as 2026-11-18 20:30, which is read in every language. */
const WHEN = new Intl.DateTimeFormat('sv-SE', { dateStyle: 'short', timeStyle: 'short' });

export function matchName({ decoded, timing }: SessionMatch): CodedMessage {
  const at = timing.startedAt ?? timing.endedAt ?? timing.closedAt;
  const when = at === null ? coded('format.time.unknown') : WHEN.format(new Date(at));
  // A side that could not be read has no profile, and what stands in the place of a name may be anything.
  const side = decoded?.opponent ?? null;
  const name = side !== null && 'profile' in side ? side.profile?.name : null;
  return typeof name === 'string' && name !== ''
    ? coded('import.match', { opponent: shortened(readable(name)), when })
    : coded('import.match-unnamed', { when });
}
