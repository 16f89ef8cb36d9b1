/*
 * Checks how cutting byte ranges out of captured TCP packets leaves streams that still join up,
 * and how the packets behind frames are chosen and written as a pcapng slice. Payload bytes are
 * computed from their stream position, so an expected text shows which bytes survived. The first
 * tests compare small packet lists with exact results; the later ones read the encoded slice back
 * through the pcapng and TCP readers, or hand it to tshark.
 */
import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { concatBytes } from './bytes.ts';
import {
  cutPackets,
  cutsWithin,
  earliestBytesFirst,
  encodeEvidenceSlice,
  evidencePacketIndexes,
  selectEvidencePackets,
  uncutBytes,
} from './cut-slice.ts';
import { parseTcp, TCP_ACK, TCP_FIN, TCP_SYN } from './headers.ts';
import { PcapngFeeder } from './pcapng-reader.ts';
import { TcpFeeder } from './reassembly.ts';
import {
  CLIENT_KEY,
  captured,
  ETHERNET,
  ethernet,
  ipv4Packet,
  ipv6Packet,
  runTool,
  SERVER,
  SERVER_KEY,
  type SegmentParts,
  text,
} from './test-packets.ts';
import type { CapturedPacket, FrameEvent, PayloadCut } from './types.ts';

/** Bytes whose values depend on their place in the stream. */
function bytesFrom(start: number, length: number): Uint8Array {
  // Since 7 is odd, 256 neighbouring places have different values, so a shifted payload shows.
  // Places are taken modulo 256, so the pattern runs on unbroken where sequence numbers wrap at
  // 2^32.
  return Uint8Array.from({ length }, (_, i) => ((start + i) * 7) & 0xff);
}

function packetsOf(...segments: (SegmentParts & { length?: number })[]): CapturedPacket[] {
  return segments.map(({ length = 0, ...parts }, index) =>
    captured(ethernet(ipv4Packet({ ...parts, payload: bytesFrom(parts.seq ?? 0, length) })), { index }),
  );
}

/** What the packets say: sequence and acknowledgement numbers, and the place of each payload byte. */
function said(packets: readonly CapturedPacket[]) {
  return packets.map(({ bytes, linkType }) => {
    const { seq, ack, payload } = parseTcp(bytes, linkType)!;
    return [seq, ack, payload.toHex()];
  });
}

/**
 * Covers places 1000 to 1099; 1100 is the first byte behind it.
 */
const CUT: PayloadCut = { flowKey: CLIENT_KEY, seq: 1000, length: 100 };

// The first packet loses its middle, and the second moves from 1200 to 1100, as does the server's
// acknowledgement. Without the ACK flag, the number 1200 means nothing and stays. The fifth packet
// is wholly cut and dropped, but the sixth is kept empty for its FIN. The last has another port,
// hence another flow. A cut of length 0 changes nothing.
test('cut bytes go, and the numbers of both directions close up', () => {
  const packets = packetsOf(
    { seq: 900, length: 300, ack: 5 },
    { seq: 1200, length: 10, ack: 5 },
    { ...SERVER, seq: 5, ack: 1200 },
    { ...SERVER, seq: 5, ack: 1200, flags: 0 },
    { seq: 1000, length: 100 },
    { seq: 1000, length: 100, flags: TCP_FIN | TCP_ACK },
    { sport: 7, seq: 1000, length: 100 },
  );
  const before = packets.map(({ bytes }) => bytes.toHex());
  const cut = cutPackets(packets, [CUT, { ...CUT, length: 0 }]);
  expect(said(cut.packets)).toEqual([
    [900, 5, bytesFrom(900, 100).toHex() + bytesFrom(1100, 100).toHex()],
    [1100, 5, bytesFrom(1200, 10).toHex()],
    [5, 1100, ''],
    [5, 1200, ''],
    [1000, 0, ''],
    [1000, 0, bytesFrom(1000, 100).toHex()],
  ]);
  expect(cut).toMatchObject({ dropped: 1, rewritten: 4, uncuttable: 0 });
  // `toBe` asks for the same object: a packet that needs no change is passed on, not copied.
  expect(cut.packets[3]).toBe(packets[3]);
  expect(packets.map(({ bytes }) => bytes.toHex())).toEqual(before);
});

test('a packet that cannot be read is kept and counted, but only when something is cut', () => {
  const fragment = ipv4Packet({});
  // Sets the "more fragments" flag of the IPv4 header.
  fragment[6] = 0x20;
  const packets = [captured(ethernet(fragment)), ...packetsOf({ seq: 1, length: 4 })];
  expect(cutPackets(packets, [CUT])).toEqual({ packets, dropped: 0, rewritten: 0, uncuttable: 1 });
  expect(cutPackets(packets, [])).toEqual({ packets, dropped: 0, rewritten: 0, uncuttable: 0 });
  expect(cutsWithin(packets, [{ ...CUT, seq: 3 }])).toEqual([{ ...CUT, seq: 3 }]);
});

test('cuts count only where the packets have payload, and what they leave of a run is told', () => {
  const packets = packetsOf({ seq: 0xfffffff0, length: 32 }, { seq: 16, length: 4 });
  const at = (seq: number, length: number, flowKey = CLIENT_KEY) => ({ flowKey, seq, length });
  // Each touches the payload by one byte: the first reaches 0xfffffff0, the second begins at 19.
  // The cuts in `outside` stop one byte short, begin one too late, are empty or name the other
  // direction.
  const inside = [at(0xffffffe0, 17), at(19, 100)];
  const outside = [at(0xffffffe0, 16), at(20, 5), at(0, 0), at(0, 5, SERVER_KEY)];
  expect(cutsWithin(packets, [...outside, ...inside])).toEqual(inside);
  const run = at(0xfffffff8, 100);
  // The cuts take 0xfffffffc to 3, and 4 to 5. The rest is told per packet, so 6 to 15 and 16 to
  // 19 stay apart, and the run's places from 20 on, which no packet holds, are left out.
  expect(uncutBytes(packets, [run], [at(0xfffffffc, 8), at(4, 2)])).toEqual([
    at(0xfffffff8, 4),
    at(6, 10),
    at(16, 4),
  ]);
  expect(uncutBytes(packets, [run], [run])).toEqual([]);
});

test('the numbers close up behind many cuts, wherever a packet begins', () => {
  const cuts = Array.from({ length: 50 }, (_, index) => ({
    ...CUT,
    seq: 20 * index,
    length: 1 + (index % 9),
  }));
  const isCut = (place: number) => cuts.some(({ seq, length }) => place >= seq && place < seq + length);
  const places = Array.from({ length: 300 }, (_, index) => 3 * index);
  const kept = cutPackets(packetsOf(...places.map((seq) => ({ seq, length: 7 }))), cuts).packets;
  // Counts byte by byte, as a check independent of the tested code. The packet at 21 overlaps its
  // neighbours and begins inside the cut of 20 and 21: it keeps 22 to 27, and its new number is
  // 19, because 0 and 20 are gone before it.
  const expected = places.flatMap((seq) => {
    const own = Array.from({ length: 7 }, (_, index) => seq + index).filter((place) => !isCut(place));
    const before = Array.from({ length: seq }, (_, place) => place).filter((place) => !isCut(place)).length;
    return own.length === 0 ? [] : [[before, 0, own.map((place) => bytesFrom(place, 1).toHex()).join('')]];
  });
  expect(said(kept)).toEqual(expected);
});

test('the first bytes of a flow come first when they were captured late and join up', () => {
  const order = (...segments: [seq: number, length: number][]) =>
    earliestBytesFirst(packetsOf(...segments.map(([seq, length]) => ({ seq, length })))).map(
      ({ index }) => index,
    );
  // 80 to 91 overlaps 90 to 99, which meets 100, so both late packets move to the front. In the
  // next two cases byte 99 or 89 is missing, and the capture order stays.
  expect(order([100, 10], [110, 10], [90, 10], [80, 12])).toEqual([3, 2, 0, 1]);
  expect(order([100, 10], [110, 10], [90, 9])).toEqual([0, 1, 2]);
  expect(order([100, 10], [80, 9], [90, 20])).toEqual([0, 1, 2]);
  // Ten bytes from 0xfffffffb end just before 5, so the larger number is the earlier one.
  expect(order([5, 10], [0xfffffffb, 10])).toEqual([1, 0]);
});

test('frames name their packets, and lost ones are told', () => {
  const frames = [
    [5, 3],
    [3, 9],
  ].map((packetIndexes) => ({ packetIndexes }) as FrameEvent);
  expect(evidencePacketIndexes(frames)).toEqual([3, 5, 9]);
  const [kept] = packetsOf({});
  // Packet 9 is asked for twice but returned once.
  expect(selectEvidencePackets([9, 3, 9, 10], (index) => (index === 9 ? kept : undefined))).toEqual({
    packets: [kept],
    missing: [3, 10],
  });
});

test('a slice holds each packet once, and one record for equal interfaces', () => {
  const again = { ...ETHERNET, sectionIndex: 1 };
  const other = { ...ETHERNET, sectionIndex: 2, snapLen: 96 };
  const second = { ...ETHERNET, id: 1 };
  const packets = [other, again, ETHERNET, second, ETHERNET].map((on, i) =>
    captured(ethernet(ipv4Packet({ seq: 4 - i })), { index: 4 - i, on }),
  );
  // By packet index the interfaces are `ETHERNET`, `second`, `ETHERNET`, `again`, `other`. `again`
  // differs only in its section and shares record 0; `other` has another `snapLen` and needs its
  // own, so id 0 counts as split.
  const slice = encodeEvidenceSlice([...packets, packets[0]!]);
  expect(slice).toMatchObject({ packets: 5, splitInterfaceIds: [0], uncuttable: 0 });
  expect(slice.interfaces).toEqual([ETHERNET, second, other]);
  const read = new PcapngFeeder({ strict: true }).feed(slice.bytes);
  expect(read.map(({ interfaceId }) => interfaceId)).toEqual([0, 1, 0, 0, 2]);
  expect(said(read).map(([seq]) => seq)).toEqual([0, 1, 2, 3, 4]);
});

test('a cut slice reads as valid TCP without the cut bytes', async () => {
  // The number of the first data byte, as the SYN before it takes one. It lies 128 below 2^32, so
  // longer streams wrap.
  const isn = 0xffffff80;
  const lengths = fc.array(fc.integer({ min: 0, max: 90 }), { minLength: 1, maxLength: 12 });
  const cuts = fc.array(fc.record({ start: fc.nat({ max: 600 }), length: fc.nat({ max: 120 }) }), {
    maxLength: 6,
  });
  await fc.assert(
    fc.property(lengths, cuts, fc.constantFrom(ipv4Packet, ipv6Packet), (sizes, wanted, build) => {
      const packets = [captured(ethernet(build({ seq: isn - 1, flags: TCP_SYN })))];
      let length = 0;
      for (const size of sizes) {
        const payload = bytesFrom(length, size);
        const seq = (isn + length) >>> 0;
        packets.push(captured(ethernet(build({ seq, payload }), 6), { index: packets.length }));
        length += size;
      }
      // Must match the addresses and ports that `ipv6Packet` writes, or the cuts would hit
      // nothing.
      const flowKey = build === ipv4Packet ? CLIENT_KEY : 'v6 [2001:db8::1]:50000>[2001:db8::2]:9301';
      const cut = wanted.map(({ start, length }) => ({ flowKey, seq: (isn + start) >>> 0, length }));
      const slice = encodeEvidenceSlice(packets, { cut });
      expect(slice.uncuttable).toBe(0);
      const isCut = (at: number) => wanted.some(({ start, length }) => at >= start && at < start + length);
      const left = bytesFrom(0, length).filter((_, at) => !isCut(at));
      const read = new PcapngFeeder({ strict: true }).feed(slice.bytes);
      const tcp = new TcpFeeder();
      const events = [...read.flatMap((packet) => tcp.feed(packet)), ...tcp.close()];
      // A sequence number that did not close up would leave a gap, which the feeder reports as a
      // warning.
      expect(events.filter(({ kind }) => kind === 'warning')).toEqual([]);
      const data = events.filter((event) => event.kind === 'data');
      expect(concatBytes(data.map(({ bytes }) => bytes)).toHex()).toBe(left.toHex());
    }),
    { numRuns: 300 },
  );
});

test('a packet whose length was left for the network card is cut like any other', () => {
  // The second packet is too long for the length field in its header, even after the cut.
  for (const rest of [' and keep', ' and keep'.repeat(10_000)]) {
    const sent = ipv4Packet({ seq: 0, payload: text(`keep, cut${rest}`) });
    // Zeroes the IPv4 total length, so the payload's end has to come from the captured bytes.
    sent.fill(0, 2, 4);
    const [packet] = cutPackets([captured(ethernet(sent))], [{ ...CUT, seq: 4, length: 5 }]).packets;
    const { payload } = parseTcp(packet!.bytes, 1)!;
    expect(new TextDecoder().decode(payload)).toBe(`keep${rest}`);
  }
});

test('rewritten packets have lengths and checksums that tshark accepts', () => {
  // Puts a VLAN tag behind the two MAC addresses, which moves the IP header by four bytes.
  const vlan = (frame: Uint8Array) =>
    concatBytes([frame.subarray(0, 12), Uint8Array.of(0x81, 0, 0, 5), frame.subarray(12)]);
  const segments = Array.from({ length: 6 }, (_, i) => ({
    seq: 1000 + i * 51,
    payload: bytesFrom(i * 51, 51),
  }));
  const packets = [
    ...segments.map((parts, i) => {
      const frame = ethernet(ipv4Packet(parts), i);
      return i % 2 ? vlan(frame) : frame;
    }),
    ...segments.map((parts) => ethernet(ipv6Packet(parts))),
  ].map((bytes, index) => captured(bytes, { index }));
  const cut = [CLIENT_KEY, 'v6 [2001:db8::1]:50000>[2001:db8::2]:9301'].flatMap((flowKey) => [
    { flowKey, seq: 1001, length: 8 },
    { flowKey, seq: 1103, length: 60 },
  ]);
  const { bytes } = encodeEvidenceSlice(packets, { cut });
  const checks = ['-o', 'tcp.check_checksum:TRUE', '-o', 'ip.check_checksum:TRUE', '-T', 'fields'];
  // Newer versions of tshark take the bytes that an adapter adds after a packet for this protocol.
  checks.push('--disable-protocol', 'prp');
  const fields = [
    'tcp.checksum.status',
    'ip.checksum.status',
    'tcp.len',
    'tcp.analysis.flags',
    '_ws.malformed',
  ];
  const output = runTool(
    'tshark',
    ['-r', 'IN', ...checks, ...fields.flatMap((field) => ['-e', field])],
    bytes,
  );
  // Packet 0 loses 8 of its 51 bytes. The second cut, 1103 to 1162, leaves packet 2 its first byte
  // and takes 10 from packet 3. These lengths are odd, so the checksum must also cover a lone last
  // byte.
  const lengths = [43, 51, 1, 41, 51, 51];
  const rows = output.toString().split('\n').slice(0, -1);
  // Status 1 means a good checksum. IPv6 headers have none, so that column is empty there. The two
  // empty columns at the end show that tshark found neither sequence problems nor malformed
  // packets.
  expect(rows).toEqual([
    ...lengths.map((length) => `1\t1\t${length}\t\t`),
    ...lengths.map((length) => `1\t\t${length}\t\t`),
  ]);
});
