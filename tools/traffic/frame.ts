// Wraps a packet into the game's frame: magics, sequence, packet id, and the masked or compressed body.
import { END_MAGIC, START_MAGIC, xorTransform } from '@orvane/capture';
import { Output } from './encode.ts';
import { lz4Frame } from './lz4.ts';

const out = new Output();

/** The frame that carries a serialised packet. */
export function frameOf(
  packetId: number,
  sequence: bigint,
  compressed: boolean,
  packet: Uint8Array,
): Uint8Array {
  const body = compressed ? lz4Frame(packet) : xorTransform(packet);
  out.length = 0;
  out.append(START_MAGIC);
  out.uint32(0);
  out.long(sequence);
  out.varint(packetId);
  out.byte(compressed ? 1 : 0);
  out.int(body.length);
  out.append(body);
  out.append(END_MAGIC);
  const bytes = out.bytes.slice(0, out.length);
  new DataView(bytes.buffer).setUint32(4, bytes.length, true);
  return bytes;
}
