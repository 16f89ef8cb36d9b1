import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { concatBytes, viewOf } from './bytes.ts';
import { LINKTYPE_MESSAGE } from './constants.ts';
import { PcapngFeeder, type PcapngFeederOptions } from './pcapng-reader.ts';
import { encodePcapng } from './pcapng-writer.ts';
import { captured, ethernet, ipv4Packet, runTool, text } from './test-packets.ts';
import { DecodeError } from './types.ts';

type Word = number | Uint8Array;

/** Blocks as a capture program of either byte order writes them; a number is a word of 32 bits. */
function blocksOf(little: boolean) {
  const join = (words: Word[]) =>
    concatBytes(
      words.map((word) => {
        if (typeof word !== 'number') return word;
        const bytes = new Uint8Array(4);
        viewOf(bytes).setUint32(0, word, little);
        return bytes;
      }),
    );
  const block = (type: number, ...words: Word[]) => {
    const body = join(words);
    return join([type, body.length + 12, body, body.length + 12]);
  };
  return {
    block,
    section: () => block(0x0a0d0d0a, 0x1a2b3c4d, join([little ? 1 : 0x10000]), 0xffffffff, 0xffffffff),
    interface: (linkType = 1, options = new Uint8Array(0)) =>
      block(1, little ? linkType : linkType * 0x10000, 65_535, options),
    packet: (
      data: string,
      {
        id = 0,
        length = data.length,
        original = length,
      }: { id?: number; length?: number; original?: number } = {},
    ) => block(6, id, 5, 9, length, original, text(data.padEnd(8, '\0'))),
  };
}

const le = blocksOf(true);
const be = blocksOf(false);
const NANOSECONDS_BE = Uint8Array.of(0, 9, 0, 1, 9, 0, 0, 0, 0, 0, 0, 0);

/** Everything that a reader tells of a stream, for comparison. */
function read(chunks: Uint8Array[], options?: PcapngFeederOptions) {
  const reader = new PcapngFeeder(options);
  const packets = [];
  let failure: DecodeError | null = null;
  for (const chunk of chunks) {
    const result = reader.feedUntilFailure(chunk);
    packets.push(...result.packets);
    failure = result.failure;
  }
  const dropped = failure === null ? reader.end() : 0;
  return {
    packets,
    failure: failure?.message,
    dropped,
    warnings: reader.takeWarnings(),
    stats: reader.stats,
  };
}

const CAPTURE = concatBytes([
  le.section(),
  le.interface(),
  le.interface(101, Uint8Array.of(2, 0, 3, 0, 108, 111, 48, 0, 9, 0, 1, 0, 0x86, 0, 0, 0)),
  le.packet('first'),
  le.block(5, 0, 0, 0),
  le.packet('second', { id: 1 }),
  le.packet('snapped', { original: 900 }),
  le.packet('lost', { id: 2 }),
  le.packet('beyond', { length: 9 }),
  le.block(3, 4, text('abcd')),
  be.section(),
  be.interface(0, NANOSECONDS_BE),
  be.packet('third'),
]);

test('packets come with their interface and time, in either byte order', () => {
  const { packets, failure, warnings, stats } = read([CAPTURE]);
  expect(failure).toBeUndefined();
  expect(packets.map(({ bytes }) => new TextDecoder().decode(bytes))).toEqual(['first', 'second', 'third']);
  expect(packets.map((packet) => ({ ...packet, bytes: null }))).toEqual(
    [
      { index: 0, sectionIndex: 0, interfaceId: 0, tsResolution: 1_000_000, linkType: 1, endian: '<' },
      { index: 1, sectionIndex: 0, interfaceId: 1, tsResolution: 64, linkType: 101, endian: '<' },
      { index: 2, sectionIndex: 1, interfaceId: 0, tsResolution: 1_000_000_000, linkType: 0, endian: '>' },
    ].map((expected) => ({
      ...expected,
      timestampTicks: (5n << 32n) + 9n,
      interface: expect.objectContaining({ id: expected.interfaceId, snapLen: 65_535 }),
      bytes: null,
    })),
  );
  expect(packets[2]!.interface.options).toEqual(NANOSECONDS_BE);
  const unreadable = 'Truncated packet or unknown capture interface';
  const obsolete = 'Unsupported packet block type 3; recapture with Dumpcap';
  expect(warnings).toEqual([unreadable, unreadable, unreadable, obsolete]);
  expect(stats).toEqual({
    bytes: CAPTURE.length,
    blocks: 13,
    packets: 3,
    sections: 2,
    interfaces: 3,
    skippedBlocks: new Map([
      [5, 1],
      [3, 1],
    ]),
    droppedPackets: 3,
    warnings: 4,
  });
});

test.each([
  ['pcap', 1_000_000, []],
  ['nsecpcap', 1_000_000_000, [9, 0, 1, 0, 9, 0, 0, 0, 0, 0, 0, 0]],
])('a classic file of the format %s gives the same packets', (format, tsResolution, options) => {
  const sent = [0, 1, 2].map((index) =>
    captured(ethernet(ipv4Packet({ payload: text(`${index}`) })), { index, at: index / 1000 }),
  );
  const classic = runTool('editcap', ['-F', format, 'IN', 'OUT'], encodePcapng(sent));
  const { packets, warnings } = read([classic]);
  expect(warnings).toEqual([]);
  expect(packets.map(({ bytes }) => bytes)).toEqual(sent.map(({ bytes }) => bytes));
  expect(packets.map(({ timestampTicks }) => timestampTicks)).toEqual(
    sent.map(({ timestampTicks }) => timestampTicks * BigInt(tsResolution / 1_000_000)),
  );
  expect(packets[0]!.interface).toMatchObject({
    tsResolution,
    linkType: 1,
    options: Uint8Array.from(options),
  });
});

test('damage and cuts anywhere: what is read does not depend on the chunks', async () => {
  const classic = runTool(
    'editcap',
    ['-F', 'pcap', 'IN', 'OUT'],
    encodePcapng([captured(text('one')), captured(text('two'))]),
  );
  const position = fc.nat({ max: CAPTURE.length });
  await fc.assert(
    fc.property(
      fc.constantFrom(CAPTURE, new Uint8Array(classic)),
      fc.array(fc.tuple(position, fc.nat({ max: 255 })), { maxLength: 2 }),
      fc.array(position, { maxLength: 12 }),
      fc.boolean(),
      (capture, damage, cuts, copy) => {
        const damaged = new Uint8Array(capture);
        for (const [at, value] of damage) damaged[at % damaged.length] = value;
        const edges = [0, ...cuts.sort((a, b) => a - b), damaged.length];
        const chunks = edges.slice(1).map((end, i) => damaged.subarray(edges[i], end));
        const whole = read([damaged], { copy });
        // Chunks that come after a failure are not counted in `bytes`.
        const { bytes: _, ...stats } = whole.stats;
        expect(read(chunks, { copy })).toEqual({ ...whole, stats: expect.objectContaining(stats) });
      },
    ),
    { numRuns: 1500 },
  );
});

test('packets of their own outlive a chunk that is used again', () => {
  const reader = new PcapngFeeder();
  const chunk = Buffer.from(concatBytes([le.section(), le.interface(), le.packet('keep me')]));
  const [packet] = reader.feed(chunk);
  chunk.fill(0xff);
  expect(new TextDecoder().decode(packet!.bytes)).toBe('keep me');
  expect(new Set(packet!.interface.options)).not.toContain(0xff);
});

test('packets that are views share the storage of the chunk', () => {
  const [packet] = new PcapngFeeder({ copy: false }).feed(CAPTURE);
  expect(packet!.bytes.buffer).toBe(CAPTURE.buffer);
});

const opening = [le.section(), le.interface()];
const broken = le.packet('broken');
broken[broken.length - 4]!++;
const classicHeader = (version: number, linkType: number) =>
  concatBytes([
    Uint8Array.of(0xa1, 0xb2, 0xc3, 0xd4, 0, version),
    new Uint8Array(14),
    Uint8Array.of(0, 1, 0, linkType),
  ]);

test.each([
  ['Expected a PCAPNG section header', [le.interface()]],
  ['Invalid PCAPNG byte order', [le.block(0x0a0d0d0a, 0x11111111, 0, 0, 0)]],
  ['Invalid PCAPNG block length', [...opening, Uint8Array.of(6, 0, 0, 0, 13, 0, 0, 0, 0, 0, 0, 0)]],
  ['Invalid PCAPNG block length', [...opening, Uint8Array.of(6, 0, 0, 0, 4, 0, 0, 4, 0, 0, 0, 0)]],
  ['PCAPNG block trailer mismatch', [...opening, broken]],
  ['Truncated interface description', [le.section(), le.block(1, 1)]],
  [LINKTYPE_MESSAGE, [le.section(), le.interface(105)]],
  ['Truncated enhanced packet block', [...opening, le.block(6, 0, 0, 0, 0)]],
  ['Unsupported pcap version', [classicHeader(3, 1)]],
  [LINKTYPE_MESSAGE, [classicHeader(2, 127)]],
  ['Invalid pcap record length', [classicHeader(2, 1), new Uint8Array(16).fill(0x7f)]],
  ['Too many capture interfaces', [le.section(), ...new Array<Uint8Array>(65_537).fill(le.interface())]],
])('%s: fatal, and for good', (message, blocks) => {
  const reader = new PcapngFeeder();
  const { failure } = reader.feedUntilFailure(concatBytes(blocks));
  expect(failure).toEqual(new DecodeError(message));
  expect(reader.pendingBytes).toBe(0);
  expect(reader.feedUntilFailure(CAPTURE)).toEqual({ packets: [], failure });
  expect(() => reader.feed(CAPTURE)).toThrow(failure!);
  expect(() => reader.end()).toThrow(failure!);
});

test('a failure leaves the packets before it to those who ask for them', () => {
  const chunk = concatBytes([...opening, le.packet('a'), le.packet('b'), broken, le.packet('c')]);
  expect(new PcapngFeeder().feedUntilFailure(chunk).packets).toHaveLength(2);
  expect(() => new PcapngFeeder().feed(chunk)).toThrow('PCAPNG block trailer mismatch');
});

test.each([
  ['Unsupported packet block; recapture with Dumpcap', [...opening, le.block(2, 0, 0, 0, 0, 0)]],
  ['Truncated packet or unknown capture interface', [...opening, le.packet('snapped', { original: 8 })]],
  [
    'Truncated packet: captured length below the original',
    [classicHeader(2, 1), new Uint8Array(15), Uint8Array.of(1)],
  ],
  ['Truncated PCAPNG block', [CAPTURE.subarray(0, 3)]],
  ['Invalid PCAPNG block length', [...opening, le.packet('cut').subarray(0, -1)]],
  ['Truncated pcap header', [classicHeader(2, 1).subarray(0, 23)]],
  ['Truncated pcap record', [classicHeader(2, 1), new Uint8Array(15)]],
])('%s: fatal only when strict', (message, blocks) => {
  const stream = concatBytes(blocks);
  expect(read([stream]).failure).toBeUndefined();
  expect(read([stream]).warnings).not.toEqual([]);
  const strict = new PcapngFeeder({ strict: true });
  const run = () => {
    strict.feed(stream);
    strict.end();
  };
  expect(run).toThrow(new DecodeError(message));
  expect(run).toThrow(new DecodeError(message));
});

test('a stream that broke off inside a block goes on with the next section', () => {
  const reader = new PcapngFeeder();
  reader.feed(concatBytes([...opening, le.packet('a'), le.packet('b').subarray(0, 20)]));
  expect(reader.end()).toBe(20);
  expect(reader.takeWarnings()).toEqual(['Invalid PCAPNG block length: 20 byte(s) at end of stream']);
  expect(reader.takeWarnings()).toEqual([]);
  const [next] = reader.feed(concatBytes([be.section(), be.interface(), be.packet('c')]));
  expect(next).toMatchObject({ index: 1, sectionIndex: 1, endian: '>' });
  expect(reader.interfaces()).toEqual([next!.interface]);
  expect(reader.end()).toBe(0);
});

test('a large block in many pieces is joined once', () => {
  const data = 'x'.repeat(24 * 1024 * 1024);
  const stream = concatBytes([...opening, le.packet(data)]);
  const reader = new PcapngFeeder({ copy: false });
  const started = performance.now();
  let last: number | undefined;
  for (let at = 0; at < stream.length; at += 1024) {
    last = reader.feed(stream.subarray(at, at + 1024))[0]?.bytes.length;
  }
  expect(last).toBe(data.length);
  // If all held bytes were copied again with every new piece, 300 GB would be copied.
  expect(performance.now() - started).toBeLessThan(5000);
});
