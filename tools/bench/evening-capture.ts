// The large capture that imports are measured with: an evening's matches, among all else that went over the network.
import { closeSync, mkdtempSync, openSync, rmSync, writeSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { captureBytes, playEvening } from '../traffic/index.ts';

const FILE_BYTES = 500e6;
const PACKET_BLOCK = 6;

/** Writes the capture; it goes when the process ends. */
export function eveningCapture(matches: number): string {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-bench-'));
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
  const path = join(folder, 'evening.pcapng');
  const activities = Array.from({ length: matches }, () => ({ kind: 'match' }) as const);
  const game = captureBytes(playEvening({ activities }));
  const view = new DataView(game.buffer, game.byteOffset, game.length);
  const blocks = blocksOf(view);

  const other = downloadBlock();
  const between = Math.round((FILE_BYTES - game.length) / other.length / blocks.length);
  const file = openSync(path, 'w');
  let sequence = 0;
  for (const { start, end } of blocks) {
    writeSync(file, game, start, end - start);
    if (view.getUint32(start, true) !== PACKET_BLOCK) continue;
    // The time of the game's packet, which they follow.
    other.set(game.subarray(start + 8, start + 20), 8);
    for (let count = 0; count < between; count++) {
      new DataView(other.buffer).setUint32(SEQUENCE_AT, sequence);
      sequence = (sequence + PAYLOAD) >>> 0;
      writeSync(file, other);
    }
  }
  closeSync(file);
  return path;
}

function blocksOf(view: DataView): { start: number; end: number }[] {
  const blocks: { start: number; end: number }[] = [];
  for (let start = 0; start < view.byteLength; ) {
    const end = start + view.getUint32(start + 4, true);
    blocks.push({ start, end });
    start = end;
  }
  return blocks;
}

const PAYLOAD = 1446;
const HEADERS = 54;
const SEQUENCE_AT = 28 + 14 + 20 + 4;

/** A full packet of a download over HTTPS, without its time and its place in the stream. */
function downloadBlock(): Uint8Array {
  const length = HEADERS + PAYLOAD;
  const block = new Uint8Array(32 + length);
  const view = new DataView(block.buffer);
  for (const [at, value] of [
    [0, PACKET_BLOCK],
    [4, block.length],
    [20, length],
    [24, length],
    [28 + length, block.length],
  ] as const)
    view.setUint32(at, value, true);
  const ip = 28 + 14;
  view.setUint16(ip - 2, 0x0800);
  view.setUint16(ip, 0x4500);
  view.setUint16(ip + 2, length - 14);
  view.setUint16(ip + 8, 0x4006);
  view.setUint32(ip + 12, 0xc0000201);
  view.setUint32(ip + 16, 0x0a000002);
  view.setUint16(ip + 20, 443);
  view.setUint16(ip + 22, 50_443);
  view.setUint16(ip + 32, 0x5010);
  view.setUint16(ip + 34, 0xffff);
  for (let at = ip + 40; at < 28 + length; at++) block[at] = (at * 197) & 0xff;
  return block;
}
