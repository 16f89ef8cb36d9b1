// Drops the frames of old attempts, as the player chose. What was derived from them stays.

import { plausibleNow } from '@orvane/base';
import type { FrameRetention } from '@orvane/shared';
import type { SqlInteger, SqliteDriver } from '@orvane/store';
import { COSMO_REVISION } from './attempt-row.ts';
import type { CosmoContext } from './context.ts';
import { deleteFrames } from './frames.ts';
import { LAST_SEEN } from './read/order.ts';
import type { CosmoPruneResult } from './types.ts';

const DAY_MS = 86_400_000;

/**
 * Keeps the frames of attempts at another revision, because these attempts have yet to be derived again. Only tests set
 * `revision`, to prune as a later build would.
 */
export function pruneFrames(
  { driver, now }: CosmoContext,
  retention: FrameRetention,
  revision = COSMO_REVISION,
): CosmoPruneResult {
  if (retention.kind === 'keep-all') return { attempts: 0, frames: 0 };
  const at = now();
  const [isOld, bound] =
    retention.kind === 'keep-days'
      ? [`${LAST_SEEN} < ?`, daysBefore(plausibleNow(Date.parse(at), newestSeen(driver)), retention.days)]
      : [
          `battle_uid NOT IN (
             SELECT battle_uid FROM cosmo_attempts ORDER BY ${LAST_SEEN} DESC, battle_uid DESC LIMIT ?
           )`,
          retention.count,
        ];
  const old = driver
    .prepare<{ battle_uid: SqlInteger }>(
      `SELECT battle_uid FROM cosmo_attempts
       WHERE frames_pruned_at IS NULL AND derived_revision = ? AND ${isOld}`,
    )
    .all(revision, bound);
  if (old.length === 0) return { attempts: 0, frames: 0 };
  return driver.transaction(() => {
    let frames = 0;
    for (const { battle_uid } of old) {
      frames += deleteFrames(driver, battle_uid);
      driver
        .prepare('UPDATE cosmo_attempts SET frames_pruned_at = ?, updated_at = ? WHERE battle_uid = ?')
        .run(at, at, battle_uid);
    }
    return { attempts: old.length, frames };
  });
}

function newestSeen(driver: SqliteDriver): number | null {
  const { newest } = driver
    .prepare<{ newest: string | null }>(`SELECT max(${LAST_SEEN}) AS newest FROM cosmo_attempts`)
    .get()!;
  return newest === null ? null : Date.parse(newest);
}

function daysBefore(ms: number, days: number): string {
  return new Date(ms - days * DAY_MS).toISOString();
}
