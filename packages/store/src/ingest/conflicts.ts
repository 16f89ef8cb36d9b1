// Clears recorded conflicts that are none: the two copies differ only because one saw less of the match.
import type { StoreContext } from '../context.ts';
import type { SqlInteger } from '../driver.ts';
import { visibilityHashes } from '../hashes.ts';
import { normalize } from '../make-record.ts';
import { getSetting, setSetting } from '../settings.ts';
import { selfTeamOf } from '../stored-record.ts';
import { sawEndOf } from './which-copy-wins.ts';

/** Marks the repair as done. Holds the ids of the matches that it cleared. */
const CONFLICT_VISIBILITY_REPAIR_SETTING = 'conflict_visibility_repair';

/**
 * Clears the conflict flag of every match whose conflicts are all explained. Runs once for each database: older
 * versions took every copy that saw less of a match for a conflict.
 */
export function repairVisibilityConflicts(context: StoreContext): string[] {
  const { driver } = context;
  if (getSetting(context, CONFLICT_VISIBILITY_REPAIR_SETTING) !== null) return [];
  return driver.transaction(() => {
    // Starts from the few recorded conflicts, not from the many matches. A match without a recorded conflict keeps its
    // flag.
    const flagged = driver
      .prepare<{ match_id: SqlInteger }>(
        `SELECT match_id FROM matches
         WHERE match_id IN (SELECT match_id FROM orphans WHERE kind = 'conflict') AND conflict = 1
         ORDER BY match_id`,
      )
      .all();
    const cleared = flagged.filter(({ match_id }) => !conflictStands(context, match_id, null));
    if (cleared.length > 0) {
      const now = context.now();
      const clear = driver.prepare('UPDATE matches SET conflict = 0, updated_at = ? WHERE match_id = ?');
      for (const { match_id } of cleared) clear.run(now, match_id);
    }
    const ids = cleared.map(({ match_id }) => match_id.toString());
    setSetting(context, CONFLICT_VISIBILITY_REPAIR_SETTING, JSON.stringify({ cleared: ids }));
    return ids;
  });
}

/** Whether a match is still in conflict with some copy. Copies with the content hash `except` do not count. */
export function conflictStands(context: StoreContext, matchId: SqlInteger, except: string | null): boolean {
  return context.driver
    .prepare<{ id: SqlInteger }>(
      `SELECT id FROM orphans
       WHERE match_id = ?1 AND kind = 'conflict' AND (?2 IS NULL OR content_hash IS NOT ?2)
       ORDER BY id`,
    )
    .all(matchId, except)
    .some(({ id }) => !orphanExplained(context, id));
}

/** Reads one payload at a time, since each holds a whole match. */
function orphanExplained(context: StoreContext, id: SqlInteger): boolean {
  const { payload } = context.driver
    .prepare<{ payload: string }>('SELECT payload FROM orphans WHERE id = ?')
    .get(id)!;
  return conflictExplained(context, payload);
}

/** Whether the two copies of a recorded conflict differ only in what one of them did not see. */
function conflictExplained({ identityKey }: StoreContext, payloadJson: string): boolean {
  try {
    const { stored, incoming } = parseExact(payloadJson) as ConflictPayload;
    if (typeof stored.content_hash !== 'string') return false;
    const record = normalize(incoming.decoded, identityKey);
    const bothComplete = stored.status === 'complete' && incoming.status === 'complete';
    // Neither copy missed anything, so they really contradict each other.
    if (bothComplete && selfTeamOf(record) !== null) return false;
    const end = {
      self: sawEndOf(incoming.status, incoming.timing?.endedAt),
      other: sawEndOf(stored.status),
    };
    return visibilityHashes(incoming.decoded, identityKey, end, record).core.includes(stored.content_hash);
  } catch {
    // A payload that cannot be read explains nothing; the match stays in conflict for the player to see.
    return false;
  }
}

interface ConflictPayload {
  stored: { status?: unknown; content_hash?: unknown };
  incoming: { status?: unknown; timing?: { endedAt?: string | null }; decoded?: unknown };
}

/** Parses JSON. An integer too large for a number becomes a bigint, so that no digit is lost. */
export function parseExact(text: string): unknown {
  return JSON.parse(text, (_key, value: unknown, { source }: { source?: string }) =>
    typeof value === 'number' && !Number.isSafeInteger(value) && source && /^-?\d+$/.test(source)
      ? BigInt(source)
      : value,
  );
}
