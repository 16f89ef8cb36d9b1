// How an attempt's record becomes its row, and the hashes that tell whether two copies are the same.

import { createHash } from 'node:crypto';
import { sha256Hex } from '@orvane/base';
import { ticksToIsoString } from '@orvane/capture';
import type { HeldFrame, PveAttempt } from '@orvane/engine';
import type { AttemptOutcome, AttemptStatus } from '@orvane/shared';
import type { SqlInteger, SqliteDriver } from '@orvane/store';
import { exactUid } from './battle-uid.ts';
import { canonicalJson } from './canonical.ts';
import { inOrder } from './frames.ts';

/** Raise this when `derivePveAttempt` gives other results than before: stored attempts are then derived again. */
export const COSMO_REVISION = 4;

type Flag = 0 | 1;

export type AttemptRow = {
  battle_uid: SqlInteger;
  mode: string;
  battle_type: number | null;
  raid_group: number | null;
  battle_id: number | null;
  step: number | null;
  ex_stage: number | null;
  ex_echo: number | null;
  turn_limit: number | null;
  status: AttemptStatus;
  outcome: AttemptOutcome;
  end_reason_raw: number | null;
  gave_up: Flag;
  cleared: Flag | null;
  winner_raw: number | null;
  turns: number | null;
  boss_turns: number | null;
  retreat_turn: number | null;
  damage_share_bp: number | null;
  score: number | null;
  start_ack_code: number | null;
  requested_at: string | null;
  started_at: string | null;
  ended_at: string | null;
  account: string | null;
  enemy_templates: string | null;
  other_ids: string;
  checks: string;
  schema_version: string | null;
  derived_revision: number;
  content_hash: string;
  frames_hash: string;
  frames: number;
  undecodable_frames: number;
  unknown_ids: number;
  unnamed_enums: number;
  truncated: Flag;
  warnings: string;
  conflict: Flag;
  frames_pruned_at: string | null;
  imported_at: string;
  updated_at: string;
};

export function attemptRow(attempt: PveAttempt, account: string | null, at: string): AttemptRow {
  const { start, end, tsResolution } = attempt;
  const instant = (ticks: bigint | null | undefined) =>
    ticks === null || ticks === undefined ? null : ticksToIsoString(ticks, tsResolution);
  return {
    battle_uid: exactUid(attempt.battleUid),
    mode: attempt.mode,
    battle_type: (attempt.battleType ?? end?.battleType)?.value ?? null,
    raid_group: attempt.raidGroup,
    battle_id: attempt.battleId,
    step: attempt.step,
    ex_stage: start?.exStage ?? null,
    ex_echo: attempt.exEcho,
    turn_limit: attempt.turnLimit,
    status: attempt.status,
    outcome: attempt.outcome,
    end_reason_raw: end?.reason?.value ?? null,
    gave_up: attempt.gaveUp ? 1 : 0,
    cleared: flag(end?.cleared),
    winner_raw: end?.winner?.value ?? null,
    turns: end?.turns ?? null,
    boss_turns: end?.teamBTurns ?? null,
    retreat_turn: attempt.giveUp?.turn ?? null,
    damage_share_bp: end?.shareBp ?? null,
    score: end?.score ?? null,
    start_ack_code: start?.result?.value ?? null,
    requested_at: instant(start?.requestedTicks),
    started_at: instant(attempt.startedTicks),
    ended_at: instant(end?.arrivalTicks),
    account,
    enemy_templates: attempt.enemyTemplates && JSON.stringify(attempt.enemyTemplates),
    other_ids: JSON.stringify(attempt.otherIds),
    checks: JSON.stringify(attempt.checks),
    schema_version: attempt.schemaVersion,
    derived_revision: COSMO_REVISION,
    content_hash: contentHash(attempt, account),
    frames_hash: framesHash(attempt.frames),
    frames: attempt.frames.length,
    undecodable_frames: attempt.undecodableFrames,
    unknown_ids: attempt.unknownIds,
    unnamed_enums: attempt.unnamedEnums,
    truncated: attempt.overflow > 0 ? 1 : 0,
    warnings: JSON.stringify(attempt.warnings),
    conflict: 0,
    frames_pruned_at: null,
    imported_at: at,
    updated_at: at,
  };
}

export function flag(value: boolean | null | undefined): Flag | null {
  return value === null || value === undefined ? null : value ? 1 : 0;
}

// ---- What tells copies apart. ----

/**
 * Differs between two captures of one attempt as soon as any fact or capture time differs. The account's pseudonym
 * stands in for the player's uid, which could be found out from its hash by trying.
 */
function contentHash(attempt: PveAttempt, account: string | null): string {
  return sha256Hex(canonicalJson({ ...attempt, frames: null, selfUid: account }));
}

/** The same for the same kept frames, whenever and on whatever connection they were captured. */
export function framesHash(frames: readonly HeldFrame[]): string {
  const digest = createHash('sha256');
  for (const frame of inOrder(frames)) {
    const { ordinal, packetId, sequence, compressed, body } = frame;
    digest.update(`${ordinal}|${packetId}|${sequence}|${compressed ? 1 : 0}|${body.length}|`).update(body);
  }
  return digest.digest('hex');
}

/** What a row tells about its attempt, without what the store did with it. */
export function rowFacts(row: AttemptRow): string {
  const { imported_at, updated_at, conflict, frames_pruned_at, ...facts } = row;
  // `battle_uid` is a bigint in a new row, but mostly a number in a row that was read.
  return canonicalJson({ ...facts, battle_uid: String(row.battle_uid) });
}

// ---- Reading and writing. ----

export function readAttemptRow(driver: SqliteDriver, uid: SqlInteger): AttemptRow | null {
  return driver.prepare<AttemptRow>('SELECT * FROM cosmo_attempts WHERE battle_uid = ?').get(uid) ?? null;
}

/** Writes every column of the row that is stored under the same battle uid. */
export function updateAttemptRow(driver: SqliteDriver, row: AttemptRow): void {
  const columns = Object.keys(row).map((name) => `${name} = ?`);
  driver
    .prepare(`UPDATE cosmo_attempts SET ${columns.join(', ')} WHERE battle_uid = ?`)
    .run(...Object.values(row), row.battle_uid);
}
