// Derives stored attempts again from the frames they keep, so that old ones follow every improvement.
import type { ProtocolSchema } from '@orvane/capture';
import {
  derivePveAttempt,
  type HeldFrame,
  PVE_MODES,
  type PveAttempt,
  type PveAttemptInput,
  type PveChecks,
  type PveCloseReason,
  type PveLoad,
} from '@orvane/engine';
import type { SqliteDriver } from '@orvane/store';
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
import {
  deleteEndRows,
  endRows,
  fightRows,
  insertEndRows,
  insertFightRows,
  JOINED_FIGHT,
  NO_FIGHT,
  sameAsStored,
} from './end-rows.ts';
import { readFrames } from './frames.ts';
import { ATTEMPT_ORDER_KEY } from './read/order.ts';
import type { CosmoRederiveResult } from './types.ts';

export interface RederiveOptions {
  /** The protocol generation of a version; null when this build lacks it. */
  schema: (version: string | null) => ProtocolSchema | null;
  /** The most attempts to derive; all when absent. */
  limit?: number;
  /** No further attempt is begun after so many milliseconds. */
  turnMs?: number;
  revision?: number;
}

type Outcome = 'changed' | 'unchanged' | 'pruned' | 'failed';

/** The reasons for which an attempt can have been closed without its end. */
const CLOSE_REASONS: readonly string[] = ['timeout', 'capped', 'stream-end'] satisfies PveCloseReason[];

export function rederive(
  context: CosmoContext,
  { schema, limit = Infinity, turnMs = Infinity, revision = COSMO_REVISION }: RederiveOptions,
): CosmoRederiveResult {
  const { driver } = context;
  const end = performance.now() + turnMs;
  const due = dueAttempts(driver, revision);
  const ready = due.filter(({ version }) => schema(version) !== null);
  const result = { changed: 0, unchanged: 0, pruned: 0, failed: 0, noSchema: due.length - ready.length };
  if (ready.length === 0) return { ...result, remaining: 0 };
  const done = new Set<DueAttempt>();
  // One transaction for the batch: each of its own would wait for the disk.
  driver.transaction(() => {
    for (const attempt of ready.slice(0, limit)) {
      const row = readAttemptRow(driver, attempt.uid)!;
      result[renew(context, row, schema(row.schema_version)!, revision)] += 1;
      done.add(attempt);
      if (performance.now() > end) break;
    }
  });
  keepDue(
    driver,
    revision,
    due.filter((attempt) => !done.has(attempt)),
  );
  return { ...result, remaining: ready.length - done.size };
}

// ---- The attempts that have yet to follow. ----

interface DueAttempt {
  uid: bigint;
  version: string | null;
}

/** The list of the last call with the state of the database that it belongs to: reading it takes as long as a turn. */
const LISTS = new WeakMap<SqliteDriver, { state: string; attempts: readonly DueAttempt[] }>();

/** The oldest first. */
function dueAttempts(driver: SqliteDriver, revision: number): readonly DueAttempt[] {
  const known = LISTS.get(driver);
  if (known?.state === stateOf(driver, revision)) return known.attempts;
  const attempts: DueAttempt[] = [];
  // Without a limit, SQLite would drop the order.
  driver.visit(
    `SELECT count(visit(uid, schema_version)) FROM (
       SELECT CAST(battle_uid AS TEXT) AS uid, schema_version FROM cosmo_attempts
       WHERE derived_revision <> ? ORDER BY ${ATTEMPT_ORDER_KEY}, battle_uid LIMIT -1
     )`,
    (uid: string, version: string | null) => void attempts.push({ uid: BigInt(uid), version }),
    revision,
  );
  return attempts;
}

function keepDue(driver: SqliteDriver, revision: number, attempts: readonly DueAttempt[]): void {
  LISTS.set(driver, { state: stateOf(driver, revision), attempts });
}

/** Another text as soon as anything was written, by this connection or another. */
function stateOf(driver: SqliteDriver, revision: number): string {
  const { data_version } = driver.prepare('PRAGMA data_version').get()!;
  const { changes } = driver.prepare('SELECT total_changes() AS changes').get()!;
  return [revision, data_version, changes].join();
}

// ---- One attempt. ----

/** Brings one attempt to the revision. One that fails is not tried again before the next revision. */
function renew(context: CosmoContext, row: AttemptRow, schema: ProtocolSchema, revision: number): Outcome {
  const { driver } = context;
  const stamp = () =>
    driver
      .prepare('UPDATE cosmo_attempts SET derived_revision = ? WHERE battle_uid = ?')
      .run(revision, row.battle_uid);
  driver.exec('SAVEPOINT attempt');
  try {
    const outcome = rewrite(context, row, schema, revision);
    if (outcome !== 'changed') stamp();
    driver.exec('RELEASE attempt');
    return outcome;
  } catch {
    // The outcome tells of it, and the pass logs how many there were.
    driver.exec('ROLLBACK TO attempt; RELEASE attempt');
    stamp();
    return 'failed';
  }
}

function rewrite(context: CosmoContext, row: AttemptRow, schema: ProtocolSchema, revision: number): Outcome {
  const { driver, now } = context;
  const uid = row.battle_uid;
  if (row.frames_pruned_at !== null) return 'pruned';
  const frames = readFrames(driver, uid);
  if (frames.length === 0) {
    const fight = driver.prepare('SELECT 1 FROM cosmo_fights WHERE battle_uid = ?').get(uid);
    if (fight === undefined) insertFightRows(driver, fightRows(uid, NO_FIGHT));
    return 'pruned';
  }
  const attempt = derivePveAttempt(inputOf(row, frames), schema);
  const joined = hasWarning(row, 'joined');
  const rows = endRows(uid, joined ? { ...attempt, fight: JOINED_FIGHT } : attempt);
  const renewed = renewedRow(row, attempt, joined, now());
  if (rowFacts(renewed) === rowFacts(row) && sameAsStored(driver, uid, rows)) return 'unchanged';
  updateAttemptRow(driver, { ...renewed, derived_revision: revision });
  deleteEndRows(driver, uid);
  insertEndRows(driver, rows);
  return 'changed';
}

function renewedRow(row: AttemptRow, attempt: PveAttempt, joined: boolean, at: string): AttemptRow {
  const { account, conflict, frames_pruned_at, content_hash, imported_at, derived_revision } = row;
  const warnings = JSON.stringify(joined ? [...attempt.warnings, 'joined'] : attempt.warnings);
  return {
    ...attemptRow(attempt, account, at),
    account,
    conflict,
    frames_pruned_at,
    content_hash,
    imported_at,
    derived_revision,
    warnings,
  };
}

/** What the tracker would have handed to the derivation. */
function inputOf(row: AttemptRow, frames: readonly HeldFrame[]): PveAttemptInput {
  const warnings = warningsOf(row);
  const { C1, C2 }: PveChecks = JSON.parse(row.checks);
  const unknown = warnings.includes('joined') ? { 'C8-turns': null, 'C8-hp': null, 'C8-share': null } : {};
  return {
    mode: row.mode,
    battleUid: String(row.battle_uid),
    frames,
    load: row.status === 'end-only' ? null : loadOf(row, frames[0]!.tsResolution),
    otherIds: JSON.parse(row.other_ids),
    unknownIds: row.unknown_ids,
    overflow: row.truncated,
    closeReason: (warnings.find((code) => CLOSE_REASONS.includes(code)) ?? null) as PveCloseReason | null,
    lost: warnings.includes('capture-gap') ? 1 : 0,
    checks: { C1, C2, ...unknown },
  };
}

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
