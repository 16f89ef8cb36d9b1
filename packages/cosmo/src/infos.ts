// What the game told of the player's standing in the raid, kept once however many captures saw it.
import { sha256Hex } from '@orvane/base';
import { ticksToIsoString } from '@orvane/capture';
import type { PveInfo, RaidRecord } from '@orvane/engine';
import type { SqlInteger, SqliteDriver } from '@orvane/store';
import { exactUid } from './battle-uid.ts';
import { canonicalJson } from './canonical.ts';
import type { CosmoContext } from './context.ts';
import { recordValues } from './end-rows.ts';
import { type RecordRow, recordOf } from './read/records.ts';
import type { CosmoInfoEntry, CosmoRecordStatus } from './types.ts';

/** How far apart two captures may date the same acknowledgement. */
const INFO_TWIN_MS = 2000;

/**
 * Looks for a twin in two steps: SQL compares the plain figures and the time, then the records of
 * each candidate are compared as canonical text. Only without a twin is a new entry written.
 */
export function ingestInfo({ driver, now }: CosmoContext, info: PveInfo): CosmoRecordStatus {
  const { mode, result, seasonHigh, total, f2Raw, f4Raw, f5Raw, records, unexpectedFields } = info;
  const observedAt = ticksToIsoString(info.arrivalTicks, info.tsResolution);
  const after = info.afterBattleUid === null ? null : exactUid(info.afterBattleUid);
  // These values fill both the WHERE of the search and the first columns of the INSERT, so their
  // order must fit both statements.
  const figures = [mode, result?.value ?? null, seasonHigh, total, f2Raw, f4Raw, f5Raw, unexpectedFields];
  // Nothing reads the hash, but the table demands one in each row. Twins are found by their figures, below.
  const contentHash = sha256Hex(canonicalJson(info));
  const told = canonicalJson(records);

  // One transaction holds the search and the writes, so an entry is never left without its
  // records.
  return driver.transaction(() => {
    // The columns that may be null are compared with IS, because in SQL null = null is not true
    // and such a twin would be missed. With several twins, the oldest is taken.
    const twin = driver
      .prepare<{ id: number; after_battle_uid: SqlInteger | null }>(
        `SELECT id, after_battle_uid FROM cosmo_info
         WHERE mode = ? AND result_raw IS ? AND season_high IS ? AND total IS ? AND f2_raw IS ?
           AND f4_raw IS ? AND f5_raw IS ? AND unexpected_fields = ? AND observed_at BETWEEN ? AND ?
         ORDER BY id`,
      )
      .all(...figures, shifted(observedAt, -INFO_TWIN_MS), shifted(observedAt, INFO_TWIN_MS))
      .find(({ id }) => canonicalJson(storedRecords(driver, id)) === told);
    if (twin !== undefined) {
      // A twin may know the attempt that the stored entry lacks. A link that is there already is
      // never changed: after null and then uid 5, a later copy that says 9 leaves 5.
      if (twin.after_battle_uid === null && after !== null) {
        driver.prepare('UPDATE cosmo_info SET after_battle_uid = ? WHERE id = ?').run(after, twin.id);
      }
      return 'duplicate';
    }
    const { lastInsertRowid } = driver
      .prepare(
        `INSERT INTO cosmo_info (mode, result_raw, season_high, total, f2_raw, f4_raw, f5_raw,
           unexpected_fields, observed_at, after_battle_uid, content_hash, imported_at)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      )
      .run(...figures, observedAt, after, contentHash, now());
    // Nine values in the order of the table's columns: the entry's id, the ordinal and the seven
    // of recordValues. A change to that list has to fit this table too.
    const insert = driver.prepare('INSERT INTO cosmo_info_records VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)');
    for (const [ordinal, record] of records.entries()) {
      insert.run(lastInsertRowid, ordinal, ...recordValues(record));
    }
    return 'imported';
  });
}

/**
 * Gives UTC text with milliseconds: 12:00:00.000Z shifted by -2000 is 11:59:58.000Z. BETWEEN
 * includes both bounds, so a difference of exactly 2000 ms still makes a twin.
 */
function shifted(at: string, milliseconds: number): string {
  return new Date(Date.parse(at) + milliseconds).toISOString();
}

/**
 * The order matters to the search for twins: the same records in another order make another text,
 * and so another entry.
 */
function storedRecords(driver: SqliteDriver, infoId: number): RaidRecord[] {
  return driver
    .prepare<RecordRow>(
      `SELECT raid_group, grade_raw, score, ex_stage, added_int_raw, templates, gear_uid_count
       FROM cosmo_info_records WHERE info_id = ? ORDER BY ordinal`,
    )
    .all(infoId)
    .map(recordOf);
}

/** The latest first. A limit of -1 means none to SQLite. No screen lists these entries yet. */
export function infos({ driver }: CosmoContext, { limit = -1 }: { limit?: number } = {}): CosmoInfoEntry[] {
  // The uid is read as text because a JavaScript number cannot hold every 64-bit integer exactly.
  // The id serves to fetch the records and is then dropped from the entry.
  return driver
    .prepare<Omit<CosmoInfoEntry, 'records'> & { id: number }>(
      `SELECT id, mode, observed_at AS observedAt, result_raw AS resultRaw, season_high AS seasonHigh, total,
         f2_raw AS f2Raw, f4_raw AS f4Raw, f5_raw AS f5Raw, unexpected_fields AS unexpectedFields,
         CAST(after_battle_uid AS TEXT) AS afterBattleUid
       FROM cosmo_info ORDER BY observed_at DESC, id DESC LIMIT ?`,
    )
    .all(limit)
    .map(({ id, ...info }) => ({ ...info, records: storedRecords(driver, id) }));
}
