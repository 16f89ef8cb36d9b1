// Pages of attempts, and one attempt in full.
import type { CosmoUnitEnd } from '@orvane/shared';
import type { SqlInteger, SqliteDriver, SqlValue } from '@orvane/store';
import { type AttemptRow, readAttemptRow } from '../attempt-row.ts';
import { exactUid } from '../battle-uid.ts';
import type { CosmoContext } from '../context.ts';
import type {
  CosmoAttemptSummary,
  CosmoAttemptsOptions,
  CosmoPartyMember,
  CosmoStoredAttempt,
} from '../types.ts';
import { bestOf } from './best.ts';
import { readFight } from './fights.ts';
import { ATTEMPT_ORDER_KEY, IS_EARLIER } from './order.ts';
import { type RecordRow, recordOf } from './records.ts';

/** The terms of a query's WHERE, with their values. The term TRUE is always there, so that the list is never empty. */
function attemptWhere({ mode, raidGroup, exStage, outcome, status }: CosmoAttemptsOptions): {
  terms: string[];
  params: SqlValue[];
} {
  const terms = ['TRUE'];
  const params: SqlValue[] = [];
  const columns = { mode, raid_group: raidGroup, ex_stage: exStage, outcome, status };
  for (const [column, value] of Object.entries(columns)) {
    if (value === undefined) continue;
    terms.push(`${column} = ?`);
    params.push(value);
  }
  return { terms, params };
}

/** The latest first. */
export function attempts(
  { driver }: CosmoContext,
  options: CosmoAttemptsOptions = {},
): CosmoAttemptSummary[] {
  // To SQLite, -1 is no limit.
  const { before, limit = -1, offset = 0 } = options;
  const { terms, params } = attemptWhere(options);
  if (before !== undefined) {
    terms.push(IS_EARLIER);
    params.push(exactUid(before));
  }
  return driver
    .prepare<AttemptRow>(
      `SELECT * FROM cosmo_attempts WHERE ${terms.join(' AND ')}
       ORDER BY ${ATTEMPT_ORDER_KEY} DESC, battle_uid DESC LIMIT ? OFFSET ?`,
    )
    .all(...params, limit, offset)
    .map((row) => summaryOf(driver, row));
}

/** Counts all attempts that match, on every page. */
export function attemptCount({ driver }: CosmoContext, options: CosmoAttemptsOptions = {}): number {
  const { terms, params } = attemptWhere(options);
  return driver
    .prepare<{ count: number }>(`SELECT count(*) AS count FROM cosmo_attempts WHERE ${terms.join(' AND ')}`)
    .get(...params)!.count;
}

export function attempt({ driver }: CosmoContext, battleUid: string | bigint): CosmoStoredAttempt | null {
  const uid = exactUid(battleUid);
  const row = readAttemptRow(driver, uid);
  if (row === null) return null;
  const record = driver.prepare<RecordRow>('SELECT * FROM cosmo_records WHERE battle_uid = ?').get(uid);
  return {
    ...summaryOf(driver, row),
    battleType: row.battle_type,
    exEcho: row.ex_echo,
    turnLimit: row.turn_limit,
    endReasonRaw: row.end_reason_raw,
    winnerRaw: row.winner_raw,
    retreatTurn: row.retreat_turn,
    startAckCode: row.start_ack_code,
    account: row.account,
    enemyTemplates: row.enemy_templates && JSON.parse(row.enemy_templates),
    otherIds: JSON.parse(row.other_ids),
    checks: JSON.parse(row.checks),
    schemaVersion: row.schema_version,
    derivedRevision: row.derived_revision,
    contentHash: row.content_hash,
    framesHash: row.frames_hash,
    undecodableFrames: row.undecodable_frames,
    unknownIds: row.unknown_ids,
    unnamedEnums: row.unnamed_enums,
    truncated: row.truncated === 1,
    warnings: JSON.parse(row.warnings),
    importedAt: row.imported_at,
    updatedAt: row.updated_at,
    units: unitsOf(driver, uid),
    record: record === undefined ? null : recordOf(record),
    best: bestOf(driver, row),
    fight: readFight(driver, uid),
  };
}

// ---- From rows to records. ----

function summaryOf(driver: SqliteDriver, row: AttemptRow): CosmoAttemptSummary {
  return {
    battleUid: String(row.battle_uid),
    mode: row.mode,
    raidGroup: row.raid_group,
    battleId: row.battle_id,
    step: row.step,
    exStage: row.ex_stage,
    status: row.status,
    outcome: row.outcome,
    gaveUp: row.gave_up === 1,
    cleared: booleanOf(row.cleared),
    turns: row.turns,
    bossTurns: row.boss_turns,
    damageShareBp: row.damage_share_bp,
    score: row.score,
    requestedAt: row.requested_at,
    startedAt: row.started_at,
    endedAt: row.ended_at,
    frames: row.frames,
    framesPrunedAt: row.frames_pruned_at,
    conflict: row.conflict === 1,
    checksFailed: Object.values(JSON.parse(row.checks)).filter((check) => check === false).length,
    party: partyOf(driver, row.battle_uid),
    newBest: isNewBest(driver, row),
  };
}

function partyOf(driver: SqliteDriver, uid: SqlInteger): CosmoPartyMember[] {
  return driver
    .prepare<Pick<UnitRow, 'templateId' | 'slot' | 'leader'>>(
      `SELECT template_id AS templateId, slot, leader FROM cosmo_attempt_units
       WHERE battle_uid = ? AND side = 'A' ORDER BY ordinal`,
    )
    .all(uid)
    .map((member) => ({ ...member, leader: booleanOf(member.leader) }));
}

type UnitRow = Omit<CosmoUnitEnd, Flags> & Record<Flags, number | null>;
type Flags = 'leader' | 'boss' | 'down';

function unitsOf(driver: SqliteDriver, uid: SqlInteger): CosmoUnitEnd[] {
  return driver
    .prepare<UnitRow>(
      `SELECT side, slot, battle_unit_id AS battleUnitId, template_id AS templateId, level, leader, boss,
         hp_end AS hpEnd, hp_max AS hpMax, down, dealt, taken, healed, element
       FROM cosmo_attempt_units WHERE battle_uid = ? ORDER BY ordinal`,
    )
    .all(uid)
    .map((unit) => ({
      ...unit,
      leader: booleanOf(unit.leader),
      boss: booleanOf(unit.boss),
      down: booleanOf(unit.down),
    }));
}

/** Looks for an earlier attempt that scored as much: most attempts have a recent one, so this ends soon. */
function isNewBest(driver: SqliteDriver, row: AttemptRow): boolean {
  if (row.gave_up === 1 || row.score === null) return false;
  const earlier = driver
    .prepare(
      `SELECT 1 FROM cosmo_attempts
       WHERE mode = ? AND raid_group IS ? AND step IS ? AND ex_stage IS ? AND gave_up = 0 AND score >= ?
         AND ${IS_EARLIER} LIMIT 1`,
    )
    .get(row.mode, row.raid_group, row.step, row.ex_stage, row.score, row.battle_uid);
  return earlier === undefined;
}

function booleanOf(column: number | null): boolean | null {
  return column === null ? null : column === 1;
}
