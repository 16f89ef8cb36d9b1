// Stores an attempt. If it is stored already, uses what the new copy adds to it.
import type { PveAttempt } from '@orvane/engine';
import { insertRow } from '@orvane/store';
import { cosmoAccount } from './account.ts';
import { type AttemptRow, attemptRow, readAttemptRow, updateAttemptRow } from './attempt-row.ts';
import type { CosmoContext } from './context.ts';
import { decide } from './decide.ts';
import { deleteFightRows, endRows, insertEndRows, JOINED_FIGHT } from './end-rows.ts';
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
    if (stored !== null) return useCopy(context, stored, copy);
    insertCopy(context, copy);
    noteTruncated(context, copy.row, attempt.overflow);
    return 'imported';
  });
  return { status, battleUid: attempt.battleUid };
}

function insertCopy({ driver }: CosmoContext, { attempt, row }: Copy): void {
  insertRow(driver, 'cosmo_attempts', row);
  insertFrames(driver, row.battle_uid, attempt.frames);
  insertEndRows(driver, endRows(row.battle_uid, attempt));
}

function useCopy(context: CosmoContext, stored: AttemptRow, copy: Copy): CosmoIngestResult['status'] {
  const { driver } = context;
  const { attempt, row } = copy;
  switch (decide(stored, row)) {
    case 'duplicate':
      return 'duplicate';
    case 'conflict':
      noteConflict(context, row);
      driver
        .prepare('UPDATE cosmo_attempts SET conflict = 1, updated_at = ? WHERE battle_uid = ?')
        .run(row.updated_at, row.battle_uid);
      return 'conflict';
    case 'replace':
      replaceRow(context, stored, copy);
      noteTruncated(context, row, attempt.overflow);
      return 'updated';
    case 'frames': {
      // With the old content hash and the new frames hash, both copies are recognised when they come again. Missing
      // frames are not noted as a loss, because the new ones are still better than the stored ones.
      const { conflict, content_hash } = stored;
      const account = stored.account ?? row.account;
      replaceRow(context, stored, { attempt, row: { ...row, account, conflict, content_hash } });
      return 'updated';
    }
    case 'merge':
      merge(context, stored, copy);
      return 'merged';
  }
}

/** Deleting the stored attempt also deletes its frames, units and totals. */
function replaceRow(context: CosmoContext, stored: AttemptRow, { attempt, row }: Copy): void {
  noteSuperseded(context, stored);
  context.driver.prepare('DELETE FROM cosmo_attempts WHERE battle_uid = ?').run(row.battle_uid);
  insertCopy(context, { attempt, row: { ...row, imported_at: stored.imported_at } });
}

function merge({ driver }: CosmoContext, stored: AttemptRow, { attempt, row }: Copy): void {
  const uid = row.battle_uid;
  const joined = joinHalves(
    { row: stored, frames: readFrames(driver, uid) },
    { row, frames: attempt.frames },
  );
  updateAttemptRow(driver, joined.row);
  deleteFrames(driver, uid);
  insertFrames(driver, uid, joined.frames);
  deleteFightRows(driver, uid);
  // Units and a record come only from the half with the end. If that half is stored already, so are they.
  insertEndRows(driver, endRows(uid, { end: attempt.end, fight: JOINED_FIGHT }));
}
