// For tests: packets made by hand, and the tools that read captures independently of us.
import { spawnSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { needs } from '../../../test/this-computer.ts';
import { concatBytes, viewOf } from './bytes.ts';
import type { CapturedPacket, InterfaceDescription } from './types.ts';

export interface SegmentParts {
  /** The last byte of the address: 1 is the client, 2 the server. */
  src?: number;
  dst?: number;
  sport?: number;
  dport?: number;
  seq?: number;
  ack?: number;
  flags?: number;
  payload?: Uint8Array;
}

export const CLIENT = { src: 1, dst: 2, sport: 50_000, dport: 9301 };
export const SERVER = { src: 2, dst: 1, sport: 9301, dport: 50_000 };
export const CLIENT_KEY = 'v4 10.0.0.1:50000>10.0.0.2:9301';
export const SERVER_KEY = 'v4 10.0.0.2:9301>10.0.0.1:50000';

export function text(value: string): Uint8Array {
  return new TextEncoder().encode(value);
}

function tcp({
  sport = CLIENT.sport,
  dport = CLIENT.dport,
  seq = 0,
  ack = 0,
  flags = 0x10,
  payload = text(''),
}: SegmentParts): Uint8Array {
  const header = new Uint8Array(20);
  const view = viewOf(header);
  view.setUint16(0, sport);
  view.setUint16(2, dport);
  view.setUint32(4, seq);
  view.setUint32(8, ack);
  view.setUint16(12, 0x5000 | flags);
  view.setUint16(14, 0xffff);
  return concatBytes([header, payload]);
}

/** An IPv4 packet with its TCP segment. */
export function ipv4Packet(parts: SegmentParts): Uint8Array {
  const segment = tcp(parts);
  const header = Uint8Array.of(0x45, 0, 0, 0, 0, 0, 0x40, 0, 64, 6, 0, 0, 10, 0, 0, 0, 10, 0, 0, 0);
  viewOf(header).setUint16(2, 20 + segment.length);
  header[15] = parts.src ?? CLIENT.src;
  header[19] = parts.dst ?? CLIENT.dst;
  return concatBytes([header, segment]);
}

export function ipv6Packet(parts: SegmentParts): Uint8Array {
  const segment = tcp(parts);
  const header = new Uint8Array(40);
  header.set([0x60, 0, 0, 0, 0, 0, 6, 64, 0x20, 0x01, 0x0d, 0xb8]);
  header.set([0x20, 0x01, 0x0d, 0xb8], 24);
  viewOf(header).setUint16(4, segment.length);
  header[23] = parts.src ?? CLIENT.src;
  header[39] = parts.dst ?? CLIENT.dst;
  return concatBytes([header, segment]);
}

export function ethernet(ip: Uint8Array, trailer = 0): Uint8Array {
  const type = ip[0]! >> 4 === 6 ? [0x86, 0xdd] : [0x08, 0x00];
  return concatBytes([
    Uint8Array.of(2, 0, 0, 0, 0, 1, 2, 0, 0, 0, 0, 2, ...type),
    ip,
    new Uint8Array(trailer),
  ]);
}

export const ETHERNET: InterfaceDescription = {
  sectionIndex: 0,
  id: 0,
  linkType: 1,
  snapLen: 262_144,
  tsResolution: 1_000_000,
  endian: '<',
  options: new Uint8Array(0),
};

/** When the first packet was captured, in seconds since 1970. */
export const FIRST_SECOND = 1_700_000_000;

/** A packet as the capture reader gives it; `at` is its capture time in seconds after the first. */
export function captured(
  bytes: Uint8Array,
  { index = 0, at = 0, on = ETHERNET }: { index?: number; at?: number; on?: InterfaceDescription } = {},
): CapturedPacket {
  return {
    index,
    sectionIndex: on.sectionIndex,
    interfaceId: on.id,
    interface: on,
    timestampTicks: BigInt(FIRST_SECOND) * BigInt(on.tsResolution) + BigInt(Math.round(at * on.tsResolution)),
    tsResolution: on.tsResolution,
    linkType: on.linkType,
    endian: on.endian,
    bytes,
  };
}

/**
 * Runs a command line tool on a capture. In `args`, IN stands for the capture's file and OUT for a file that the tool
 * writes. Gives the content of OUT, or what the tool prints when `args` has no OUT.
 */
export function runTool(tool: string, args: readonly string[], capture: Uint8Array): Buffer {
  needs(tool);
  const folder = mkdtempSync(join(tmpdir(), 'capture-'));
  try {
    const paths: Record<string, string> = { IN: join(folder, 'in'), OUT: join(folder, 'out') };
    writeFileSync(paths.IN!, capture);
    const { status, stdout, stderr, error } = spawnSync(
      tool,
      args.map((arg) => paths[arg] ?? arg),
      { maxBuffer: 2 ** 28 },
    );
    if (error) throw error;
    if (status !== 0) throw new Error(`${tool} answered ${status}: ${stderr}`);
    return args.includes('OUT') ? readFileSync(paths.OUT!) : stdout;
  } finally {
    rmSync(folder, { recursive: true });
  }
}
