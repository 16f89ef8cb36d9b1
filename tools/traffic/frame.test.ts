/*
 * Checks the frame writer byte for byte against two frames spelled out in hex, then has the lz4
 * command unpack what lz4Frame makes, so that the compressor is judged by a separate decoder.
 */
import { execFileSync } from 'node:child_process';
import { xorTransform } from '@orvane/capture';
import { expect, test } from 'vitest';
import { Rng } from '../../src/main/fixture/rng.ts';
import { needs } from '../../test/this-computer.ts';
import { frameOf } from './frame.ts';
import { lz4Frame } from './lz4.ts';

const hex = (bytes: Uint8Array) => Buffer.from(bytes).toString('hex');

test('a frame stands around its body as the game writes it', () => {
  // frameOf applies the same transform, which undoes this one, so the body below reads a1a2a3.
  const packet = xorTransform(Uint8Array.of(0xa1, 0xa2, 0xa3));
  // The length after the magic counts the whole frame, both magics included: 0x14 is 20. Sequence
  // 1 appears as 02 and the body length 3 as 06, because signed numbers are zigzag coded.
  expect(hex(frameOf(612, 1n, false, packet))).toBe('ddccbbaa1400000002e4040006a1a2a344332211');
  const nothing = hex(lz4Frame(new Uint8Array()));
  expect(hex(frameOf(200, -1n, true, new Uint8Array()))).toBe(`ddccbbaa2400000001c8010126${nothing}44332211`);
});

test('the lz4 tool reads the compressed bodies', () => {
  needs('lz4');
  const random = new Rng(5);
  const noise = Uint8Array.from({ length: 70_000 }, () => random.int(0, 255));
  const words = Uint8Array.from({ length: 200_000 }, () => random.pick([65, 66, 67]));
  // With 12 bytes compressBlock looks for no match, with 13 it tries one position, and 65,537
  // leaves a single byte for a second block.
  const samples = [0, 1, 12, 13, 18, 65_536, 65_537].map((length) => words.subarray(0, length));
  for (const data of [...samples, noise, words, new Uint8Array(300)]) {
    for (const checksum of [false, true]) {
      const back = execFileSync('lz4', ['-dc'], { input: lz4Frame(data, { checksum }) });
      expect(Buffer.compare(back, data)).toBe(0);
    }
  }
  // The round trip would also pass if every block were stored as it is, so the size needs a check
  // of its own.
  expect(frameOf(608, 9n, true, words).length).toBeLessThan(words.length * 0.7);
});
