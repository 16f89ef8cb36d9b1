/*
 * Feeds hand-built frames to a `Framer` and checks the frames and warnings that come out, from one
 * plain frame up to damaged, cut, repeated and missing bytes. Most tests describe a stream with
 * `gameFrame` and `concatBytes`, run it through `cut` or `feed`, and compare the short forms that
 * `brief` makes. The stream offsets in the expected values rest on the default frame being 20
 * bytes long. A `Framer` keeps held bytes and statistics between calls, so the order of the `feed`
 * calls within a test matters.
 */
import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { concatBytes } from './bytes.ts';
import { MAX_BODY_BYTES } from './constants.ts';
import { Framer } from './flow-framers.ts';
import { type FrameRecipe, gameFrame } from './test-frames.ts';
import { DecodeError, type Flow, type FrameEvent, type FrameWarning } from './types.ts';

const FLOW: Flow = { ipVersion: 4, src: '203.0.113.7', dst: '10.0.0.2', sport: 9301, dport: 51234 };
/**
 * 0xdd is also the first byte of the start magic, so a noise byte at the end of a run could still
 * be the beginning of a frame.
 */
const NOISE = new Uint8Array(10).fill(0xdd);

type Event = FrameEvent | FrameWarning;

/** An event without its flow and its time. */
function brief(event: Event): unknown[] {
  // The body is turned into hex text so that frames are compared by content, not by the buffer
  // they view.
  return event.kind === 'frame'
    ? ['frame', event.offset, event.packetId, event.body.toHex()]
    : [event.code, event.offset, event.message];
}

function cut(...runs: Uint8Array[]): unknown[][] {
  const framer = new Framer();
  // The array is built from left to right, so the runs are fed before `close` ends the flow. That
  // way a frame left unfinished at the end shows up as a last warning.
  return [...runs.flatMap((run) => framer.feed(FLOW, run, 1n)), ...framer.close()].map(brief);
}

const GOOD = ['frame', 0, 612, gameFrame().subarray(13, 16).toHex()];
/**
 * `with` gives a changed copy, so `GOOD` itself keeps offset 0.
 */
const goodAt = (offset: number) => GOOD.with(1, offset);

test('a frame tells all that it and its packet say', () => {
  const bytes = gameFrame();
  // The layout is 4 bytes of start magic, 4 of length, the header, the body and a 4-byte footer.
  // The length is little-endian and counts the whole frame: 0x14 is 20. In the header, 02 is
  // sequence 1 in zigzag form, e4 04 is packet id 100 + 4 * 128 = 612, 00 means uncompressed, and
  // 06 is a body length of 3 in zigzag form.
  expect(bytes.toHex()).toBe(`ddccbbaa1400000002e4040006${GOOD[3]}44332211`);
  const details = { interfaceId: 3, tsResolution: 1000, sectionIndex: 1, streamOffset: 70, packetIndex: 5 };
  const [frame] = new Framer().feed(FLOW, bytes, 99n, details) as FrameEvent[];
  expect(frame).toMatchObject({
    flow: FLOW,
    flowKey: 'v4 203.0.113.7:9301>10.0.0.2:51234',
    direction: 'server-to-client',
    arrivalTicks: 99n,
    interfaceId: 3,
    tsResolution: 1000,
    sectionIndex: 1,
    kind: 'frame',
    offset: 70,
    frameLen: 20,
    sequence: 1n,
    packetId: 612,
    compressed: false,
    src: '203.0.113.7',
    dst: '10.0.0.2',
    sport: 9301,
    dport: 51234,
    arrival: 99n,
    interface: 3,
    packetIndexes: [5],
  });
  expect(frame?.transportBody).toEqual(Uint8Array.of(1, 2, 3));
  expect(frame?.transportError).toBeNull();
  // A frame that comes whole in one run is read without a copy, so its body views the caller's
  // buffer.
  expect(frame?.body.buffer).toBe(bytes.buffer);
});

test('sequences are signed and 64 bits wide', () => {
  const sequenceOf = (...varint: number[]) => {
    const frame = gameFrame({ header: [...varint, 1, 0, 6] });
    return (new Framer().feed(FLOW, frame, 0n)[0] as FrameEvent).sequence;
  };
  // Zigzag form puts the sign in the lowest bit: 1 stands for -1 and 2 for 1. The ten-byte varints
  // below hold 2^64 - 1 and 2^64 - 2, which give the least and the greatest signed 64-bit number.
  expect([sequenceOf(1), sequenceOf(2)]).toEqual([-1n, 1n]);
  expect(sequenceOf(...Array(9).fill(0xff), 1)).toBe(-(2n ** 63n));
  expect(sequenceOf(0xfe, ...Array(8).fill(0xff), 1)).toBe(2n ** 63n - 1n);
});

const FRAME_LENGTH = 'Invalid or truncated DadaDureva frame';

// The last column tells whether strict mode throws; left out, it means yes. Of the two wrong body
// lengths, 7 is -4 in zigzag form, and 4 is 2 where the body has 3 bytes.
test.each<[string, FrameRecipe, string, string, boolean?]>([
  ['an oversized length', { length: 3 << 20 }, 'frame-limit', 'Protocol frame exceeds limit'],
  ['a length below the least', { length: 11 }, 'frame-length', FRAME_LENGTH],
  ['a wrong end', { footer: '44332212' }, 'frame-footer', 'Invalid DadaDureva frame footer'],
  [
    'no room for a body',
    { header: [2, 1], packet: new Uint8Array(0) },
    'frame-header',
    'DadaDureva frame header runs into the footer',
    false,
  ],
  ['a sequence without end', { header: Array(11).fill(0x80) }, 'frame-header', 'Malformed varint'],
  [
    'too large a packet id',
    { header: [2, 0xff, 0xff, 0xff, 0xff, 0x10] },
    'frame-header',
    'Overflowing varint',
  ],
  [
    'a header that ends too early',
    { header: [0x80, 0x80], packet: new Uint8Array(0) },
    'frame-header',
    'DadaDureva frame header runs into the footer',
    false,
  ],
  ['a negative body length', { header: [2, 1, 0, 7] }, 'frame-body', 'DadaDureva frame body length mismatch'],
  [
    'a body length that misses the end',
    { header: [2, 1, 0, 4] },
    'frame-body',
    'DadaDureva frame body length mismatch',
  ],
])('%s costs only that frame', (_, recipe, code, message, isFatal = true) => {
  const bad = gameFrame(recipe);
  const stream = concatBytes([gameFrame(), bad, gameFrame()]);
  // No second warning tells that the bytes of the bad frame were passed over.
  expect(cut(stream)).toEqual([GOOD, [code, 20, message], goodAt(20 + bad.length)]);
  const strict = () => new Framer({ strict: true }).feed(FLOW, stream, 0n).map(brief);
  if (isFatal) expect(strict).toThrow(new DecodeError(message));
  else expect(strict()).toEqual(cut(stream));
});

test('a sound frame inside a rejected one is found', () => {
  // The outer header states a body length of 0, though 30 bytes follow. After refusing a frame the
  // search goes on one byte behind its start, not behind its stated end, so the inner frame is
  // found at 8 + 4 = 12.
  const outer = gameFrame({ header: [0, 1, 9, 0], flag: 1, packet: concatBytes([gameFrame(), NOISE]) });
  expect(cut(outer)).toEqual([['frame-body', 0, 'DadaDureva frame body length mismatch'], goodAt(12)]);
});

test('noise before a frame is counted and told', () => {
  const framer = new Framer();
  // The warning comes first and points at the start of the noise: frame offset 10 less 10 skipped
  // bytes.
  const [warning, frame] = framer.feed(FLOW, concatBytes([NOISE, gameFrame()]), 4n);
  expect(warning).toMatchObject({
    code: 'skipped-bytes',
    message: '10 byte(s) skipped before a DadaDureva frame',
    offset: 0,
    resync: false,
    skippedBytes: 10,
    arrivalTicks: 4n,
  });
  expect(frame && brief(frame)).toEqual(goodAt(10));
  expect(framer.stats).toEqual({ runs: 1, bytes: 30, frames: 1, warnings: 1, resyncs: 0, skippedBytes: 10 });
});

test('a frame names all packets that carried it, in their order', () => {
  const framer = new Framer();
  const stream = concatBytes([gameFrame(), gameFrame(), gameFrame()]);
  // The frames begin at 0, 20 and 40. The run from 19 to 42 ends the first, holds the whole second
  // and begins the third, so its packet, 14, is named by all three. A frame takes the time of the
  // run that completes it.
  const cuts = [0, 3, 9, 15, 19, 42, 60];
  const frames = cuts.slice(1).flatMap((end, index) => {
    const streamOffset = cuts[index]!;
    const run = stream.subarray(streamOffset, end);
    return framer.feed(FLOW, run, BigInt(index), { streamOffset, packetIndex: 10 + index }) as FrameEvent[];
  });
  expect(frames.map(({ arrivalTicks, packetIndexes }) => [arrivalTicks, packetIndexes])).toEqual([
    [4n, [10, 11, 12, 13, 14]],
    [4n, [14]],
    [5n, [14, 15]],
  ]);
});

test('repeated bytes are ignored, and a gap costs the frame that spans it', () => {
  const framer = new Framer();
  const stream = concatBytes([gameFrame(), gameFrame({ packet: new Uint8Array(200) }), gameFrame()]);
  const feed = (start: number, end: number) =>
    framer
      .feed(FLOW, stream.subarray(start, end), 0n, { streamOffset: start, packetIndex: start })
      .map(brief);
  expect(feed(0, 15)).toEqual([]);
  // Bytes up to 15 are already known, so nothing of this run is left and its packet is not
  // recorded.
  expect(feed(10, 15)).toEqual([]);
  expect(feed(10, 120)).toEqual([GOOD]);
  expect(framer.pendingBytes(FLOW)).toBe(100);
  // The second frame is 218 bytes long and spans 20 to 238. Bytes 120 to 130 never come, so the
  // 100 held bytes are dropped. Its tail from 130 to 238 is then counted as 108 skipped bytes,
  // since a gap, unlike a refused frame, does not silence that warning.
  expect(feed(130, stream.length)).toEqual([
    ['gap', 20, 'Partial DadaDureva frame dropped at a TCP gap (100 byte(s) held)'],
    ['skipped-bytes', 130, '108 byte(s) skipped before a DadaDureva frame'],
    goodAt(238),
  ]);
});

test('a frame whose length is damaged swallows nothing of a quiet flow', () => {
  // The second run begins with a whole frame while the held one still waits for 100,000 bytes.
  // That shows the length to be damaged, and the good frame among the held bytes is cut out at 20.
  const sent = [concatBytes([gameFrame({ length: 100_000 }), gameFrame()]), gameFrame()];
  expect(cut(...sent)).toEqual([
    ['frame-footer', 0, 'Invalid DadaDureva frame footer'],
    goodAt(20),
    goodAt(40),
  ]);
});

test.each([
  [3, null],
  [6, 'Truncated DadaDureva frame header'],
  [19, FRAME_LENGTH],
])('a flow that ends after %i bytes of a frame', (length, message) => {
  const end = (framer: Framer) => {
    framer.feed(FLOW, gameFrame().subarray(0, length), 0n);
    return framer.reset(FLOW, 8n);
  };
  const framer = new Framer();
  const warnings = end(framer);
  expect(warnings.map((warning) => [warning.message, warning.arrivalTicks, warning.resync])).toEqual(
    message === null ? [] : [[message, 8n, false]],
  );
  // The flow is forgotten even when it ends inside a frame.
  expect([framer.activeFlows(), framer.pendingBytes(FLOW)]).toEqual([[], 0]);
  if (message !== null) expect(() => end(new Framer({ strict: true }))).toThrow(new DecodeError(message));
});

test('only a frame with a sound body speaks for its flow', () => {
  const framer = new Framer();
  const key = 'v4 203.0.113.7:9301>10.0.0.2:51234';
  // A body that cannot be decompressed does not cost the frame: it is still delivered, with the
  // reason in `transportError`.
  const [damaged] = framer.feed(FLOW, gameFrame({ flag: 1 }), 0n) as FrameEvent[];
  expect(damaged).toMatchObject({ compressed: true, transportBody: null });
  expect(damaged?.transportError).toBe('Oversized or invalid LZ4 frame');
  expect(framer.carriedFrame(key)).toBe(false);
  framer.feed(FLOW, gameFrame(), 0n);
  expect(framer.carriedFrame(key)).toBe(true);
  framer.reset(FLOW);
  expect(framer.carriedFrame(key)).toBe(false);

  // Without decoding, both fields are null, so a null error alone does not prove that a body was
  // read.
  const [undecoded] = new Framer({ decodeTransport: false }).feed(FLOW, gameFrame(), 0n) as FrameEvent[];
  expect([undecoded?.transportBody, undecoded?.transportError]).toEqual([null, null]);
});

test('the frames and warnings of a stream do not depend on how it is cut', async () => {
  // The wrong lengths stop at 150, below `LONG_FRAME` (256). Above that, a held frame may be given
  // up when a run begins with a new frame, and the result would depend on the cuts. The last kind
  // of piece has a start magic as its footer, which looks like one more frame.
  const piece = fc.oneof(
    { weight: 4, arbitrary: fc.uint8Array({ maxLength: 60 }).map((packet) => gameFrame({ packet })) },
    { weight: 1, arbitrary: fc.uint8Array({ maxLength: 12 }) },
    { weight: 1, arbitrary: fc.integer({ min: 0, max: 150 }).map((length) => gameFrame({ length })) },
    {
      weight: 1,
      arbitrary: fc.integer({ min: 1, max: 19 }).map((length) => gameFrame().subarray(0, length)),
    },
    { weight: 1, arbitrary: fc.constant(gameFrame({ footer: 'ddccbbaa' })) },
  );
  // A length of 0 would keep the loop below from moving on, and an empty list would leave it no
  // length to take.
  const cuts = fc.array(fc.integer({ min: 1, max: 50 }), { minLength: 1 });
  await fc.assert(
    fc.property(fc.array(piece, { maxLength: 12 }), cuts, (pieces, lengths) => {
      const stream = concatBytes(pieces);
      const runs: Uint8Array[] = [];
      // The lengths are used in turn, again and again: 3 and 5 cut 10 bytes into 3, 5 and 2.
      for (let at = 0; at < stream.length; at += runs.at(-1)!.length)
        runs.push(stream.subarray(at, at + lengths[runs.length % lengths.length]!));
      expect(cut(...runs)).toEqual(cut(stream));
    }),
    { numRuns: 500, seed: 11 },
  );
});

test('the largest frame may arrive byte by byte', () => {
  // The pattern repeats after 251 bytes, so data misplaced by a power of two would not match.
  const packet = Uint8Array.from({ length: 300_000 }, (_, index) => index % 251);
  const bytes = gameFrame({ packet });
  const framer = new Framer();
  const events = Array.from(bytes, (_, at) =>
    framer.feed(FLOW, bytes.subarray(at, at + 1), 0n, { packetIndex: at }),
  ).flat() as FrameEvent[];
  expect(events).toHaveLength(1);
  expect(events[0]?.packetIndexes).toHaveLength(bytes.length);
  expect(Buffer.compare(events[0]!.transportBody!, packet)).toBe(0);
});

test('frames that only pretend to be large cost no more than their bytes', () => {
  // Each of these headers announces a frame of 2 MiB, in which the next header stands.
  const bait = gameFrame({ length: MAX_BODY_BYTES }).subarray(0, 8);
  const stream = concatBytes(Array(600_000).fill(bait));
  const framer = new Framer();
  let warnings = 0;
  for (let at = 0; at < stream.length; at += 1000)
    warnings += framer.feed(FLOW, stream.subarray(at, at + 1000), 0n, { packetIndex: at }).length;
  // A header is refused once its 2 MiB have come. That holds for those at 0, 8, 16 and so on up to
  // the stream's length less 2 MiB, hence the 1 added: (4,800,000 - 2,097,152) / 8 + 1 = 337,857.
  // The next header still waits, with 8 bytes less than 2 MiB held.
  expect(warnings).toBe((stream.length - MAX_BODY_BYTES) / 8 + 1);
  expect(framer.pendingBytes(FLOW)).toBeLessThan(MAX_BODY_BYTES);
});
