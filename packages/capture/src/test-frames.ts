// For tests: frames of the game, whole or wrong in one part.
import { xorTransform } from './transport.ts';

export interface FrameRecipe {
  /** In the zigzag form that is sent: 2 stands for 1. */
  sequence?: number;
  packetId?: number;
  flag?: number;
  /** The packet's bytes; they are masked unless the flag says otherwise. */
  packet?: Uint8Array;
  /** The header bytes after the length, for tests of a wrong header. */
  header?: number[];
  length?: number;
  footer?: string;
}

export function gameFrame({
  sequence = 2,
  packetId = 612,
  flag = 0,
  packet = Uint8Array.of(1, 2, 3),
  header,
  length,
  footer = '44332211',
}: FrameRecipe = {}): Uint8Array {
  const head = header ?? [...varint(sequence), ...varint(packetId), flag, ...varint(2 * packet.length)];
  const body = flag === 0 ? xorTransform(packet) : packet;
  const total = 8 + head.length + body.length + 4;
  const bytes = new Uint8Array(total);
  bytes.setFromHex('ddccbbaa');
  new DataView(bytes.buffer).setUint32(4, length ?? total, true);
  bytes.set(head, 8);
  bytes.set(body, 8 + head.length);
  bytes.subarray(total - 4).setFromHex(footer);
  return bytes;
}

function varint(value: number): number[] {
  return value < 128 ? [value] : [(value % 128) + 128, ...varint(Math.floor(value / 128))];
}
