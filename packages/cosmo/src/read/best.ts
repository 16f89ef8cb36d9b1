// The best attempt at a boss, step and EX stage.
import type { BestAttempt } from '@orvane/shared';
import type { SqlInteger, SqliteDriver } from '@orvane/store';
import type { AttemptRow } from '../attempt-row.ts';
import { ATTEMPT_ORDER_KEY } from './order.ts';

/** The highest score, and the earliest of equal ones; an attempt that was given up has none. */
export function bestOf(
  driver: SqliteDriver,
  { mode, raid_group, step, ex_stage }: AttemptRow,
): BestAttempt | null {
  const best = driver
    .prepare<{ battle_uid: SqlInteger; score: number; damage_share_bp: number | null; turns: number | null }>(
      `SELECT battle_uid, score, damage_share_bp, turns FROM cosmo_attempts
       WHERE mode = ? AND raid_group IS ? AND step IS ? AND ex_stage IS ? AND gave_up = 0 AND score IS NOT NULL
       ORDER BY score DESC, ${ATTEMPT_ORDER_KEY}, battle_uid LIMIT 1`,
    )
    .get(mode, raid_group, step, ex_stage);
  if (best === undefined) return null;
  const { battle_uid, score, damage_share_bp, turns } = best;
  return { battleUid: String(battle_uid), score, damageShareBp: damage_share_bp, turns };
}
