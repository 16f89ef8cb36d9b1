// Stores an attempt, or uses what a further copy of a stored one adds to it.
import type { PveAttempt } from '@orvane/engine';
import { cosmoAccount } from './account.ts';
import {
  type AttemptRow,
  attemptRow,
  insertAttemptRow,
  readAttemptRow,
  updateAttemptRow,
} from './attempt-row.ts';
import type { CosmoContext } from './context.ts';
import { decide } from './decide.ts';
import {
  deleteEndRows,
  deleteFightRows,
  endRows,
  fightRows,
  insertEndRows,
  insertFightRows,
  JOINED_FIGHT,
} from './end-rows.ts';
import { deleteFrames, insertFrames, readFrames } from './frames.ts';
import { joinHalves } from './merge.ts';
import { noteConflict, noteSuperseded, noteTruncated } from './orphans.ts';
import type { CosmoIngestResult } from './types.ts';

/** An incoming copy with the row that it would have. */
interface Copy {
  attempt: PveAttempt;
  row: AttemptRow;
}

export function ingest(context: CosmoContext, attempt: PveAttempt): CosmoIngestResult {
  const { driver, accountKey, now } = context;
  const account = attempt.selfUid === null ? null : cosmoAccount(accountKey, attempt.selfUid);
  const copy: Copy = { attempt, row: attemptRow(attempt, account, now()) };
  const status = driver.transaction(() => {
    const stored = readAttemptRow(driver, copy.row.battle_uid);
    return stored === null ? insertCopy(context, copy) : useCopy(context, stored, copy);
  });
  return { status, battleUid: attempt.battleUid };
}

function useCopy(context: CosmoContext, stored: AttemptRow, copy: Copy): CosmoIngestResult['status'] {
  switch (decide(stored, copy.row)) {
    case 'conflict':
      return flagConflict(context, stored, copy);
    case 'replace':
      return replaceRow(context, stored, copy);
    case 'frames':
      return takeFrames(context, stored, copy);
    case 'merge':
      return merge(context, stored, copy);
    default:
      return 'duplicate';
  }
}

function insertCopy(context: CosmoContext, { attempt, row }: Copy): 'imported' {
  const { driver } = context;
  insertAttemptRow(driver, row);
  insertFrames(driver, row.battle_uid, attempt.frames);
  insertEndRows(driver, endRows(row.battle_uid, attempt));
  if (attempt.overflow > 0) noteTruncated(context, row, attempt.overflow);
  return 'imported';
}

function flagConflict(context: CosmoContext, stored: AttemptRow, { row }: Copy): 'conflict' {
  noteConflict(context, stored, row);
  context.driver
    .prepare('UPDATE cosmo_attempts SET conflict = 1, updated_at = ? WHERE battle_uid = ?')
    .run(row.updated_at, row.battle_uid);
  return 'conflict';
}

function replaceRow(context: CosmoContext, stored: AttemptRow, { attempt, row }: Copy): 'updated' {
  noteSuperseded(context, stored);
  context.driver.prepare('DELETE FROM cosmo_attempts WHERE battle_uid = ?').run(row.battle_uid);
  insertCopy(context, { attempt, row: { ...row, imported_at: stored.imported_at } });
  return 'updated';
}

/** The row stays the same copy by its content hash, so that either copy is known again. */
function takeFrames(context: CosmoContext, stored: AttemptRow, { attempt, row }: Copy): 'updated' {
  const { driver } = context;
  noteSuperseded(context, stored);
  deleteFrames(driver, row.battle_uid);
  insertFrames(driver, row.battle_uid, attempt.frames);
  const { conflict, content_hash, imported_at } = stored;
  const account = stored.account ?? row.account;
  updateAttemptRow(driver, { ...row, account, conflict, content_hash, imported_at });
  deleteEndRows(driver, row.battle_uid);
  insertEndRows(driver, endRows(row.battle_uid, attempt));
  return 'updated';
}

function merge({ driver }: CosmoContext, stored: AttemptRow, { attempt, row }: Copy): 'merged' {
  const uid = row.battle_uid;
  const joined = joinHalves(
    { row: stored, frames: readFrames(driver, uid) },
    { row, frames: attempt.frames },
    row.updated_at,
  );
  updateAttemptRow(driver, joined.row);
  deleteFrames(driver, uid);
  insertFrames(driver, uid, joined.frames);
  deleteFightRows(driver, uid);
  // The half that saw the end has its units and its record.
  if (row.status === 'end-only')
    insertEndRows(driver, endRows(uid, { end: attempt.end, fight: JOINED_FIGHT }));
  else insertFightRows(driver, fightRows(uid, JOINED_FIGHT));
  return 'merged';
}
