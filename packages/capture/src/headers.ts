// Link, IP and TCP headers of a captured packet, and the texts that name its flow and its connection.
import { LINKTYPE_ETHERNET, LINKTYPE_LOOP, LINKTYPE_NULL, LINKTYPE_RAW } from './constants.ts';
import {
  type CapturedPacket,
  DecodeError,
  type Direction,
  type Endian,
  type Flow,
  type TcpSegment,
} from './types.ts';

export const TCP_FIN = 0x01;
export const TCP_SYN = 0x02;
export const TCP_RST = 0x04;
export const TCP_ACK = 0x10;

export const IPPROTO_TCP = 6;
const IPV4_FAMILY = 2;
/** The numbers by which different systems name IPv6 in NULL and LOOP captures. */
const IPV6_FAMILIES: ReadonlySet<number> = new Set([10, 24, 28, 30]);
const IPV6_EXTENSION_HEADERS: ReadonlySet<number> = new Set([0, 43, 44, 50, 51, 60, 135, 139, 140]);

const ETHERTYPE_IPV4 = 0x0800;
const ETHERTYPE_IPV6 = 0x86dd;

/** Where a TCP segment lies in its packet, and what its header says. */
export interface SegmentPlace {
  ipVersion: 4 | 6;
  /** Where the source address begins. The destination address follows it. */
  addresses: number;
  sport: number;
  dport: number;
  seq: number;
  ack: number;
  flags: number;
  payloadStart: number;
  payloadEnd: number;
}

export function emptyPlace(): SegmentPlace {
  return {
    ipVersion: 4,
    addresses: 0,
    sport: 0,
    dport: 0,
    seq: 0,
    ack: 0,
    flags: 0,
    payloadStart: 0,
    payloadEnd: 0,
  };
}

/**
 * Finds the TCP segment of a packet and writes its place into `place`, so that reading a packet allocates nothing.
 * False for a packet without a TCP segment. Throws for a damaged link header and for TCP that is not supported, such as
 * IP fragments.
 */
export function locateTcp(packet: Uint8Array, linktype: number, place: SegmentPlace): boolean {
  let ip = 0;
  if (linktype === LINKTYPE_ETHERNET) {
    if (packet.length < 14) return false;
    let type = u16(packet, 12);
    ip = 14;
    if (isVlanTag(type)) {
      if (packet.length < 18) return false;
      type = u16(packet, 16);
      ip = 18;
    }
    if (type !== ETHERTYPE_IPV4 && type !== ETHERTYPE_IPV6) return false;
    if (ip >= packet.length || packet[ip]! >> 4 !== (type === ETHERTYPE_IPV4 ? 4 : 6)) return false;
  } else if (linktype === LINKTYPE_NULL || linktype === LINKTYPE_LOOP) {
    checkFamily(packet, linktype);
    ip = 4;
  } else if (linktype !== LINKTYPE_RAW) {
    throw new DecodeError('Unsupported capture link type');
  }
  if (ip < packet.length && packet[ip]! >> 4 === 6) return locateIpv6(packet, ip, place);
  return locateIpv4(packet, ip, place);
}

const probed = emptyPlace();

/** Whether the packet belongs to a connection with one of the game's servers. Never throws. */
export function isGamePacket({ bytes, linkType }: CapturedPacket): boolean {
  try {
    return locateTcp(bytes, linkType, probed) && (isServerPort(probed.sport) || isServerPort(probed.dport));
  } catch {
    return false;
  }
}

export function isVlanTag(etherType: number): boolean {
  return etherType === 0x8100 || etherType === 0x88a8;
}

function checkFamily(packet: Uint8Array, linktype: number): void {
  if (packet.length < 4) throw new DecodeError('Truncated NULL/LOOP header');
  const little = (packet[0]! | (packet[1]! << 8) | (packet[2]! << 16) | (packet[3]! << 24)) >>> 0;
  // A LOOP header is always big-endian. A NULL header has the byte order of the computer that captured, which is not
  // written down, so both orders are tried.
  if (isIpFamily(u32(packet, 0)) || (linktype === LINKTYPE_NULL && isIpFamily(little))) return;
  throw new DecodeError('Unsupported NULL/LOOP address family');
}

function isIpFamily(family: number): boolean {
  return family === IPV4_FAMILY || IPV6_FAMILIES.has(family);
}

function locateIpv4(packet: Uint8Array, ip: number, place: SegmentPlace): boolean {
  const present = packet.length - ip;
  if (present < 20 || packet[ip]! >> 4 !== 4 || packet[ip + 9] !== IPPROTO_TCP) return false;
  const headerLength = (packet[ip]! & 0x0f) * 4;
  if (headerLength < 20 || headerLength > present) return false;
  const totalLength = ipLength(packet, ip, 4);
  if (totalLength < headerLength || totalLength > present) throw new DecodeError('Truncated IPv4 packet');
  if ((u16(packet, ip + 6) & 0x3fff) !== 0) throw new DecodeError('Fragmented IPv4 packets are unsupported');
  place.ipVersion = 4;
  place.addresses = ip + 12;
  return locateHeader(packet, ip + headerLength, ip + totalLength, place);
}

function locateIpv6(packet: Uint8Array, ip: number, place: SegmentPlace): boolean {
  const present = packet.length - ip;
  if (present < 40) return false;
  const next = packet[ip + 6]!;
  if (next !== IPPROTO_TCP) {
    if (IPV6_EXTENSION_HEADERS.has(next)) throw new DecodeError('IPv6 extension headers are unsupported');
    return false;
  }
  const totalLength = ipLength(packet, ip, 6);
  if (totalLength > present) throw new DecodeError('Truncated IPv6 packet');
  place.ipVersion = 6;
  place.addresses = ip + 8;
  return locateHeader(packet, ip + 40, ip + totalLength, place);
}

/**
 * The length of an IP packet with its header. The length field is 0 when the sender left it to its network card to cut
 * up large packets. The packet then reaches to the end of the captured bytes.
 */
export function ipLength(packet: Uint8Array, ip: number, ipVersion: 4 | 6): number {
  const stated = u16(packet, ip + (ipVersion === 4 ? 2 : 4));
  if (stated === 0) return packet.length - ip;
  return ipVersion === 4 ? stated : 40 + stated;
}

function locateHeader(packet: Uint8Array, tcp: number, end: number, place: SegmentPlace): boolean {
  if (end - tcp < 20) return false;
  const headerLength = (packet[tcp + 12]! >> 4) * 4;
  if (headerLength < 20 || headerLength > end - tcp) return false;
  place.sport = u16(packet, tcp);
  place.dport = u16(packet, tcp + 2);
  place.seq = u32(packet, tcp + 4);
  place.ack = u32(packet, tcp + 8);
  place.flags = packet[tcp + 13]!;
  place.payloadStart = tcp + headerLength;
  place.payloadEnd = end;
  return true;
}

/**
 * The TCP segment of a packet, or null when it has none. Throws as `locateTcp` does. `_endian` changes nothing: packets
 * are the same in captures of either byte order.
 */
export function parseTcp(packet: Uint8Array, linktype: number, _endian?: Endian): TcpSegment | null {
  const place = emptyPlace();
  return locateTcp(packet, linktype, place) ? segmentAt(packet, place) : null;
}

/** Reads an IPv6 packet without a link header. Only tests have such packets. */
export function parseIpv6(ip: Uint8Array): TcpSegment | null {
  const place = emptyPlace();
  return locateIpv6(ip, 0, place) ? segmentAt(ip, place) : null;
}

/** Reads a TCP segment without its packet. Only tests have such segments. */
export function parseTcpHeader(
  tcp: Uint8Array,
  ipVersion: 4 | 6,
  src: string,
  dst: string,
): TcpSegment | null {
  const place = emptyPlace();
  if (!locateHeader(tcp, 0, tcp.length, place)) return null;
  const { sport, dport } = place;
  return segmentAt(tcp, place, { ipVersion, src, dst, sport, dport });
}

function segmentAt(packet: Uint8Array, place: SegmentPlace, flow = flowAt(packet, place)): TcpSegment {
  const { seq, ack, flags } = place;
  return { ...flow, seq, ack, flags, payload: payloadAt(packet, place) };
}

/** The segment's payload: a view of the packet's own bytes. */
export function payloadAt(packet: Uint8Array, place: SegmentPlace): Uint8Array {
  return packet.subarray(place.payloadStart, place.payloadEnd);
}

export function flowAt(packet: Uint8Array, place: SegmentPlace): Flow {
  const { ipVersion, addresses, sport, dport } = place;
  const [src, dst] =
    ipVersion === 4
      ? [ipv4(packet, addresses), ipv4(packet, addresses + 4)]
      : [formatIpv6(packet, addresses), formatIpv6(packet, addresses + 16)];
  return { ipVersion, src, dst, sport, dport };
}

function ipv4(bytes: Uint8Array, offset: number): string {
  return `${bytes[offset]}.${bytes[offset + 1]}.${bytes[offset + 2]}.${bytes[offset + 3]}`;
}

/** The address as text. Its longest run of zero groups is shortened to "::", the first one of equally long runs. */
export function formatIpv6(bytes: Uint8Array, offset = 0): string {
  const groups = Array.from({ length: 8 }, (_, i) => u16(bytes, offset + i * 2));
  let longest = 0;
  let length = 1;
  for (let start = 0; start < 8; start++) {
    let end = start;
    while (groups[end] === 0) end++;
    if (end - start > length) {
      longest = start;
      length = end - start;
    }
  }
  const text = (list: number[]) => list.map((group) => group.toString(16)).join(':');
  if (length < 2) return text(groups);
  return `${text(groups.slice(0, longest))}::${text(groups.slice(longest + length))}`;
}

/** Whether a port belongs to the game's servers. */
export function isServerPort(port: number): boolean {
  return port >= 9300 && port <= 9400;
}

export function flowOf({ ipVersion, src, dst, sport, dport }: Flow): Flow {
  return { ipVersion, src, dst, sport, dport };
}

export function reverseFlow({ ipVersion, src, dst, sport, dport }: Flow): Flow {
  return { ipVersion, src: dst, dst: src, sport: dport, dport: sport };
}

export function flowDirection({ sport, dport }: Flow): Direction {
  if (isServerPort(sport) === isServerPort(dport)) return 'unknown';
  return isServerPort(sport) ? 'server-to-client' : 'client-to-server';
}

/** Names one direction of a connection. */
export function flowKeyString({ ipVersion, src, dst, sport, dport }: Flow): string {
  return ipVersion === 4 ? `v4 ${src}:${sport}>${dst}:${dport}` : `v6 [${src}]:${sport}>[${dst}]:${dport}`;
}

/** Names a connection. The name is the same for both directions. */
export function connectionKey({ ipVersion, src, dst, sport, dport }: Flow): string {
  const from = `${src}:${sport}`;
  const to = `${dst}:${dport}`;
  return from < to ? `v${ipVersion} ${from}<>${to}` : `v${ipVersion} ${to}<>${from}`;
}

/**
 * Names one direction of a connection for the builder of match records, which reads these fields of a frame and no
 * `Flow`. Everything else uses `flowKeyString`. With source and destination exchanged, it names the other direction.
 */
export function streamKey(src: string, dst: string, sport: number, dport: number): string {
  return `${src}:${sport}>${dst}:${dport}`;
}

function u16(bytes: Uint8Array, at: number): number {
  return (bytes[at]! << 8) | bytes[at + 1]!;
}

function u32(bytes: Uint8Array, at: number): number {
  return ((bytes[at]! << 24) | (bytes[at + 1]! << 16) | (bytes[at + 2]! << 8) | bytes[at + 3]!) >>> 0;
}
