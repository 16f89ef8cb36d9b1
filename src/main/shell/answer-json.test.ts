import { gunzipSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { unpackedAnswer } from '../../bridge/packed-answer.ts';
import { answerJson } from './answer-json.ts';

async function unpacked(answer: object): Promise<unknown> {
  const parts = (await answerJson(answer)) as Exclude<Awaited<ReturnType<typeof answerJson>>, string>;
  expect(parts.map(({ isLast }) => isLast)).toEqual(parts.map((_, at) => at === parts.length - 1));
  const packed = Buffer.from(parts.map((part) => part.packed).join(''), 'base64');
  return unpackedAnswer(JSON.parse(gunzipSync(packed).toString()));
}

test('a long answer is the same again', async () => {
  const long = Array.from({ length: 2100 }, (_, at) => ({ at, name: `"${at % 7}"`, text: `${at}` }));
  const unit = { hp: 1, none: undefined, buffs: [undefined, { count: 1 }] };
  const steps = Array.from({ length: 450 }, (_, at) => ({ at, units: Array(8).fill(unit), text: '高さ' }));
  const answers = [
    { a: undefined, 'ü"': 1, long, last: [undefined, 1] },
    { long, other: long.map(({ at }) => (at === 1500 ? { at } : { at, none: undefined })) },
    { numbers: Array(501).fill(undefined), total: 600 },
    { log: { steps, none: undefined }, state: 'ready' },
  ];
  for (const answer of answers) expect(await unpacked(answer)).toEqual(JSON.parse(JSON.stringify(answer)));
});

test('a long answer is packed once, and fails like any other when it has no JSON form', async () => {
  const answer = { list: Array(501).fill('高さ') };
  expect(answerJson(answer)).toBe(answerJson(answer));
  await expect(answerJson({ list: Array(501).fill(1n) })).rejects.toThrow('BigInt');
  expect(() => answerJson(1n)).toThrow('BigInt');
  expect([answerJson(undefined), answerJson(null)]).toEqual(['', ',"answer":null']);
});
