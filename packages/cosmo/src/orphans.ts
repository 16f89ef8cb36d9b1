// Notes what is not stored as an attempt: refused starts, lost frames, and copies that were replaced or in conflict.
import { sha256Hex } from '@orvane/base';
import { ticksToIsoString } from '@orvane/capture';
import type { PveOrphan } from '@orvane/engine';
import type { SqlInteger } from '@orvane/store';
import { type AttemptRow, rowFacts } from './attempt-row.ts';
import { canonicalJson } from './canonical.ts';
import type { CosmoContext } from './context.ts';
import type { CosmoOrphanKind, CosmoRecordStatus } from './types.ts';

interface OrphanRow {
  kind: CosmoOrphanKind;
  mode: string;
  raidGroup: number | null;
  battleUid?: SqlInteger;
  codeRaw?: number | null;
  count?: number;
  facts?: string;
  observedAt: string | null;
  contentHash: string;
}

export function ingestOrphan(context: CosmoContext, orphan: PveOrphan): CosmoRecordStatus {
  const { kind, mode, raidGroup, code, arrivalTicks, tsResolution } = orphan;
  const row: OrphanRow = {
    kind,
    mode,
    raidGroup,
    codeRaw: code?.value ?? null,
    observedAt: ticksToIsoString(arrivalTicks, tsResolution),
    contentHash: sha256Hex(canonicalJson(orphan)),
  };
  return insertOrphan(context, row) ? 'imported' : 'duplicate';
}

/** Notes that a copy lost frames past the limit of what an attempt keeps. */
export function noteTruncated(context: CosmoContext, row: AttemptRow, overflow: number): void {
  if (overflow === 0) return;
  insertOrphan(context, {
    kind: 'truncated',
    ...whichAttempt(row),
    count: overflow,
    contentHash: sha256Hex(`truncated|${row.battle_uid}|${row.frames_hash}|${overflow}`),
  });
}

/** Keeps the facts of a stored row that is about to give way to a better copy. */
export function noteSuperseded(context: CosmoContext, stored: AttemptRow): void {
  insertOrphan(context, {
    kind: 'superseded',
    ...whichAttempt(stored),
    facts: rowFacts(stored),
    contentHash: sha256Hex(`superseded|${stored.content_hash}|${stored.frames_hash}`),
  });
}

/** Keeps the facts of a copy that contradicts the stored row. */
export function noteConflict(context: CosmoContext, incoming: AttemptRow): void {
  insertOrphan(context, {
    kind: 'conflict',
    ...whichAttempt(incoming),
    facts: rowFacts(incoming),
    contentHash: sha256Hex(`conflict|${incoming.content_hash}`),
  });
}

/** Every attempt has a start or an end, so one of the two times is known. */
function whichAttempt({ mode, raid_group, battle_uid, ended_at, started_at }: AttemptRow) {
  return { mode, raidGroup: raid_group, battleUid: battle_uid, observedAt: ended_at ?? started_at };
}

/** False when the same record is stored already. */
function insertOrphan({ driver, now }: CosmoContext, row: OrphanRow): boolean {
  const { kind, mode, raidGroup, battleUid = null, codeRaw = null, count = null, facts = null } = row;
  return (
    driver
      .prepare(
        `INSERT OR IGNORE INTO cosmo_orphans (kind, mode, raid_group, battle_uid, code_raw, count, facts,
           observed_at, content_hash, imported_at)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      )
      .run(kind, mode, raidGroup, battleUid, codeRaw, count, facts, row.observedAt, row.contentHash, now())
      .changes > 0
  );
}
