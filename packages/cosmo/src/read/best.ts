// The best attempt at a boss, step and EX stage.
import type { SqlInteger, SqliteDriver } from '@orvane/store';
import type { AttemptRow } from '../attempt-row.ts';
import type { CosmoBestRef } from '../types.ts';
import { ATTEMPT_ORDER_KEY } from './order.ts';

export interface BestRow {
  battle_uid: SqlInteger;
  score: number;
  damage_share_bp: number | null;
  turns: number | null;
}

export type Stage = Pick<AttemptRow, 'mode' | 'raid_group' | 'step' | 'ex_stage'>;

/** The highest score, and the earliest of equal ones; an attempt that was given up has none. */
export const BEST_FIRST = `score DESC, ${ATTEMPT_ORDER_KEY}, battle_uid`;
export const SCORED = 'gave_up = 0 AND score IS NOT NULL';

export function bestOf(
  driver: SqliteDriver,
  { mode, raid_group, step, ex_stage }: Stage,
): CosmoBestRef | null {
  const row = driver
    .prepare<BestRow>(
      `SELECT battle_uid, score, damage_share_bp, turns FROM cosmo_attempts
       WHERE mode = ? AND raid_group IS ? AND step IS ? AND ex_stage IS ? AND ${SCORED}
       ORDER BY ${BEST_FIRST} LIMIT 1`,
    )
    .get(mode, raid_group, step, ex_stage);
  return row === undefined ? null : bestRefOf(row);
}

export function bestRefOf({ battle_uid, score, damage_share_bp, turns }: BestRow): CosmoBestRef {
  return { battleUid: String(battle_uid), score, damageShareBp: damage_share_bp, turns };
}
