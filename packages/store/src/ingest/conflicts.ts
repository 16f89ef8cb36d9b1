// Tells which recorded conflicts only come from a copy that saw less of the match, and clears those.
import type { SessionMatch } from '@orvane/engine';
import type { StoreContext } from '../context.ts';
import type { SqlInteger } from '../driver.ts';
import { visibilityHashes } from '../hashes.ts';
import { idText } from '../ids.ts';
import { normalize } from '../make-record.ts';
import { getSetting, setSetting } from '../settings.ts';
import type { StoredMatch } from './stored-match.ts';
import { sawEndOf } from './which-copy-wins.ts';
import { selfTeamOf } from './write-match.ts';

/** Present once the repair has run, with what it cleared. */
const CONFLICT_VISIBILITY_REPAIR_SETTING = 'conflict_visibility_repair';

/**
 * Clears the flag of every match whose conflicts are all explained. It runs once in a database's life: at first, every
 * copy that saw less of a match was a conflict.
 */
export function repairVisibilityConflicts(context: StoreContext): void {
  const { driver } = context;
  if (getSetting(context, CONFLICT_VISIBILITY_REPAIR_SETTING) !== null) return;
  driver.transaction(() => {
    // Found by way of the orphans: a match without one stays in conflict, and the matches are many.
    const cleared = driver
      .prepare<{ match_id: SqlInteger }>(
        `SELECT match_id FROM matches
         WHERE match_id IN (SELECT match_id FROM orphans WHERE kind = 'conflict') AND conflict = 1
         ORDER BY match_id`,
      )
      .all()
      .map(({ match_id }) => match_id)
      .filter((matchId) => !conflictStands(context, matchId, null));
    const clear = driver.prepare('UPDATE matches SET conflict = 0, updated_at = ? WHERE match_id = ?');
    for (const matchId of cleared) clear.run(context.now(), matchId);
    setSetting(
      context,
      CONFLICT_VISIBILITY_REPAIR_SETTING,
      JSON.stringify({ cleared: cleared.map((matchId) => idText(matchId)) }),
    );
  });
}

/** Whether a match is still in conflict with some copy, other than that of the hash given. */
export function conflictStands(context: StoreContext, matchId: SqlInteger, except: string | null): boolean {
  return context.driver
    .prepare<{ payload: string }>(
      `SELECT payload FROM orphans
       WHERE match_id = ?1 AND kind = 'conflict' AND (?2 IS NULL OR content_hash IS NOT ?2)`,
    )
    .all(matchId, except)
    .some(({ payload }) => !conflictExplained(context, payload));
}

/** Whether the copy in a conflict's payload would have had the stored core if it had seen what it missed. */
function conflictExplained({ identityKey }: StoreContext, payloadJson: string): boolean {
  try {
    const { stored, incoming } = parseExact(payloadJson) as ConflictPayload;
    if (stored.content_hash === null) return false;
    const record = normalize(incoming.decoded, identityKey);
    const bothComplete = stored.status === 'complete' && incoming.status === 'complete';
    if (bothComplete && selfTeamOf(record) !== null) return false;
    const end = {
      self: sawEndOf(incoming.status, incoming.timing.endedAt) ?? true,
      other: sawEndOf(stored.status),
    };
    return visibilityHashes(incoming.decoded, identityKey, end, record).core.includes(stored.content_hash);
  } catch {
    // A payload that cannot be read explains nothing; the match stays in conflict for the player to see.
    return false;
  }
}

interface ConflictPayload {
  stored: Pick<StoredMatch, 'status' | 'content_hash'>;
  incoming: SessionMatch;
}

/** Parses JSON with every digit of an integer that a number cannot hold. */
export function parseExact(text: string): unknown {
  return JSON.parse(text, (_key, value: unknown, { source }: { source?: string }) =>
    typeof value === 'number' && !Number.isSafeInteger(value) && source && /^-?\d+$/.test(source)
      ? BigInt(source)
      : value,
  );
}
