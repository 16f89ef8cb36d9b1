// The frames that an attempt was derived from, as they came over the wire.
import type { Direction } from '@orvane/capture';
import type { HeldFrame } from '@orvane/engine';
import type { SqlInteger, SqliteDriver } from '@orvane/store';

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
    .map(({ flow, direction, sequence, arrival_ticks, compressed, body, ...row }) => ({
      ordinal: row.ordinal,
      packetId: row.packet_id,
      direction,
      flowKey: `${flow}${direction === 'client-to-server' ? '>' : '<'}`,
      sequence: BigInt(sequence),
      arrivalTicks: BigInt(arrival_ticks),
      tsResolution: row.ts_resolution,
      compressed: compressed === 1,
      body,
    }));
}

/** Writes the frames in the order of their ordinals, numbered anew. */
export function insertFrames(driver: SqliteDriver, uid: SqlInteger, frames: readonly HeldFrame[]): void {
  const insert = driver.prepare(
    `INSERT INTO cosmo_attempt_frames (battle_uid, ordinal, packet_id, flow, direction, sequence,
       arrival_ticks, ts_resolution, compressed, body)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
  );
  frames
    .toSorted((a, b) => a.ordinal - b.ordinal)
    .forEach((frame, ordinal) => {
      const { packetId, flowKey, direction, sequence, arrivalTicks, tsResolution, compressed, body } = frame;
      const flow = Number(/^\d+/.exec(flowKey)?.[0] ?? 0);
      const place = [uid, ordinal, packetId, flow, direction, sequence, arrivalTicks];
      insert.run(...place, tsResolution, compressed ? 1 : 0, body);
    });
}

/** Deletes an attempt's frames and tells how many there were. */
export function deleteFrames(driver: SqliteDriver, uid: SqlInteger): number {
  return driver.prepare('DELETE FROM cosmo_attempt_frames WHERE battle_uid = ?').run(uid).changes;
}
