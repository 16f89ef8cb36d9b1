// Rewrites a captured TCP packet after bytes were cut out of its stream: corrects its lengths, sequence numbers and
// checksums.
import { concatBytes, viewOf } from './bytes.ts';
import { LINKTYPE_ETHERNET, LINKTYPE_LOOP, LINKTYPE_NULL, LINKTYPE_RAW } from './constants.ts';
import { IPPROTO_TCP, ipLength, isVlanTag } from './headers.ts';
import type { Range } from './payload-cuts.ts';
import type { CapturedPacket, TcpSegment } from './types.ts';

/** Where the IP header begins, which a `TcpSegment` does not tell; null when there is none. */
function ipStart(bytes: Uint8Array, linkType: number): number | null {
  if (linkType === LINKTYPE_RAW) return 0;
  if (linkType === LINKTYPE_NULL || linkType === LINKTYPE_LOOP) return 4;
  if (linkType !== LINKTYPE_ETHERNET || bytes.length < 14) return null;
  return isVlanTag(viewOf(bytes).getUint16(12)) ? 18 : 14;
}

/**
 * The sum on which IP and TCP checksums are based, over big-endian words of two bytes. A single last byte counts as the
 * high byte of its word.
 */
export function onesSum(bytes: Uint8Array, initial = 0): number {
  let sum = initial;
  for (let i = 0; i < bytes.length; i += 2) sum += (bytes[i]! << 8) | (bytes[i + 1] ?? 0);
  while (sum > 0xffff) sum = (sum & 0xffff) + Math.floor(sum / 0x10000);
  return sum;
}

/**
 * The packet's bytes with only these pieces of its payload, or with all of it when `pieces` is null. The answer is null
 * when the headers contradict each other: a slice with a wrong packet would prove nothing.
 */
export function rewrite(
  packet: CapturedPacket,
  segment: TcpSegment,
  pieces: readonly Range[] | null,
  seq: number,
  ack: number,
): Uint8Array | null {
  const { bytes } = packet;
  const ip = ipStart(bytes, packet.linkType);
  if (ip === null) return null;
  const isV6 = segment.ipVersion === 6;
  const tcp = ip + (isV6 ? 40 : (bytes[ip]! & 0x0f) * 4);
  const ipEnd = ip + ipLength(bytes, ip, segment.ipVersion);
  const payload = tcp + (bytes[tcp + 12]! >> 4) * 4;
  if (payload > ipEnd || ipEnd > bytes.length) return null;

  const kept = pieces ?? [{ start: 0, end: ipEnd - payload }];
  const written = concatBytes([
    bytes.subarray(0, payload),
    ...kept.map(({ start, end }) => bytes.subarray(payload + start, payload + end)),
    bytes.subarray(ipEnd),
  ]);
  const view = viewOf(written);
  const tcpLength = written.length - (bytes.length - ipEnd) - tcp;
  view.setUint32(tcp + 4, seq);
  view.setUint32(tcp + 8, ack);
  if (isV6) {
    view.setUint16(ip + 4, statedLength(tcpLength));
  } else {
    view.setUint16(ip + 2, statedLength(tcp - ip + tcpLength));
    view.setUint16(ip + 10, 0);
    view.setUint16(ip + 10, ~onesSum(written.subarray(ip, tcp)));
  }
  view.setUint16(tcp + 16, 0);
  const addresses = isV6 ? written.subarray(ip + 8, ip + 40) : written.subarray(ip + 12, ip + 20);
  // The TCP checksum also covers the addresses, the protocol number and the TCP length.
  const pseudoHeader = onesSum(addresses, IPPROTO_TCP + tcpLength);
  view.setUint16(tcp + 16, ~onesSum(written.subarray(tcp, tcp + tcpLength), pseudoHeader));
  return written;
}

/** A length that does not fit into its field is written as 0, as the sender did. */
function statedLength(length: number): number {
  return length > 0xffff ? 0 : length;
}
