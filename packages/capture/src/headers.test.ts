/*
 * Checks the header parsing of captured packets, from the link layer down to the TCP payload, and
 * the texts and directions derived from a flow. Two sample packets, one IPv4 and one IPv6, are
 * built once and shared. The helpers derive variants from them by patching bytes or putting link
 * headers in front, and a table pairs such variants with the result expected of `parseTcp`.
 * Address formatting is compared with the platform's own URL parser on random input, while keys
 * and directions are checked on fixed examples.
 */
import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { concatBytes, viewOf } from './bytes.ts';
import {
  connectionKey,
  flowDirection,
  flowKeyString,
  flowOf,
  formatIpv6,
  parseIpv6,
  parseTcp,
  parseTcpHeader,
  reverseFlow,
} from './headers.ts';
import { CLIENT_KEY, ethernet, ipv4Packet, ipv6Packet, text } from './test-packets.ts';
import { DecodeError } from './types.ts';

const PAYLOAD = text('payload');
/**
 * The sequence number has its top bit set. Read as a signed 32-bit number it would come out as
 * -16, so this value also checks that the parser keeps it unsigned.
 */
const V4 = ipv4Packet({ payload: PAYLOAD, seq: 0xfffffff0, ack: 7, flags: 0x18 });
const V6 = ipv6Packet({ payload: PAYLOAD });

/** The packet with some bytes replaced. */
function patched(bytes: Uint8Array, ...patches: [at: number, ...values: number[]][]): Uint8Array {
  // The copy matters because the sample packets are shared: patching them in place would change
  // the input of other cases. `set` throws if a patch runs past the end, so a patch cannot make
  // the packet longer.
  const copy = new Uint8Array(bytes);
  for (const [at, ...values] of patches) copy.set(values, at);
  return copy;
}

function family(...bytes: number[]): Uint8Array {
  return concatBytes([Uint8Array.from(bytes), V4]);
}

/** An Ethernet frame with VLAN tags. */
function tagged(...tags: number[]): Uint8Array {
  const frame = ethernet(V4);
  // Each tag becomes four bytes: its type, then 0 and 5 as the tag's own value. They go in after
  // the two 6-byte addresses, so the original EtherType moves from offset 12 to 16 with one tag,
  // and to 20 with two.
  const words = tags.flatMap((tag) => [tag >> 8, tag & 0xff, 0, 5]);
  return concatBytes([frame.subarray(0, 12), Uint8Array.from(words), frame.subarray(12)]);
}

test('a segment is read from its packet, and its payload is a view of it', () => {
  const packet = ethernet(V4, 6);
  const segment = parseTcp(packet, 1)!;
  expect(segment).toEqual({
    ipVersion: 4,
    src: '10.0.0.1',
    dst: '10.0.0.2',
    sport: 50_000,
    dport: 9301,
    seq: 0xfffffff0,
    ack: 7,
    flags: 0x18,
    payload: PAYLOAD,
  });
  expect(segment.payload.buffer).toBe(packet.buffer);
  // 14 bytes of Ethernet, 20 of IPv4 and 20 of TCP header come before the payload.
  expect(segment.payload.byteOffset - packet.byteOffset).toBe(54);
  expect(parseIpv6(V6)).toMatchObject({
    ipVersion: 6,
    src: '2001:db8::1',
    dst: '2001:db8::2',
    payload: PAYLOAD,
  });
  // The slice skips the 20-byte IP header. The addresses must therefore come from the arguments,
  // while the ports are still read from the TCP bytes.
  expect(parseTcpHeader(V4.subarray(20), 4, 'here', 'there')).toEqual({
    ...segment,
    src: 'here',
    dst: 'there',
  });
});

test('link-layer padding never reaches the payload', () => {
  // The payload ends where the IP total length says, not where the captured bytes end.
  expect(parseTcp(ethernet(ipv4Packet({}), 6), 1)!.payload).toHaveLength(0);
});

/**
 * The outcome 'read' means that the payload comes back whole, null that there is no segment, and
 * any other text is the message of the error thrown. The IPv4 sample has 47 bytes: 20 of IP, 20 of
 * TCP and 7 of payload. So a header nibble of 4 gives 16 bytes, which is too short, and 15 gives
 * 60, which is beyond the packet. A total length of 39 leaves 19 bytes for TCP and yields null,
 * but 19 is below the IP header itself and throws.
 */
const outcomes: [name: string, packet: Uint8Array, linkType: number, outcome: string | null][] = [
  ['one VLAN tag', tagged(0x8100), 1, 'read'],
  ['one provider tag', tagged(0x88a8), 1, 'read'],
  ['two VLAN tags', tagged(0x88a8, 0x8100), 1, null],
  ['a cut Ethernet header', ethernet(V4).subarray(0, 13), 1, null],
  ['an Ethernet header alone', ethernet(V4).subarray(0, 14), 1, null],
  ['ARP', patched(ethernet(V4), [12, 8, 6]), 1, null],
  ['IPv6 announced as IPv4', patched(ethernet(V6), [12, 8, 0]), 1, null],
  ['raw IPv4', V4, 101, 'read'],
  ['raw IPv6', V6, 101, 'read'],
  ['nothing at all', V4.subarray(0, 0), 101, null],
  ['NULL, little-endian', family(2, 0, 0, 0), 0, 'read'],
  ['NULL, big-endian', family(0, 0, 0, 2), 0, 'read'],
  ['NULL with an IPv6 family', concatBytes([Uint8Array.of(30, 0, 0, 0), V6]), 0, 'read'],
  ['LOOP', family(0, 0, 0, 2), 108, 'read'],
  ['LOOP in the wrong order', family(2, 0, 0, 0), 108, 'Unsupported NULL/LOOP address family'],
  ['NULL with an unknown family', family(7, 0, 0, 0), 0, 'Unsupported NULL/LOOP address family'],
  ['a cut NULL header', Uint8Array.of(2, 0, 0), 0, 'Truncated NULL/LOOP header'],
  ['an unknown link type', V4, 113, 'Unsupported capture link type'],
  ['UDP', patched(V4, [9, 17]), 101, null],
  ['an IPv4 header length below 20', patched(V4, [0, 0x44]), 101, null],
  ['an IPv4 header beyond the packet', patched(V4, [0, 0x4f]), 101, null],
  ['a total length beyond the packet', V4.subarray(0, -1), 101, 'Truncated IPv4 packet'],
  ['a total length below the header', patched(V4, [2, 0, 19]), 101, 'Truncated IPv4 packet'],
  ['a total length left for the network card', patched(V4, [2, 0, 0]), 101, 'read'],
  ['a payload length left for the network card', patched(V6, [4, 0, 0]), 101, 'read'],
  ['a first fragment', patched(V4, [6, 0x20]), 101, 'Fragmented IPv4 packets are unsupported'],
  ['a last fragment', patched(V4, [6, 0, 1]), 101, 'Fragmented IPv4 packets are unsupported'],
  ['IPv6 with a hop-by-hop header', patched(V6, [6, 0]), 101, 'IPv6 extension headers are unsupported'],
  ['ICMPv6', patched(V6, [6, 58]), 101, null],
  ['a cut IPv6 packet', V6.subarray(0, -1), 101, 'Truncated IPv6 packet'],
  ['a cut IPv6 header', V6.subarray(0, 39), 101, null],
  ['a TCP data offset below 20', patched(V4, [32, 0x40]), 101, null],
  ['a TCP data offset beyond the segment', patched(V4, [32, 0xf0]), 101, null],
  ['a cut TCP header', patched(V4, [2, 0, 39]), 101, null],
];

test.each(outcomes)('%s', (_name, packet, linkType, outcome) => {
  if (outcome === 'read') {
    expect(parseTcp(packet, linkType)?.payload).toEqual(PAYLOAD);
  } else if (outcome === null) {
    expect(parseTcp(packet, linkType)).toBeNull();
  } else {
    expect(() => parseTcp(packet, linkType)).toThrow(new DecodeError(outcome));
  }
});

test('a packet is read the same whatever byte order its capture names', () => {
  // These family bytes mean 2 only in little-endian order. If the '>' argument were obeyed, the
  // packet would be rejected.
  const packet = family(2, 0, 0, 0);
  expect(parseTcp(packet, 0, '>')).toEqual(parseTcp(packet, 0));
});

test('IPv6 addresses are written as browsers write them', async () => {
  // Zero is offered twice so that runs of zero groups, including equally long ones, turn up often.
  const group = fc.oneof(fc.constant(0), fc.constant(0), fc.integer({ min: 0, max: 0xffff }));
  await fc.assert(
    fc.property(fc.array(group, { minLength: 8, maxLength: 8 }), (groups) => {
      // The address starts at byte 1 of 17, which also checks that the offset is respected.
      const bytes = new Uint8Array(17);
      groups.forEach((value, i) => {
        viewOf(bytes).setUint16(1 + i * 2, value);
      });
      const address = new URL(`http://[${groups.map((value) => value.toString(16)).join(':')}]/`).hostname;
      expect(`[${formatIpv6(bytes, 1)}]`).toBe(address);
    }),
    { numRuns: 500 },
  );
});

test('keys name a flow and a connection', () => {
  const client = flowOf(parseTcp(V4, 101)!);
  expect(flowKeyString(client)).toBe(CLIENT_KEY);
  const toTen = { ...client, src: '10.0.0.2', sport: 51_234, dst: '10.0.0.10' };
  expect(connectionKey(toTen)).toBe('v4 10.0.0.10:9301<>10.0.0.2:51234');
  expect(connectionKey(reverseFlow(toTen))).toBe(connectionKey(toTen));
  const v6 = { ipVersion: 6, src: '2001:db8::1', dst: '2001:db8::2', sport: 9301, dport: 50_000 } as const;
  expect(flowKeyString(v6)).toBe('v6 [2001:db8::1]:9301>[2001:db8::2]:50000');
  expect(connectionKey(v6)).toBe('v6 2001:db8::1:9301<>2001:db8::2:50000');
});

// Both limits of the server range, 9300 and 9400, are included, and 9401 is just outside. The
// direction is unknown when both ports are in the range or neither is.
test.each([
  [9300, 51_000, 'server-to-client'],
  [51_000, 9400, 'client-to-server'],
  [9300, 9400, 'unknown'],
  [9401, 443, 'unknown'],
])('%i to %i is %s', (sport, dport, direction) => {
  expect(flowDirection({ ipVersion: 4, src: 'a', dst: 'b', sport, dport })).toBe(direction);
});
