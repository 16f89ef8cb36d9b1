/*
 * Checks `encodePcapng` against fixed hex, against `PcapngFeeder` and against tshark. The hex pins
 * the layout, while the two readers show that interfaces, times and bytes survive a round trip.
 */
import { expect, test } from 'vitest';
import { concatBytes } from './bytes.ts';
import { PcapngFeeder } from './pcapng-reader.ts';
import { encodePcapng } from './pcapng-writer.ts';
import { captured, ETHERNET, ethernet, ipv4Packet, runTool, text } from './test-packets.ts';
import type { InterfaceDescription } from './types.ts';

/**
 * The block is 28 bytes, hence `1c` at both ends. The eight `ff` bytes say that the section length
 * is not given.
 */
const SECTION = '0a0d0d0a1c0000004d3c2b1a01000000ffffffffffffffff1c000000';

test('a file is written byte by byte as the format says', () => {
  expect(encodePcapng([]).toHex()).toBe(SECTION);
  const packet = captured(ethernet(ipv4Packet({})));
  expect(packet.bytes).toHaveLength(54);
  // The 54 packet bytes get two zeros to reach 56, and the frame of 32 makes 88, or `58`. The high
  // half of the tick count comes before the low half, each little-endian: 0x00060a24 and
  // 0x181e4000 make 1,700,000,000,000,000.
  expect(encodePcapng([packet]).toHex()).toBe(
    [
      SECTION,
      '0100000014000000010000000000040014000000',
      '060000005800000000000000240a0600',
      '00401e18',
      '3600000036000000',
      packet.bytes.toHex(),
      '0000',
      '58000000',
    ].join(''),
  );
});

test('only what reads the same in either byte order is taken from a big-endian interface', () => {
  const name = Uint8Array.of(0, 2, 0, 3, 101, 110, 48, 0);
  const speed = Uint8Array.of(0, 8, 0, 8, 0, 0, 0, 0, 1, 2, 3, 4);
  const resolution = Uint8Array.of(0, 9, 0, 1, 9, 0, 0, 0);
  const end = new Uint8Array(4);
  const on = (...options: Uint8Array[]): InterfaceDescription => ({
    ...ETHERNET,
    endian: '>',
    options: concatBytes(options),
  });
  const written = (description: InterfaceDescription) => {
    const reader = new PcapngFeeder();
    reader.feed(encodePcapng([], { interfaces: [description] }));
    return reader.interfaces()[0]!;
  };
  const kept = written(on(name, speed, resolution, end));
  // Codes and lengths are turned to little-endian. The speed is dropped because its eight-byte
  // value depends on the byte order.
  expect(kept.options.toHex()).toBe('02000300656e3000090001000900000000000000');
  expect(kept.tsResolution).toBe(1_000_000_000);
  // With no option left, the end marker goes too.
  expect(written(on(speed, end)).options).toHaveLength(0);
});

test('what is written reads back the same, here and elsewhere', () => {
  const wifi = {
    ...ETHERNET,
    options: Uint8Array.of(9, 0, 1, 0, 9, 0, 0, 0, 0, 0, 0, 0),
    tsResolution: 1_000_000_000,
  };
  // Equal content but another object, so it gets its own id, 2. `ETHERNET` is declared first as 0,
  // and `wifi` follows as 1.
  const again = { ...ETHERNET };
  // Payloads of 0 to 3 bytes give lengths 54 to 57, which covers every amount of padding.
  const packets = [wifi, ETHERNET, again, wifi].map((on, index) =>
    captured(ethernet(ipv4Packet({ payload: text('x'.repeat(index)) })), { index, at: index + 0.25, on }),
  );
  const file = encodePcapng(packets, { interfaces: [ETHERNET] });
  const read = new PcapngFeeder({ strict: true }).feed(file);
  expect(read.map(({ interfaceId }) => interfaceId)).toEqual([1, 0, 2, 1]);
  const essence = packets.map(({ index, timestampTicks, tsResolution, bytes }) => ({
    index,
    timestampTicks,
    tsResolution,
    bytes,
  }));
  expect(read).toMatchObject(essence);
  const fields = ['frame.time_epoch', 'frame.len', 'frame.interface_id'].flatMap((field) => ['-e', field]);
  expect(
    runTool('tshark', ['-r', 'IN', '-T', 'fields', ...fields], file)
      .toString()
      .trim()
      .split('\n'),
  ).toEqual([
    '1700000000.250000000\t54\t1',
    '1700000001.250000000\t55\t0',
    '1700000002.250000000\t56\t2',
    '1700000003.250000000\t57\t1',
  ]);
});
