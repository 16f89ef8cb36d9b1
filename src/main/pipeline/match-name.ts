// Names a match as the player remembers it: by its time, and where nothing is passed on, also by its opponent.
import type { SessionMatch } from '@orvane/engine';
import { type CodedMessage, coded, shortened } from '@orvane/shared';
import { readable } from '../catalog/player-text.ts';

/** A form that every language reads. */
const WHEN = new Intl.DateTimeFormat('sv-SE', { dateStyle: 'short', timeStyle: 'short' });

/** For the capture's status, which also stands in the log and the diagnostics. */
export function matchTime({ timing }: Pick<SessionMatch, 'timing'>): CodedMessage | string {
  const at = timing.startedAt ?? timing.endedAt ?? timing.closedAt;
  return at === null ? coded('format.time.unknown') : WHEN.format(new Date(at));
}

/** For the answer to an import, which only the player sees. */
export function matchName({ decoded, timing }: Pick<SessionMatch, 'decoded' | 'timing'>): CodedMessage {
  const when = matchTime({ timing });
  const side = decoded?.opponent ?? null;
  const name = side !== null && 'profile' in side ? side.profile?.name : null;
  return typeof name === 'string' && name !== ''
    ? coded('import.match', { opponent: shortened(readable(name)), when })
    : coded('import.match-unnamed', { when });
}
