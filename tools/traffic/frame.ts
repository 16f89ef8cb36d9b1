// Wraps a packet into the game's frame: magics, sequence, packet id, and the masked or compressed body.
import { MASKS } from '../../packages/capture/src/masks.ts';
import { Output } from './encode.ts';
import { lz4Frame } from './lz4.ts';

const START_MAGIC = Uint8Array.of(0xdd, 0xcc, 0xbb, 0xaa);
const END_MAGIC = Uint8Array.of(0x44, 0x33, 0x22, 0x11);

/** The 32 bytes after which the masks repeat. */
const MASK_CYCLE = new Uint8Array(32);
MASKS.forEach((mask, index) => {
  new DataView(MASK_CYCLE.buffer).setBigUint64(index * 8, mask, true);
});

const out = new Output();

/** A whole frame around a body that is already masked or compressed. */
export function frameBytes(
  packetId: number,
  sequence: bigint,
  compressed: boolean,
  body: Uint8Array,
): Uint8Array {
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

/** The frame that carries a serialised packet. */
export function frameOf(
  packetId: number,
  sequence: bigint,
  compressed: boolean,
  packet: Uint8Array,
): Uint8Array {
  return frameBytes(packetId, sequence, compressed, compressed ? lz4Frame(packet) : maskBody(packet));
}

/** Every 8 bytes take the next mask; a shorter rest takes only the lowest byte of the mask whose turn it is. */
export function maskBody(packet: Uint8Array): Uint8Array {
  const body = new Uint8Array(packet.length);
  const whole = packet.length & ~7;
  for (let i = 0; i < whole; i += 1) body[i] = packet[i]! ^ MASK_CYCLE[i & 31]!;
  const last = MASK_CYCLE[whole & 31]!;
  for (let i = whole; i < packet.length; i += 1) body[i] = packet[i]! ^ last;
  return body;
}
