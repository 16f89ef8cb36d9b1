// The rows below an attempt: the units and the record of its end, and the totals of its fight. Each row is the list of
// its values in the order of the table's columns, so that what is stored can be compared with what was derived.
import { NO_FIGHT, type PveAttempt, type RaidRecord } from '@orvane/engine';
import { outValue, type SqlInteger, type SqliteDriver, type SqlValue } from '@orvane/store';
import { flag } from './attempt-row.ts';
import { canonicalJson } from './canonical.ts';
import type { StoredFight } from './types.ts';

type Values = SqlValue[];

const FIGHT_TABLES = ['cosmo_fights', 'cosmo_fight_units', 'cosmo_fight_added'] as const;
const END_TABLES = ['cosmo_attempt_units', 'cosmo_records', ...FIGHT_TABLES] as const;

type FightRows = Record<(typeof FIGHT_TABLES)[number], Values[]>;
type EndRows = Record<(typeof END_TABLES)[number], Values[]>;

/** The fight of an attempt that was put together from two copies: its middle is missing. */
export const JOINED_FIGHT: StoredFight = { ...NO_FIGHT, state: 'partial', partial: 'joined' };

export function endRows(
  battleUid: SqlInteger,
  { end, fight }: { end: PveAttempt['end']; fight: StoredFight },
): EndRows {
  return {
    cosmo_attempt_units: (end?.units ?? []).map((unit, ordinal) => [
      battleUid,
      ordinal,
      unit.side,
      unit.slot,
      unit.battleUnitId,
      unit.templateId,
      unit.level,
      flag(unit.leader),
      flag(unit.boss),
      unit.hpEnd,
      unit.hpMax,
      flag(unit.down),
      unit.dealt,
      unit.taken,
      unit.healed,
      unit.element?.value ?? null,
    ]),
    cosmo_records: end?.record ? [[battleUid, ...recordValues(end.record)]] : [],
    ...fightRows(battleUid, fight),
  };
}

export function recordValues(record: RaidRecord): Values {
  return [
    record.raidGroup,
    record.gradeRaw,
    record.score,
    record.exStage,
    record.addedIntRaw,
    JSON.stringify(record.templates),
    record.gearUidCount,
  ];
}

function fightRows(battleUid: SqlInteger, fight: StoredFight): FightRows {
  return {
    cosmo_fights: [[battleUid, fight.state, fight.partial, fight.turns, fight.unexplainedHits]],
    cosmo_fight_units: fight.units.map((unit) => [
      battleUid,
      unit.side,
      unit.battleUnitId,
      unit.templateId,
      unit.turns,
      unit.skills,
      unit.reactions,
      unit.novaBursts,
      unit.damage,
      unit.effective,
      unit.overkill,
      unit.dotDamage,
      unit.hits,
      unit.crits,
      unit.grazes,
      unit.biggestHit,
      unit.biggestTarget,
      unit.biggestSkillId,
      unit.biggestTurn,
      unit.taken,
      unit.absorbed,
      unit.received,
      unit.healingGiven,
      unit.healingReceived,
      unit.unknownHealsGiven,
      unit.unknownHealsReceived,
      unit.kills,
      unit.falls,
      unit.fellOnTurn,
      unit.down ? 1 : 0,
      unit.hpStart,
      unit.hpEnd,
      unit.maxHp,
    ]),
    cosmo_fight_added: fight.added.map(({ side, buffId, damage, effective, overkill, hits }, ordinal) => [
      battleUid,
      ordinal,
      side,
      buffId,
      damage,
      effective,
      overkill,
      hits,
    ]),
  };
}

// ---- In the database. ----

export function insertEndRows(driver: SqliteDriver, rows: EndRows): void {
  for (const [table, list] of Object.entries(rows)) {
    for (const values of list) {
      driver.prepare(`INSERT INTO ${table} VALUES (${values.map(() => '?').join(', ')})`).run(...values);
    }
  }
}

export function deleteEndRows(driver: SqliteDriver, uid: SqlInteger): void {
  deleteFrom(driver, END_TABLES, uid);
}

export function deleteFightRows(driver: SqliteDriver, uid: SqlInteger): void {
  deleteFrom(driver, FIGHT_TABLES, uid);
}

function deleteFrom(driver: SqliteDriver, tables: readonly string[], uid: SqlInteger): void {
  for (const table of tables) driver.prepare(`DELETE FROM ${table} WHERE battle_uid = ?`).run(uid);
}

/** Whether exactly these rows are stored, in this order. */
export function sameAsStored(driver: SqliteDriver, uid: SqlInteger, rows: EndRows): boolean {
  return END_TABLES.every((table) => {
    const stored = driver.prepare(`SELECT * FROM ${table} WHERE battle_uid = ? ORDER BY rowid`).all(uid);
    // As the driver reads them back.
    const derived = rows[table].map((values) => values.map(outValue));
    return canonicalJson(stored.map(Object.values)) === canonicalJson(derived);
  });
}
