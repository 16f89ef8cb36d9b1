// Drops the frames of old attempts, as the player chose. What was derived from them stays.
import type { SqliteDriver } from '@orvane/store';
import { COSMO_REVISION } from './attempt-row.ts';
import type { CosmoContext } from './context.ts';
import { deleteFrames } from './frames.ts';
import { SERVER_SECOND } from './read/order.ts';
import type { CosmoPruneResult, FrameRetention } from './types.ts';

const DAY_SECONDS = 86_400;
/** A clock this far ahead of the newest attempt is taken for wrong. */
const CLOCK_AHEAD_MAX_SECONDS = 365 * DAY_SECONDS;

/** Leaves the frames of attempts at another revision: they have yet to be derived again. */
export function pruneFrames(
  { driver, now }: CosmoContext,
  retention: FrameRetention,
  revision = COSMO_REVISION,
): CosmoPruneResult {
  if (retention.kind === 'keep-all') return { attempts: 0, frames: 0 };
  const at = now();
  const due = 'SELECT battle_uid FROM cosmo_attempts WHERE frames_pruned_at IS NULL AND derived_revision = ?';
  const old =
    retention.kind === 'keep-days'
      ? driver
          .prepare(`${due} AND ${SERVER_SECOND} < ?`)
          .all(revision, plausibleSecond(driver, at) - retention.days * DAY_SECONDS)
      : driver
          .prepare(
            `${due} AND battle_uid NOT IN (
               SELECT battle_uid FROM cosmo_attempts ORDER BY ${SERVER_SECOND} DESC, battle_uid DESC LIMIT ?
             )`,
          )
          .all(revision, retention.count);
  if (old.length === 0) return { attempts: 0, frames: 0 };
  return driver.transaction(() => {
    let frames = 0;
    for (const { battle_uid } of old) {
      frames += deleteFrames(driver, battle_uid as bigint);
      driver
        .prepare('UPDATE cosmo_attempts SET frames_pruned_at = ?, updated_at = ? WHERE battle_uid = ?')
        .run(at, at, battle_uid!);
    }
    return { attempts: old.length, frames };
  });
}

/** With a clock set far into the future, every attempt would be too old. Age then counts from the newest one. */
function plausibleSecond(driver: SqliteDriver, at: string): number {
  const now = Date.parse(at) / 1000;
  const { newest } = driver
    .prepare<{ newest: number | null }>(`SELECT max(${SERVER_SECOND}) AS newest FROM cosmo_attempts`)
    .get()!;
  return newest !== null && now - newest > CLOCK_AHEAD_MAX_SECONDS ? newest : now;
}
