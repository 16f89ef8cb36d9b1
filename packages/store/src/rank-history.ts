// Stores entries of the game's own rank history. Each is stored once for its owner, however often it is seen.
import { integer, sha256Hex } from '@orvane/base';
import type { Numbered } from '@orvane/capture';
import { dumpsJson } from '@orvane/engine';
import type { StoreContext } from './context.ts';
import type { SqlInteger } from './driver.ts';
import { StoreError } from './errors.ts';
import { idOf } from './ids.ts';
import { insertRow } from './insert-row.ts';
import { jsonOrNull } from './json-columns.ts';

/**
 * The source of entries that were only seen in the traffic of a match. They are deleted and stored again with their
 * match.
 */
export const HISTORY_SOURCE_SESSION = 'session';

export interface HistoryEntryInput {
  /** The player whose history this is. Unknown for entries seen in the lobby. */
  uid?: string | SqlInteger | null;
  capturedAt: string;
  /** The match that the entry names. */
  matchId?: string | SqlInteger | null;
  raw: Numbered;
  source: string;
  /** The match in whose traffic the entry was seen. */
  capturedMatchId?: string | SqlInteger | null;
}

export interface HistoryCounts {
  inserted: number;
  merged: number;
  /** Entries that hold nothing, which are not stored. */
  nullEntries: number;
}

export interface HistoryMove {
  from: bigint;
  to: bigint;
  capturedMatchId: bigint;
  /** Further entries to move, as JSON texts, besides those that were seen with the match. */
  raws: readonly string[];
}

export interface HistoryListOptions {
  limit?: number;
  /** Only entries that name this match or were seen with it. */
  matchId?: string | SqlInteger;
  uid?: string | SqlInteger;
}

export interface HistoryEntry {
  id: number;
  uid: string | null;
  pseudonym: string | null;
  capturedAt: string;
  matchId: string | null;
  capturedMatchId: string | null;
  /** Null when the stored text is damaged. */
  raw: unknown;
  rawJson: string;
  source: string;
}

/** What is known of an entry each time it is seen, besides the entry itself, by the names of the columns. */
interface Sighting {
  match_id: SqlInteger | null;
  captured_match_id: SqlInteger | null;
  source: string;
}

interface EntryRow extends Sighting {
  id: SqlInteger;
  raw: string;
}

export function recordHistoryEntries(
  context: StoreContext,
  entries: readonly HistoryEntryInput[],
): HistoryCounts {
  return context.driver.transaction(() => insertHistoryEntries(context, entries));
}

/** Runs inside the caller's transaction. */
export function insertHistoryEntries(
  context: StoreContext,
  entries: readonly HistoryEntryInput[],
): HistoryCounts {
  const counts: HistoryCounts = { inserted: 0, merged: 0, nullEntries: 0 };
  for (const entry of entries) {
    const { capturedAt, source } = entry;
    if (!isText(capturedAt)) throw new StoreError('HistoryEntryInput.capturedAt must be an ISO instant');
    if (!isText(source)) throw new StoreError('HistoryEntryInput.source must name where the entry came from');
    if (entry.raw === undefined) throw new StoreError('HistoryEntryInput.raw must be a JSON value');
    const raw = dumpsJson(entry.raw);
    if (raw === 'null') {
      counts.nullEntries++;
      continue;
    }
    const uid = idOf(entry.uid);
    const sighting: Sighting = {
      match_id: idOf(entry.matchId),
      captured_match_id: idOf(entry.capturedMatchId),
      source,
    };
    const target =
      uid === null
        ? ownerlessTarget(context, raw, sighting.captured_match_id)
        : ownedTarget(context, raw, uid);
    if (target === null) {
      insertRow(context.driver, 'history_entries', {
        uid,
        captured_at: capturedAt,
        raw,
        entry_hash: entryHash(uid, raw),
        ...sighting,
      });
      counts.inserted++;
    } else {
      merge(context, target, sighting);
      counts.merged++;
    }
  }
  return counts;
}

// The same entry may be seen with and without an owner. Both then share one row.

/**
 * The row that an entry without an owner joins: the same entry with an owner if there is one, else the same entry
 * without.
 */
function ownerlessTarget(
  context: StoreContext,
  raw: string,
  capturedMatchId: SqlInteger | null,
): SqlInteger | null {
  const own = entryWithHash(context, entryHash(null, raw));
  const owned = context.driver
    .prepare<{ id: SqlInteger }>(
      `SELECT id FROM history_entries WHERE raw = ? AND uid IS NOT NULL
       ORDER BY coalesce(captured_match_id = ?, 0) DESC, id LIMIT 1`,
    )
    .get(raw, capturedMatchId);
  if (!owned) return own?.id ?? null;
  if (own) absorb(context, own, owned.id);
  return owned.id;
}

/**
 * The row that an owner's entry joins. The same entry without an owner becomes the owner's, or is merged into the
 * owner's row.
 */
function ownedTarget(context: StoreContext, raw: string, uid: bigint): SqlInteger | null {
  const own = entryWithHash(context, entryHash(uid, raw));
  const ownerless = entryWithHash(context, entryHash(null, raw));
  if (!ownerless) return own?.id ?? null;
  if (own) {
    absorb(context, ownerless, own.id);
    return own.id;
  }
  claim(context, ownerless, uid);
  return ownerless.id;
}

/**
 * Gives a match's entries to another owner, after the match had the wrong player as the collecting one. Runs inside the
 * caller's transaction.
 */
export function moveHistoryEntries(
  context: StoreContext,
  { from, to, capturedMatchId, raws }: HistoryMove,
): { moved: number; merged: number } {
  const rows = context.driver
    .prepare<EntryRow>(
      `SELECT ${ENTRY_COLUMNS} FROM history_entries
       WHERE uid = ? AND (captured_match_id = ? OR raw IN (SELECT value FROM json_each(?))) ORDER BY id`,
    )
    .all(from, capturedMatchId, JSON.stringify(raws));
  const counts = { moved: 0, merged: 0 };
  for (const row of rows) {
    const target = entryWithHash(context, entryHash(to, row.raw));
    if (!target) {
      claim(context, row, to);
      counts.moved++;
    } else {
      // `merge` prefers the match that a new sighting names, since a newer build may read it better. A moved row is no new
      // sighting, so the match that the new owner's row names stays.
      absorb(context, { ...row, match_id: target.match_id ?? row.match_id }, target.id);
      counts.merged++;
    }
  }
  return counts;
}

/** No screen shows these entries, since it is not known yet what most of their numbered fields mean. */
export function listHistoryEntries(
  { driver }: StoreContext,
  options: HistoryListOptions = {},
): HistoryEntry[] {
  const { matchId, uid } = options;
  const limit = integer(options.limit, 1, Number.MAX_SAFE_INTEGER) ?? 200;
  if ([matchId, uid].some((id) => id !== undefined && idOf(id) === null)) return [];
  return driver
    .prepare<Omit<HistoryEntry, 'raw'>>(
      `SELECT entries.id, CAST(entries.uid AS TEXT) AS uid, pseudonym, captured_at AS capturedAt,
         CAST(match_id AS TEXT) AS matchId, CAST(captured_match_id AS TEXT) AS capturedMatchId, raw AS rawJson, source
       FROM history_entries AS entries LEFT JOIN players ON players.uid = entries.uid
       WHERE (?1 IS NULL OR match_id = ?1 OR captured_match_id = ?1) AND (?2 IS NULL OR entries.uid = ?2)
       ORDER BY captured_at DESC, entries.id DESC
       LIMIT ?3`,
    )
    .all(idOf(matchId), idOf(uid), limit)
    .map((entry) => ({ ...entry, raw: jsonOrNull(entry.rawJson) }));
}

const ENTRY_COLUMNS = 'id, raw, match_id, captured_match_id, source';

/** A key for an entry and its owner. The same entry has another key for another owner, and without one. */
export function entryHash(uid: bigint | null, raw: string): string {
  return sha256Hex(`${uid ?? ''}\n${raw}`);
}

function entryWithHash({ driver }: StoreContext, hash: string): EntryRow | undefined {
  return driver
    .prepare<EntryRow>(`SELECT ${ENTRY_COLUMNS} FROM history_entries WHERE entry_hash = ?`)
    .get(hash);
}

function claim({ driver }: StoreContext, row: EntryRow, uid: bigint): void {
  driver
    .prepare('UPDATE history_entries SET uid = ?, entry_hash = ? WHERE id = ?')
    .run(uid, entryHash(uid, row.raw), row.id);
}

/** Deletes a row, and adds what it knew to another row of the same entry. */
function absorb(context: StoreContext, row: EntryRow, into: SqlInteger): void {
  context.driver.prepare('DELETE FROM history_entries WHERE id = ?').run(row.id);
  merge(context, into, row);
}

/**
 * Adds to a row what another sighting of the entry knew. Any source but the session's stays, because it keeps the entry
 * from being deleted with its match.
 */
function merge({ driver }: StoreContext, id: SqlInteger, sighting: Sighting): void {
  driver
    .prepare(
      `UPDATE history_entries
       SET match_id = coalesce(?, match_id),
         captured_match_id = coalesce(captured_match_id, ?),
         source = CASE source WHEN '${HISTORY_SOURCE_SESSION}' THEN ? ELSE source END
       WHERE id = ?`,
    )
    .run(sighting.match_id, sighting.captured_match_id, sighting.source, id);
}

/** Whether a text was given at all. Times need no other check, since they come from the capture. */
function isText(value: unknown): boolean {
  return typeof value === 'string' && value !== '';
}
