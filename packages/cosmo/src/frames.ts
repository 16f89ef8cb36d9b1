// The frames that an attempt was derived from, as they came over the wire.
import type { Direction } from '@orvane/capture';
import type { HeldFrame } from '@orvane/engine';
import { insertRow, type SqlInteger, type SqliteDriver } from '@orvane/store';

interface FrameRow {
  ordinal: number;
  packet_id: number;
  flow: number;
  direction: Direction;
  sequence: SqlInteger;
  arrival_ticks: SqlInteger;
  ts_resolution: number;
  compressed: number;
  body: Uint8Array;
}

export function readFrames(driver: SqliteDriver, uid: SqlInteger): HeldFrame[] {
  return driver
    .prepare<FrameRow>('SELECT * FROM cosmo_attempt_frames WHERE battle_uid = ? ORDER BY ordinal')
    .all(uid)
    .map((row) => ({
      ordinal: row.ordinal,
      packetId: row.packet_id,
      direction: row.direction,
      flowKey: `${row.flow}${row.direction === 'client-to-server' ? '>' : '<'}`,
      sequence: BigInt(row.sequence),
      arrivalTicks: BigInt(row.arrival_ticks),
      tsResolution: row.ts_resolution,
      compressed: row.compressed === 1,
      body: row.body,
    }));
}

/** Sorts frames by their ordinals, which may have gaps. */
export function inOrder(frames: readonly HeldFrame[]): HeldFrame[] {
  return frames.toSorted((a, b) => a.ordinal - b.ordinal);
}

/** Stores the frames, numbered anew from 0 without gaps. */
export function insertFrames(driver: SqliteDriver, uid: SqlInteger, frames: readonly HeldFrame[]): void {
  for (const [ordinal, frame] of inOrder(frames).entries()) {
    insertRow(driver, 'cosmo_attempt_frames', {
      battle_uid: uid,
      ordinal,
      packet_id: frame.packetId,
      // The number that the flow key begins with, if any.
      flow: Number.parseInt(frame.flowKey, 10) || 0,
      direction: frame.direction,
      sequence: frame.sequence,
      arrival_ticks: frame.arrivalTicks,
      ts_resolution: frame.tsResolution,
      compressed: frame.compressed ? 1 : 0,
      body: frame.body,
    });
  }
}

/** Deletes an attempt's frames and tells how many there were. */
export function deleteFrames(driver: SqliteDriver, uid: SqlInteger): number {
  return driver.prepare('DELETE FROM cosmo_attempt_frames WHERE battle_uid = ?').run(uid).changes;
}
