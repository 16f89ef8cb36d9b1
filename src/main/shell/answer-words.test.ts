import { gunzipSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { answerWords, jsonParts } from './answer-words.ts';

test('a record in pieces has the JSON form of the whole', () => {
  const long = Array.from({ length: 600 }, (_, at) => ({ at, name: `"${at}"`, none: undefined }));
  const records = [
    {},
    { a: undefined },
    { a: undefined, 'ü"': 1, list: [], c: undefined, d: null },
    { long, total: 600 },
    { total: 500, long: long.slice(0, 500), last: [undefined, 1] },
    { numbers: Array(251).fill(undefined) },
  ];
  for (const record of records) expect([...jsonParts(record)].join('')).toBe(JSON.stringify(record));
});

test('a long list is packed once, and fails like any other answer when it has no JSON form', async () => {
  const answer = { list: Array(501).fill('高さ') };
  const words = answerWords(answer);
  expect(answerWords(answer)).toBe(words);
  const parts = (await words) as Exclude<Awaited<typeof words>, string>;
  const packed = parts.map((part) => part.packed).join('');
  expect(JSON.parse(gunzipSync(Buffer.from(packed, 'base64')).toString())).toEqual(answer);
  await expect(answerWords({ list: Array(501).fill(1n) })).rejects.toThrow('BigInt');
  expect(() => answerWords(1n)).toThrow('BigInt');
  expect([answerWords(undefined), answerWords(null)]).toEqual(['', ',"answer":null']);
});
