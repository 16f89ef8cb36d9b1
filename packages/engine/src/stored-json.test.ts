import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { expect, test } from 'vitest';
import { Rng } from '../../../src/main/fixture/rng.ts';
import { needs } from '../../../test/this-computer.ts';
import { dumpsJson, escapeAscii, hashJson, pyJsonDumps, ValueError } from './stored-json.ts';

const compact = (value: unknown) => pyJsonDumps(value, { compact: true });
const spaced = (value: unknown) => pyJsonDumps(value, { compact: false });

test.each<[unknown, string, string]>([
  [{ b: 1, a: [true, null] }, '{"b": 1, "a": [true, null]}', '{"a":[true,null],"b":1}'],
  [{ x: {}, y: [] }, '{"x": {}, "y": []}', '{"x":{},"y":[]}'],
  [2.0, '2', '2'],
  [-3, '-3', '-3'],
  [-0, '-0.0', '-0.0'],
  [0.1, '0.1', '0.1'],
  [0.000015, '0.000015', '1.5e-05'],
  [1.5e-7, '1.5e-7', '1.5e-07'],
  [2 ** 53, '9.007199254740992e+15', '9007199254740992.0'],
  [1e16, '1e+16', '1e+16'],
  [1e21, '1e+21', '1e+21'],
  [2n ** 53n, '9007199254740992', '9007199254740992'],
  [
    'é/\x1f\x7f\u{1f600}\ud800',
    '"é/\\u001f\x7f\u{1f600}\\ud800"',
    '"\\u00e9/\\u001f\\u007f\\ud83d\\ude00\\ud800"',
  ],
  ['"\\\b\f\n\r\t', '"\\"\\\\\\b\\f\\n\\r\\t"', '"\\"\\\\\\b\\f\\n\\r\\t"'],
])('%o is written as %s and %s', (value, inOrder, sorted) => {
  expect(dumpsJson(value)).toBe(inOrder);
  expect(compact(value)).toBe(sorted);
});

test('an ordered map keeps its order and writes numbers as keys', () => {
  expect(
    dumpsJson(
      new Map<string | number, unknown>([
        ['b', 1],
        [612, [2n]],
        ['a', null],
      ]),
    ),
  ).toBe('{"b": 1, "612": [2], "a": null}');
});

test('an unusually large value is written whole, and so is the next value', () => {
  const list = Array.from({ length: 500_000 }, (_, index) => index);
  const text = `[${list.join(', ')}]`;
  const cases: [unknown, string][] = [
    [{ a: list, b: [list] }, `{"a": ${text}, "b": [${text}]}`],
    [[1, 'é'], '[1, "é"]'],
  ];
  for (const [value, expected] of cases) {
    expect(dumpsJson(value) === expected).toBe(true);
    expect(hashJson(value)).toBe(createHash('sha256').update(expected).digest('hex'));
  }
});

test('what JSON cannot hold is refused', () => {
  expect(() => dumpsJson([Number.NaN])).toThrow('Out of range float values are not JSON compliant: nan');
  expect(() => dumpsJson(-Infinity)).toThrow('Out of range float values are not JSON compliant: -inf');
  expect(() => compact({ a: Infinity })).toThrow(
    new ValueError('Out of range float values are not JSON compliant'),
  );
  expect(() => dumpsJson(new Uint8Array(1))).toThrow('Object of type Uint8Array is not JSON serializable');
  expect(() => dumpsJson({ a: undefined })).toThrow('Object of type undefined is not JSON serializable');
});

test('the sorted form is as Python writes it, and so is the default form except for some numbers', () => {
  const random = new Rng(7);
  const text = () =>
    String.fromCodePoint(...Array.from({ length: random.int(0, 5) }, () => random.int(0, 0xcfff)));
  // All floats end in .5: Python writes a whole float as "2.0", but here it would be written as an integer.
  const number = () => random.int(0, 1 << 24);
  const scalars = [() => null, () => true, () => number() + 0.5, number, text];
  const value = (depth: number): unknown => {
    if (depth > 3 || random.chance(0.5)) return random.pick(scalars)();
    const length = random.int(0, 4);
    if (random.chance(0.5)) return Array.from({ length }, () => value(depth + 1));
    return Object.fromEntries(Array.from({ length }, () => [`k${text()}`, value(depth + 1)]));
  };
  const values = Array.from({ length: 2000 }, () => value(0));
  const program = `import json, sys
print(json.dumps([[json.dumps(v, sort_keys=True, separators=(',', ':')), json.dumps(v, sort_keys=True),
                   json.dumps(v, ensure_ascii=False)] for v in json.load(sys.stdin)]))`;
  needs('python3');
  const { stdout } = spawnSync('python3', ['-c', program], {
    input: JSON.stringify(values),
    encoding: 'utf8',
  });
  expect(JSON.parse(stdout)).toEqual(values.map((item) => [compact(item), spaced(item), dumpsJson(item)]));
});

test('a single text can be escaped', () => {
  expect(escapeAscii('a"é')).toBe('"a\\"\\u00e9"');
});
