// Writes captured packets as a pcapng file with one little-endian section. The packets' bytes stay unchanged.
import { concatBytes, viewOf } from './bytes.ts';
import {
  BYTE_ORDER_MAGIC,
  ENHANCED_PACKET_BLOCK,
  INTERFACE_BLOCK,
  SECTION_HEADER_BLOCK,
} from './constants.ts';
import { interfaceOptions, paddedLength } from './interface-options.ts';
import type { CapturedPacket, InterfaceDescription } from './types.ts';

interface EncodeOptions {
  /** Interfaces to declare first, in this order. */
  interfaces?: readonly InterfaceDescription[];
}

const PACKET_BLOCK_FRAME = 32;

/** Writes the packets as one file. Packets share an interface only when their `interface` is the same object. */
export function encodePcapng(
  packets: readonly CapturedPacket[],
  { interfaces = [] }: EncodeOptions = {},
): Uint8Array {
  const ids = new Map<InterfaceDescription, number>();
  for (const description of interfaces) ids.getOrInsert(description, ids.size);
  for (const packet of packets) ids.getOrInsert(packet.interface, ids.size);
  const head = concatBytes([sectionHeader(), ...Array.from(ids.keys(), interfaceBlock)]);

  const length = packets.reduce((sum, { bytes }) => sum + packetBlockLength(bytes), head.length);
  const file = new Uint8Array(length);
  file.set(head);
  const view = viewOf(file);
  let at = head.length;
  for (const packet of packets) at = writePacketBlock(file, view, at, packet, ids.get(packet.interface)!);
  return file;
}

function sectionHeader(): Uint8Array {
  const unknownLength = new Uint8Array(8).fill(0xff);
  return encodeBlock(
    SECTION_HEADER_BLOCK,
    concatBytes([u32(BYTE_ORDER_MAGIC), u16(1), u16(0), unknownLength]),
  );
}

function interfaceBlock(description: InterfaceDescription): Uint8Array {
  const { linkType, snapLen } = description;
  return encodeBlock(
    INTERFACE_BLOCK,
    concatBytes([u16(linkType), u16(0), u32(snapLen), interfaceOptions(description)]),
  );
}

function encodeBlock(type: number, body: Uint8Array): Uint8Array {
  const content = padded(body);
  const length = u32(content.length + 12);
  return concatBytes([u32(type), length, content, length]);
}

/** The bytes followed by as many zeros as fill the last group of four. */
function padded(bytes: Uint8Array): Uint8Array {
  const length = paddedLength(bytes.length);
  return length === bytes.length ? bytes : concatBytes([bytes, new Uint8Array(length - bytes.length)]);
}

function u16(value: number): Uint8Array {
  return Uint8Array.of(value, value >>> 8);
}

function u32(value: number): Uint8Array {
  return Uint8Array.of(value, value >>> 8, value >>> 16, value >>> 24);
}

function packetBlockLength(bytes: Uint8Array): number {
  return PACKET_BLOCK_FRAME + paddedLength(bytes.length);
}

/**
 * Writes the packet straight into `file`, since a slice has thousands of packets. Gives the place where its block ends.
 */
function writePacketBlock(
  file: Uint8Array,
  view: DataView,
  at: number,
  { bytes, timestampTicks }: CapturedPacket,
  interfaceId: number,
): number {
  const length = packetBlockLength(bytes);
  view.setUint32(at, ENHANCED_PACKET_BLOCK, true);
  view.setUint32(at + 4, length, true);
  view.setUint32(at + 8, interfaceId, true);
  view.setUint32(at + 12, Number(timestampTicks >> 32n), true);
  view.setUint32(at + 16, Number(timestampTicks & 0xffffffffn), true);
  view.setUint32(at + 20, bytes.length, true);
  view.setUint32(at + 24, bytes.length, true);
  file.set(bytes, at + 28);
  view.setUint32(at + length - 4, length, true);
  return at + length;
}
