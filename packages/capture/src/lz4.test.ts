import { spawnSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { Rng } from '../../../src/main/fixture/rng.ts';
import { needs } from '../../../test/this-computer.ts';
import { MAX_BODY_BYTES } from './constants.ts';
import { decompressLz4Frame } from './lz4.ts';
import { DecodeError } from './types.ts';
import { xxhash32 } from './xxhash32.ts';

const text = new TextEncoder();

/** Bytes that compress: copies of earlier stretches, near and far, between new ones. */
function compressible(length: number, seed: number): Uint8Array {
  const random = new Rng(seed);
  const bytes = new Uint8Array(length);
  for (let at = 0; at < length; ) {
    const end = Math.min(length, at + random.int(1, random.chance(0.1) ? 2000 : 30));
    const back =
      at > 0 && random.chance(0.7) ? random.int(1, Math.min(at, random.chance(0.5) ? 12 : 70_000)) : 0;
    for (; at < end; at++) bytes[at] = back ? bytes[at - back]! : random.int(0, 255);
  }
  return bytes;
}

/** A frame made by hand: its header checksum is right unless a test says otherwise. */
function frame({
  flags = 0x60,
  sizes = 0x40,
  size = '',
  magic = '04224d18',
  rest = '00000000',
  checksum = null as number | null,
}): Uint8Array {
  const descriptor = Uint8Array.fromHex(hex(flags) + hex(sizes) + size);
  const right = (xxhash32(descriptor) >>> 8) & 0xff;
  return Uint8Array.fromHex(magic + descriptor.toHex() + hex(checksum ?? right) + rest);
}

function hex(byte: number): string {
  return byte.toString(16).padStart(2, '0');
}

function u32(value: number): string {
  const bytes = new Uint8Array(4);
  new DataView(bytes.buffer).setUint32(0, value, true);
  return bytes.toHex();
}

test('xxHash32 gives the published values', () => {
  const words = ['', 'abc', 'Nobody inspects the spammish repetition'];
  expect(words.map((word) => xxhash32(text.encode(word)))).toEqual([0x02cc5d05, 0x32d153ff, 0xe2293b2f]);
});

test('a fixed frame decodes', () => {
  const bytes = Uint8Array.fromHex(
    '04224d186c401a00000000000000160b0000001f6101000150616161616100000000f4991e68',
  );
  expect(decompressLz4Frame(bytes)).toEqual(text.encode('a'.repeat(26)));
});

test('everything that the lz4 tool writes decodes', () => {
  needs('lz4');
  const folder = mkdtempSync(join(tmpdir(), 'orvane-lz4-'));
  try {
    const contents = [0, 1, 12, 13, 14, 300, 65_536, 200_000, 1_500_000].map((length, index) =>
      index % 4 === 3 ? new Uint8Array(length).fill(7) : compressible(length, index),
    );
    const files = contents.map((content, index) => {
      const file = join(folder, String(index));
      writeFileSync(file, content);
      return file;
    });
    for (const options of [
      ['-B4'],
      ['-B5', '-BX'],
      ['-B6', '-BD', '--no-frame-crc'],
      ['-B7', '--content-size'],
      ['-B4', '-BD', '-BX', '-9', '--content-size'],
    ]) {
      const { status, stderr } = spawnSync('lz4', ['-q', '-f', '-m', ...options, ...files]);
      expect(status, String(stderr)).toBe(0);
      for (const [index, file] of files.entries())
        expect(
          Buffer.compare(decompressLz4Frame(readFileSync(`${file}.lz4`)), contents[index]!),
          `${options} ${contents[index]?.length}`,
        ).toBe(0);
    }
  } finally {
    rmSync(folder, { recursive: true });
  }
});

/** The bit in a block's size that is set when the block is not compressed. */
const STORED = 0x80000000;

test.each<[string, string, Uint8Array]>([
  ['too short for a magic', 'invalid', Uint8Array.of(4, 0x22, 0x4d)],
  ['an unknown magic', 'frameType_unknown', frame({ magic: '04224d19' })],
  ['a header cut short', 'invalid', frame({}).subarray(0, 6)],
  ['another version', 'headerVersion_wrong', frame({ flags: 0xa0 })],
  ['a reserved flag', 'reservedFlag_set', frame({ flags: 0x62 })],
  ['a reserved size bit', 'reservedFlag_set', frame({ sizes: 0x41 })],
  ['a block size below 64 KiB', 'maxBlockSize_invalid', frame({ sizes: 0x30 })],
  ['a content size cut short', 'invalid', frame({ flags: 0x68, rest: '' })],
  ['a wrong header checksum', 'headerChecksum_invalid', frame({ checksum: 0 })],
  ['no end mark', 'invalid', frame({ rest: '' })],
  ['a block above the maximum', 'maxBlockSize_invalid', frame({ rest: u32(65_537) })],
  ['a block cut short', 'invalid', frame({ rest: `${u32(STORED + 3)}6161` })],
  [
    'a wrong block checksum',
    'blockChecksum_invalid',
    frame({ flags: 0x70, rest: `${u32(STORED + 1)}6100000000` }),
  ],
  [
    'more than the content size',
    'frameSize_wrong',
    frame({ flags: 0x68, size: `${u32(1)}${u32(0)}`, rest: `${u32(STORED + 2)}6161` }),
  ],
  ['less than the content size', 'frameSize_wrong', frame({ flags: 0x68, size: `${u32(1)}${u32(0)}` })],
  ['a wrong content checksum', 'contentChecksum_invalid', frame({ flags: 0x64, rest: `${u32(0)}00000000` })],
  ['bytes after the frame', 'invalid', frame({ rest: '0000000000' })],
  ['a second frame', 'invalid', Buffer.concat([frame({}), frame({})])],
  ['an empty block', 'decompressionFailed', frame({ rest: `${u32(STORED)}${u32(1)}f0` })],
  [
    'a match before the start',
    'decompressionFailed',
    frame({ rest: `${u32(13)}1061020050616161616100000000` }),
  ],
  [
    'a skippable frame with a byte too many',
    'invalid',
    frame({ magic: '502a4d18', sizes: 0, flags: 0, rest: '' }),
  ],
])('%s is refused', (_, failure, bytes) => {
  const message =
    failure === 'invalid'
      ? 'Oversized or invalid LZ4 frame'
      : `LZ4F_decompress failed with code: ERROR_${failure}`;
  expect(() => decompressLz4Frame(bytes)).toThrow(new DecodeError(message));
});

test('a linked block may reach into the one before it, an independent one may not', () => {
  const rest = `${u32(STORED + 4)}61626364${u32(9)}00040050${'78'.repeat(5)}${u32(0)}`;
  expect(decompressLz4Frame(frame({ flags: 0x40, rest }))).toEqual(text.encode('abcdabcdxxxxx'));
  expect(() => decompressLz4Frame(frame({ rest }))).toThrow('decompressionFailed');
});

test('a skippable frame alone holds nothing', () => {
  expect(decompressLz4Frame(Uint8Array.fromHex('5f2a4d1802000000aabb'))).toEqual(new Uint8Array(0));
});

test('output stops at the cap, also across blocks', () => {
  const stored = (length: number) => {
    const blocks = Array.from({ length: length / 65_536 }, () => u32(STORED + 65_536) + '00'.repeat(65_536));
    const left = length % 65_536;
    return frame({
      rest: `${blocks.join('')}${left ? u32(STORED + left) + '00'.repeat(left) : ''}${u32(0)}`,
    });
  };
  expect(decompressLz4Frame(stored(MAX_BODY_BYTES))).toHaveLength(MAX_BODY_BYTES);
  expect(() => decompressLz4Frame(stored(MAX_BODY_BYTES + 1))).toThrow('Oversized or invalid LZ4 frame');
  // One byte repeated without end: 255 more at each byte of the length.
  const bomb = frame({ rest: `${u32(60_005)}1f610100${'ff'.repeat(60_000)}00` });
  expect(() => decompressLz4Frame(bomb)).toThrow('Oversized or invalid LZ4 frame');
});

test('damage only ever gives a decode error', () => {
  needs('lz4');
  const random = new Rng(3);
  const { stdout: whole } = spawnSync('lz4', ['-c', '-B4', '-BD', '--no-frame-crc'], {
    input: compressible(5000, 8),
  });
  let refused = 0;
  for (let round = 0; round < 5000; round++) {
    const bytes = new Uint8Array(
      whole.subarray(0, random.chance(0.75) ? whole.length : random.int(0, whole.length)),
    );
    // Only bytes after the header are damaged, since the header's checksum would refuse any change at once.
    for (let hits = random.int(0, 3); hits >= 0; hits--)
      bytes[random.int(7, bytes.length)] = random.int(0, 255);
    try {
      expect(decompressLz4Frame(bytes).length).toBeLessThanOrEqual(MAX_BODY_BYTES);
    } catch (error) {
      if (!(error instanceof DecodeError)) throw error;
      refused++;
    }
  }
  expect(refused).toBeGreaterThan(1000);
});
