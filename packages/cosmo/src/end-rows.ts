// The rows below an attempt: the units and the record of its end, and the totals of its fight. Each row is the list of
// its values in the order of the table's columns, so that what is stored can be compared with what was derived.
import type { PveAttempt, PveFight, RaidRecord } from '@orvane/engine';
import { outValue, type SqlInteger, type SqliteDriver, type SqlRow, type SqlValue } from '@orvane/store';
import { flag } from './attempt-row.ts';
import type { StoredFight } from './types.ts';

type Values = SqlValue[];

interface FightRows {
  fight: Values;
  fightUnits: Values[];
  fightAdded: Values[];
}

interface EndRows extends FightRows {
  units: Values[];
  record: Values | null;
}

const NOTHING = { turns: null, unexplainedHits: 0, units: [], added: [] };
/** The fight of an attempt that was put together from two copies: its middle is missing. */
export const JOINED_FIGHT: StoredFight = { state: 'partial', partial: 'joined', ...NOTHING };
/** The fight of an attempt that keeps no frames. */
export const NO_FIGHT: StoredFight = { state: 'no-fight', partial: null, ...NOTHING };

export function endRows(
  battleUid: SqlInteger,
  { end, fight }: { end: PveAttempt['end']; fight: PveFight | StoredFight },
): EndRows {
  return {
    units: (end?.units ?? []).map((unit, ordinal) => [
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
    record: end?.record ? [battleUid, ...recordValues(end.record)] : null,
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

export function fightRows(battleUid: SqlInteger, fight: PveFight | StoredFight): FightRows {
  return {
    fight: [battleUid, fight.state, fight.partial, fight.turns, fight.unexplainedHits],
    fightUnits: fight.units.map((unit) => [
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
    fightAdded: fight.added.map(({ side, buffId, damage, effective, overkill, hits }, ordinal) => [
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

const TABLES = {
  units: 'cosmo_attempt_units',
  record: 'cosmo_records',
  fight: 'cosmo_fights',
  fightUnits: 'cosmo_fight_units',
  fightAdded: 'cosmo_fight_added',
} as const satisfies Record<keyof EndRows, string>;

export function insertEndRows(driver: SqliteDriver, rows: EndRows): void {
  insertAll(driver, TABLES.units, rows.units);
  if (rows.record !== null) insertAll(driver, TABLES.record, [rows.record]);
  insertFightRows(driver, rows);
}

export function insertFightRows(driver: SqliteDriver, { fight, fightUnits, fightAdded }: FightRows): void {
  insertAll(driver, TABLES.fight, [fight]);
  insertAll(driver, TABLES.fightUnits, fightUnits);
  insertAll(driver, TABLES.fightAdded, fightAdded);
}

function insertAll(driver: SqliteDriver, table: string, rows: readonly Values[]): void {
  for (const row of rows) {
    driver.prepare(`INSERT INTO ${table} VALUES (${row.map(() => '?').join(', ')})`).run(...row);
  }
}

export function deleteEndRows(driver: SqliteDriver, uid: SqlInteger): void {
  for (const table of [TABLES.units, TABLES.record]) deleteFrom(driver, table, uid);
  deleteFightRows(driver, uid);
}

export function deleteFightRows(driver: SqliteDriver, uid: SqlInteger): void {
  for (const table of [TABLES.fight, TABLES.fightUnits, TABLES.fightAdded]) deleteFrom(driver, table, uid);
}

function deleteFrom(driver: SqliteDriver, table: string, uid: SqlInteger): void {
  driver.prepare(`DELETE FROM ${table} WHERE battle_uid = ?`).run(uid);
}

/** Whether exactly these rows are stored. */
export function sameAsStored(driver: SqliteDriver, uid: SqlInteger, rows: EndRows): boolean {
  const stored = (table: string, order = 'rowid') =>
    driver.prepare(`SELECT * FROM ${table} WHERE battle_uid = ? ORDER BY ${order}`).all(uid);
  return (
    sameValues(stored(TABLES.units, 'ordinal'), rows.units) &&
    sameValues(stored(TABLES.record), rows.record === null ? [] : [rows.record]) &&
    sameValues(stored(TABLES.fight), [rows.fight]) &&
    sameValues(stored(TABLES.fightUnits), rows.fightUnits) &&
    sameValues(stored(TABLES.fightAdded, 'ordinal'), rows.fightAdded)
  );
}

function sameValues(stored: readonly SqlRow[], derived: readonly Values[]): boolean {
  return (
    stored.length === derived.length &&
    stored.every((row, place) => {
      const values = derived[place]!;
      return Object.values(row).every((value, column) => value === outValue(values[column]!));
    })
  );
}
