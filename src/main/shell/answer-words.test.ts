import { gunzipSync } from 'node:zlib';
import { recordsIn } from '@orvane/shared';
import { expect, test } from 'vitest';
import type { PackedAnswer } from '../../bridge/road.ts';
import { answerWords, jsonParts } from './answer-words.ts';

test('an answer in pieces is the same again', () => {
  const long = Array.from({ length: 2100 }, (_, at) => ({ at, name: `"${at % 7}"`, text: `${at}` }));
  const answers = [
    { a: undefined, 'ü"': 1, long, last: [undefined, 1] },
    { long, other: long.map(({ at }) => (at === 1500 ? { at } : { at, none: undefined })) },
    { numbers: Array(501).fill(undefined), total: 600 },
  ];
  for (const record of answers) {
    const { answer, lists }: PackedAnswer = JSON.parse([...jsonParts(record)].join(''));
    for (const [name, parts] of Object.entries(lists!)) {
      const list = parts.flatMap((part) => (Array.isArray(part) ? part : recordsIn(part)));
      Object.assign(answer as object, { [name]: list });
    }
    expect(answer).toEqual(JSON.parse(JSON.stringify(record)));
  }
});

test('a long list is packed once, and fails like any other answer when it has no JSON form', async () => {
  const answer = { list: Array(501).fill('高さ') };
  const words = answerWords(answer);
  expect(answerWords(answer)).toBe(words);
  const parts = (await words) as Exclude<Awaited<typeof words>, string>;
  const packed = parts.map((part) => part.packed).join('');
  expect(JSON.parse(gunzipSync(Buffer.from(packed, 'base64')).toString())).toEqual({
    answer: {},
    lists: { list: [answer.list] },
  });
  await expect(answerWords({ list: Array(501).fill(1n) })).rejects.toThrow('BigInt');
  expect(() => answerWords(1n)).toThrow('BigInt');
  expect([answerWords(undefined), answerWords(null)]).toEqual(['', ',"answer":null']);
});
