// Derives stored attempts again from the frames they keep, so that old ones follow every improvement.
import type { ProtocolSchema } from '@orvane/capture';
import {
  derivePveAttempt,
  type HeldFrame,
  NO_FIGHT,
  PVE_MODES,
  type PveAttempt,
  type PveAttemptInput,
  type PveChecks,
  type PveCloseReason,
  type PveLoad,
} from '@orvane/engine';
import {
  type AttemptRow,
  attemptRow,
  COSMO_REVISION,
  readAttemptRow,
  rowFacts,
  updateAttemptRow,
} from './attempt-row.ts';
import type { CosmoContext } from './context.ts';
import { hasWarning, warningsOf } from './decide.ts';
import { deleteEndRows, endRows, insertEndRows, JOINED_FIGHT, sameAsStored } from './end-rows.ts';
import { readFrames } from './frames.ts';
import { UNTOLD_CHECKS } from './merge.ts';
import { ATTEMPT_ORDER_KEY } from './read/order.ts';
import type { CosmoRederiveResult } from './types.ts';

export interface RederiveOptions {
  /** The protocol generation of a version; null when this build lacks it. */
  schema: (version: string | null) => ProtocolSchema | null;
  /** The most attempts to derive; all when absent. */
  limit?: number;
  /** Only tests set this, to derive as a later build would. */
  revision?: number;
}

type Outcome = 'changed' | 'unchanged' | 'pruned' | 'failed';

/** The reasons for which an attempt can have been closed without its end. */
const CLOSE_REASONS: readonly PveCloseReason[] = ['timeout', 'capped', 'stream-end'];

/** Brings attempts to the revision, the oldest first. */
export function rederive(
  context: CosmoContext,
  { schema, limit = Infinity, revision = COSMO_REVISION }: RederiveOptions,
): CosmoRederiveResult {
  const due = context.driver
    .prepare<Pick<AttemptRow, 'battle_uid' | 'schema_version'>>(
      `SELECT battle_uid, schema_version FROM cosmo_attempts WHERE derived_revision <> ?
       ORDER BY ${ATTEMPT_ORDER_KEY}, battle_uid`,
    )
    .all(revision);
  const ready = due.filter(({ schema_version }) => schema(schema_version) !== null);
  const batch = ready.slice(0, limit);
  const result = { changed: 0, unchanged: 0, pruned: 0, failed: 0 };
  for (const { battle_uid, schema_version } of batch) {
    const row = readAttemptRow(context.driver, battle_uid)!;
    result[renew(context, row, schema(schema_version)!, revision)] += 1;
  }
  return { ...result, noSchema: due.length - ready.length, remaining: ready.length - batch.length };
}

/** An attempt that fails is not tried again before the next revision. */
function renew(context: CosmoContext, row: AttemptRow, schema: ProtocolSchema, revision: number): Outcome {
  const { driver } = context;
  let outcome: Outcome;
  try {
    outcome = driver.transaction(() => rewrite(context, row, schema));
  } catch {
    // Not logged here: the caller logs how many attempts failed.
    outcome = 'failed';
  }
  driver
    .prepare('UPDATE cosmo_attempts SET derived_revision = ? WHERE battle_uid = ?')
    .run(revision, row.battle_uid);
  return outcome;
}

function rewrite(context: CosmoContext, row: AttemptRow, schema: ProtocolSchema): Outcome {
  const { driver, now } = context;
  const uid = row.battle_uid;
  if (row.frames_pruned_at !== null) return 'pruned';
  const frames = readFrames(driver, uid);
  // A captured attempt always has frames. Only a record from elsewhere may have none.
  if (frames.length === 0) {
    // An older build stored no fights.
    const fight = driver.prepare('SELECT 1 FROM cosmo_fights WHERE battle_uid = ?').get(uid);
    if (fight === undefined) insertEndRows(driver, endRows(uid, { end: null, fight: NO_FIGHT }));
    return 'pruned';
  }
  const attempt = derivePveAttempt(inputOf(row, frames), schema);
  const joined = hasWarning(row, 'joined');
  const rows = endRows(uid, joined ? { ...attempt, fight: JOINED_FIGHT } : attempt);
  const renewed = renewedRow(row, attempt, joined, now());
  if (rowFacts(renewed) === rowFacts(row) && sameAsStored(driver, uid, rows)) return 'unchanged';
  updateAttemptRow(driver, renewed);
  deleteEndRows(driver, uid);
  insertEndRows(driver, rows);
  return 'changed';
}

/** Keeps the old revision, so that an unchanged row is found equal. `renew` raises the revision afterwards. */
function renewedRow(row: AttemptRow, attempt: PveAttempt, joined: boolean, at: string): AttemptRow {
  const { account, conflict, content_hash, imported_at, derived_revision } = row;
  const warnings = JSON.stringify(joined ? [...attempt.warnings, 'joined'] : attempt.warnings);
  return {
    ...attemptRow(attempt, account, at),
    conflict,
    content_hash,
    imported_at,
    derived_revision,
    warnings,
  };
}

/** What the tracker would have handed to the derivation. */
function inputOf(row: AttemptRow, frames: readonly HeldFrame[]): PveAttemptInput {
  const warnings = warningsOf(row);
  // These two checks need the packet that loaded the fight. It names the player, so it is not kept.
  const { C1, C2 }: PveChecks = JSON.parse(row.checks);
  return {
    mode: row.mode,
    battleUid: String(row.battle_uid),
    frames,
    load: row.status === 'end-only' ? null : loadOf(row, frames[0]!.tsResolution),
    otherIds: JSON.parse(row.other_ids),
    unknownIds: row.unknown_ids,
    // For `overflow` and `lost`, a row only tells whether anything was lost, not how much.
    overflow: row.truncated,
    closeReason: CLOSE_REASONS.find((reason) => warnings.includes(reason)) ?? null,
    lost: warnings.includes('capture-gap') ? 1 : 0,
    checks: { C1, C2, ...(warnings.includes('joined') && UNTOLD_CHECKS) },
  };
}

/** A record from elsewhere may lack its enemies or its start. A missing start becomes 0, because a load needs one. */
function loadOf(row: AttemptRow, tsResolution: number): PveLoad {
  const name = PVE_MODES.find((mode) => mode.name === row.mode)?.battleType ?? null;
  const enemies: PveAttempt['enemyTemplates'] = row.enemy_templates && JSON.parse(row.enemy_templates);
  return {
    battleType: row.battle_type === null ? null : { value: row.battle_type, name },
    battleId: row.battle_id,
    turnLimit: row.turn_limit,
    exEcho: row.ex_echo,
    enemyAtStart: enemies?.atStart ?? [],
    enemyJoining: enemies?.joining ?? [],
    selfUid: null,
    startedTicks: row.started_at === null ? 0n : firstTickOf(row.started_at, tsResolution),
  };
}

/** The first tick of a millisecond, which gives the same millisecond back at every resolution. */
function firstTickOf(at: string, tsResolution: number): bigint {
  return (BigInt(Date.parse(at)) * BigInt(tsResolution) + 999n) / 1000n;
}
