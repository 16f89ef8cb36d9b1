/*
 * Pins the exact output of `framesHash` and `canonicalJson` with fixed values, so that a change to
 * either format, which would make stored hashes differ from new ones, fails here.
 */
import type { HeldFrame } from '@orvane/engine';
import { expect, test } from 'vitest';
import { framesHash } from './attempt-row.ts';
import { canonicalJson } from './canonical.ts';

function frame(
  ordinal: number,
  packetId: number,
  sequence: bigint,
  compressed: boolean,
  body: number[],
): HeldFrame {
  return {
    ordinal,
    packetId,
    sequence,
    compressed,
    body: Uint8Array.from(body),
    direction: 'server-to-client',
    flowKey: '0<',
    arrivalTicks: 1n,
    tsResolution: 1000,
  };
}

test('the hash of frames is that of what was sent, not of when and where it was seen', () => {
  const frames = [frame(0, 604, 5n, true, [1, 2, 3]), frame(1, 612, 9n, false, [255])];
  const hash = '02b7e03f4585c971ca2238a23cd0654a5a930db3d7fbe42556f10180415b02d5';
  expect(framesHash(frames)).toBe(hash);
  const seenElsewhere = frames.map((seen) => ({ ...seen, arrivalTicks: 7n, flowKey: '3>' }));
  // The reversed list must be put back in order before hashing.
  expect(framesHash(seenElsewhere.reverse())).toBe(hash);
  // Covers a negative sequence and an empty body: the second frame adds "1|612|-1|1|0|" and no
  // bytes.
  expect(framesHash([frame(0, 1480, 7n, false, [1, 2, 3]), frame(1, 612, -1n, true, [])])).toBe(
    'f8cac93d9743f01fd9fdc5b26d92992d8d3ccf78389ce32aef9b6dd035135b94',
  );
});

test('a record has one text', () => {
  const record = {
    b: [2, 1, null],
    a: { arrivalTicks: 12n, score: 5 },
    left: undefined,
    'C8-hp': true,
    C1: 'é"',
  };
  // Keys sort by code unit, capitals first; the bigint becomes text and the undefined field
  // vanishes.
  expect(canonicalJson(record)).toBe(
    '{"C1":"é\\"","C8-hp":true,"a":{"arrivalTicks":"12","score":5},"b":[2,1,null]}',
  );
});
