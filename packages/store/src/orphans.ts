// Keeps data that belongs to no stored match: copies that contradict the stored one or were replaced, and battle ends
// for which there was no match.
import { dumpsJson } from '@orvane/engine';
import type { StoreContext } from './context.ts';
import { member, textOf } from './document-values.ts';
import type { SqlInteger } from './driver.ts';
import { idOf } from './ids.ts';
import { insertRow } from './insert-row.ts';
import { jsonOrNull } from './json-columns.ts';

export interface OrphanInput {
  kind: string;
  reason: string;
  observedAt: string;
  matchId?: string | SqlInteger | null;
  /** Any JSON value. Null is stored as a value, unlike a payload that is left out. */
  payload?: unknown;
}

type OrphanRow = {
  kind: string;
  match_id: bigint | null;
  reason: string;
  observed_at: string;
  content_hash: string | null;
  payload: string | null;
};

export function insertOrphan({ driver }: StoreContext, row: OrphanRow): void {
  insertRow(driver, 'orphans', row);
}

/** Records an orphan once, however often the same traffic is read. */
export function recordOrphan(context: StoreContext, input: OrphanInput): { inserted: boolean } {
  const row: OrphanRow = {
    kind: input.kind,
    match_id: idOf(input.matchId),
    reason: input.reason,
    observed_at: input.observedAt,
    content_hash: null,
    payload: input.payload === undefined ? null : dumpsJson(input.payload),
  };
  const frameKey = orphanFrameKey(input.payload);
  return context.driver.transaction(() => {
    const alike = context.driver
      .prepare<{ reason: string; payload: string | null }>(
        'SELECT reason, payload FROM orphans WHERE match_id IS ? AND kind = ? AND observed_at = ?',
      )
      .all(row.match_id, row.kind, row.observed_at);
    const seen = alike.some(({ reason, payload }) =>
      frameKey === null
        ? reason === row.reason && payload === row.payload
        : orphanFrameKey(jsonOrNull(payload)) === frameKey,
    );
    if (!seen) insertOrphan(context, row);
    return { inserted: !seen };
  });
}

/** A key that the same frame always has, whoever captured it; null when the payload is no frame. */
function orphanFrameKey(payload: unknown): string | null {
  const field = (name: string) => textOf(member(payload, name));
  const packetId = field('packet_id');
  const sequence = field('sequence');
  if (packetId === null || sequence === null) return null;
  return JSON.stringify([packetId, sequence, field('src'), field('sport'), field('dst'), field('dport')]);
}
