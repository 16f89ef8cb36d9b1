// Reads the totals of an attempt's fight back. No screen shows them yet.
import type { PveAddedDamage, PveFightUnit } from '@orvane/engine';
import type { SqlInteger, SqliteDriver } from '@orvane/store';
import type { StoredFight } from '../types.ts';

const UNIT = `side, battle_unit_id AS battleUnitId, template_id AS templateId, turns, skills, reactions,
  nova_bursts AS novaBursts, damage, effective, overkill, dot_damage AS dotDamage, hits, crits, grazes,
  biggest_hit AS biggestHit, biggest_target AS biggestTarget, biggest_skill_id AS biggestSkillId,
  biggest_turn AS biggestTurn, taken, absorbed, received, healing_given AS healingGiven,
  healing_received AS healingReceived, unknown_heals_given AS unknownHealsGiven,
  unknown_heals_received AS unknownHealsReceived, kills, falls, fell_on_turn AS fellOnTurn, down,
  hp_start AS hpStart, hp_end AS hpEnd, max_hp AS maxHp`;

/** Null for an attempt from an older build, which stored no fights. */
export function readFight(driver: SqliteDriver, uid: SqlInteger): StoredFight | null {
  const fight = driver
    .prepare<Omit<StoredFight, 'units' | 'added'>>(
      'SELECT state, partial, turns, unexplained_hits AS unexplainedHits FROM cosmo_fights WHERE battle_uid = ?',
    )
    .get(uid);
  if (fight === undefined) return null;
  const units = driver
    .prepare<Omit<PveFightUnit, 'down'> & { down: number }>(
      `SELECT ${UNIT} FROM cosmo_fight_units WHERE battle_uid = ? ORDER BY rowid`,
    )
    .all(uid)
    .map((unit) => ({ ...unit, down: unit.down === 1 }));
  const added = driver
    .prepare<PveAddedDamage>(
      `SELECT side, buff_id AS buffId, damage, effective, overkill, hits
       FROM cosmo_fight_added WHERE battle_uid = ? ORDER BY ordinal`,
    )
    .all(uid);
  return { ...fight, units, added };
}
