// Makes the large capture for measuring imports: the matches of one evening, among a download that went over the same
// network.
import { closeSync, mkdtempSync, openSync, rmSync, writeSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { packetBlocks } from '../../src/main/pipeline/test-pipeline.ts';
import { captureBytes } from '../traffic/capture.ts';
import { playEvening } from '../traffic/evening.ts';
import type { Played } from '../traffic/types.ts';

const FILE_BYTES = 500e6;
/** The payload of a full packet, in bytes. */
const PAYLOAD = 1460;
/** The places of the capture time and of the TCP sequence number in a packet's block. */
const TIME = { start: 12, end: 20 };
const SEQUENCE_AT = 28 + 14 + 20 + 4;

/** Writes the capture and gives its path. The file is deleted when the process ends. */
export function eveningCapture(matches: number): string {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-bench-'));
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
  const path = join(folder, 'evening.pcapng');
  const activities = Array.from({ length: matches }, () => ({ kind: 'match' }) as const);
  const played = playEvening({ activities });
  const game = Buffer.from(captureBytes(played));
  const packets = packetBlocks(game);

  const other = downloadBlock(played);
  const between = Math.round((FILE_BYTES - game.length) / other.length / packets.length);
  const file = openSync(path, 'w');
  writeSync(file, game, 0, packets[0]);
  let sequence = 0;
  for (const [index, start] of packets.entries()) {
    writeSync(file, game.subarray(start, packets[index + 1]));
    // Each packet of the download gets the capture time of the game's packet before it.
    game.copy(other, TIME.start, start + TIME.start, start + TIME.end);
    for (let count = 0; count < between; count++) {
      other.writeUInt32BE(sequence, SEQUENCE_AT);
      sequence = (sequence + PAYLOAD) >>> 0;
      writeSync(file, other);
    }
  }
  closeSync(file);
  return path;
}

/**
 * A full packet of a download over HTTPS, to be written again and again. The traffic maker could play the whole download,
 * but with its acknowledgements `tshark` needs only a third of the time, and the comparison in `import.ts` would change.
 */
function downloadBlock({ connections, frames, ...played }: Played): Buffer {
  const connection = { ...connections[0]!, serverPort: 443, openCaptured: false, closedAt: null };
  const bytes = Uint8Array.from({ length: PAYLOAD }, (_, at) => (at * 197) & 0xff);
  const frame = { ...frames[0]!, connection: 0, from: 'server', bytes } as const;
  const capture = Buffer.from(captureBytes({ ...played, connections: [connection], frames: [frame] }));
  const [start, acknowledgement] = packetBlocks(capture);
  return capture.subarray(start, acknowledgement);
}
