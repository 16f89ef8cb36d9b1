import { readFileSync } from 'node:fs';
import { basename } from 'node:path';
import { collectCaptureFrames } from '@orvane/capture';
import { afterAll, beforeAll, expect, test } from 'vitest';
import {
  openPipeline,
  packetBlocks,
  protocol,
  SAMPLE,
  type TestPipeline,
} from '../pipeline/test-pipeline.ts';
import {
  incompleteSlice,
  incompleteSliceWarning,
  pcapngFault,
  redecodeSlice,
  sliceMismatch,
} from './slices.ts';

let at: TestPipeline;
let matchIds: string[];
beforeAll(async () => {
  at = openPipeline();
  matchIds = (await at.pipeline.runFile(SAMPLE)).matches.map(({ matchId }) => matchId);
});
afterAll(() => at[Symbol.asyncDispose]());

test('a slice gives its own match again, and no other', () => {
  const [id, other] = matchIds as [string, string];
  const { path, bytes, sha256 } = at.store.committedSlice(id)!;
  const slice = readFileSync(path);
  expect(sliceMismatch(slice, { bytes: bytes!, sha256 })).toBeNull();
  const redecode = (bytes: Uint8Array, matchId: string) =>
    redecodeSlice(bytes, matchId, protocol, at.store.knownSelfUids(), basename(path));
  expect(redecode(slice, other)).toBeNull();
  const match = redecode(slice, id)!;
  expect(match.evidence).toEqual({ path: null, bytes: slice.length, packets: packetBlocks(slice).length });
  expect(at.store.ingest({ ...match, evidence: { ...match.evidence, path } }).status).toBe('duplicate');

  const cutShort = slice.subarray(0, slice.length / 2);
  expect(sliceMismatch(cutShort, { bytes: slice.length, sha256 })).toBe(
    `it is ${cutShort.length} bytes, and ${slice.length} were recorded when it was written`,
  );
  const changed = Buffer.from(slice);
  changed[changed.length / 2]! ^= 1;
  expect(sliceMismatch(changed, { bytes: slice.length, sha256 })).toBe(
    'its checksum is not the one recorded when it was written',
  );
  expect(sliceMismatch(changed, { bytes: slice.length, sha256: null })).toBeNull();
  expect(sliceMismatch(changed, null)).toBeNull();
});

test('a capture that is of no use says why', () => {
  const faultOf = (bytes: Uint8Array) => pcapngFault(collectCaptureFrames(bytes, { strict: false }));
  const sample = readFileSync(SAMPLE);
  expect(faultOf(sample)).toBeNull();
  expect(faultOf(new Uint8Array())).toEqual({
    empty: true,
    reason: 'no PCAPNG section header was found',
  });
  const reason = expect.stringMatching(/^Invalid PCAPNG block length: \d+ byte\(s\) at end of stream$/);
  expect(faultOf(sample.subarray(0, -10))).toEqual({ empty: false, reason });
});

test('the first warning of an incomplete slice counts', () => {
  const warnings = [
    'something else',
    'evidence slice incomplete: 3 packet(s) no longer buffered',
    'evidence slice incomplete: 9 packet(s) no longer buffered',
  ];
  expect(incompleteSliceWarning(warnings)).toBe(warnings[1]);
  expect(incompleteSlice(warnings)).toMatchObject({ variant: 'evicted', packets: 3 });
  expect([incompleteSliceWarning([]), incompleteSlice(['something else'])]).toEqual([null, null]);
});
