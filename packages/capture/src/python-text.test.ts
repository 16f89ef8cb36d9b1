/*
 * Compares the Python-like text, number and equality functions with what Python does. Floats and
 * strings are checked in bulk against a real `python3` process, which gets its input as JSON and
 * prints JSON back. Smaller tables of expected values cover type names, truthiness, equality,
 * integer checks, multiplication and the empty-list fallback.
 */
import { spawnSync } from 'node:child_process';
import { expect, test } from 'vitest';
import { needs } from '../../../test/this-computer.ts';
import {
  pyEq,
  pyFloatRepr,
  pyIsInstanceInt,
  pyIsInt,
  pyOrEmptyList,
  pyRepr,
  pyRound2,
  pyStr,
  pyStrRepr,
  pyTimes,
  pyTruthy,
  pyTypeName,
} from './python-text.ts';

/** Runs a Python program that reads one JSON value and writes another. */
function python<T>(program: string, input: unknown): T {
  needs('python3');
  // The default `maxBuffer` of 1 MiB is too small for tens of thousands of rows, and going over it
  // would kill the child.
  const { stdout, stderr, status } = spawnSync('python3', ['-c', program], {
    input: JSON.stringify(input),
    encoding: 'utf8',
    maxBuffer: 1 << 28,
  });
  // `spawnSync` does not throw when the program fails. The status is null when the child was
  // killed or never started, so that case throws here too.
  if (status !== 0) throw new Error(stderr);
  return JSON.parse(stdout);
}

/** Doubles of every size: any bits, decimals of everyday size, and odd eighths, which are ties when rounded. */
const DOUBLES = `
import json, random, struct
random.seed(20)
any_bits = [struct.unpack('<d', struct.pack('<Q', random.getrandbits(64)))[0] for _ in range(20000)]
xs = [x for x in any_bits if abs(x) < float('inf')]
xs += [random.randint(-10**7, 10**7) / 1000 for _ in range(10000)]
xs += [(2 * random.getrandbits(random.randint(1, 52)) + 1) / random.choice([8, -8]) for _ in range(20000)]
xs += [0.0, -0.0, 5e-324, 1.7976931348623157e308, 1e15, 1e16, 1e-4, 1e-5, 0.125, 0.135, 2.675, 1.005, -0.001]
`;

test('floats are written and rounded as Python does', () => {
  // Doubles travel as the hex of their eight big-endian bytes, so that no bit depends on how
  // either side writes or parses decimals. `getFloat64` reads big-endian by default, which matches
  // `>d`.
  const bits = (x: string) => `struct.pack('>d', ${x}).hex()`;
  const rows = python<[string, string, string][]>(
    `${DOUBLES}print(json.dumps([[${bits('x')}, repr(x), ${bits('round(x, 2)')}] for x in xs]))`,
    null,
  );
  const double = (hex: string) => new DataView(Uint8Array.fromHex(hex).buffer).getFloat64(0);
  const wrong = rows.filter(([hex, repr, rounded]) => {
    const x = double(hex);
    // `Object.is` tells -0 from 0, which `===` does not. Python rounds -0.001 to -0.0, and the
    // sign must survive.
    return pyFloatRepr(x) !== repr || !Object.is(pyRound2(x), double(rounded));
  });
  // Without this, an almost empty answer from Python would pass, since there would be nothing to
  // find wrong.
  expect(rows.length).toBeGreaterThan(49_000);
  expect(wrong).toEqual([]);
  // The bulk sample leaves out NaN and the infinities, so they are checked here by hand.
  expect([Number.NaN, Infinity, -Infinity].map(pyFloatRepr)).toEqual(['nan', 'inf', '-inf']);
  expect([Number.NaN, Infinity, 1e300].map(pyRound2)).toEqual([Number.NaN, Infinity, 1e300]);
});

test('texts are written as Python does', () => {
  // Every seventh code point below 0x30000, lone surrogates included. The fractional length is cut
  // to 28086, so the last one is 0x2fff3.
  const sample = Array.from({ length: 0x30000 / 7 }, (_, index) => String.fromCodePoint(index * 7));
  const texts = [
    ...sample,
    "it's",
    '"',
    `"'`,
    '\\\t\n\r\0\x7f',
    '\ud800x',
    'é\u00a0\u2028\u{1f600}\u{e0001}',
  ];
  // Python's table of characters may be older than that of Node. Characters that Python does not know are left out.
  const reprs = python<(string | null)[]>(
    `import json, sys, unicodedata
texts = json.load(sys.stdin)
known = lambda text: all(unicodedata.category(c) != 'Cn' for c in text)
print(json.dumps([repr(text) if known(text) else None for text in texts]))`,
    texts,
  );
  // A null marks a text with a character unassigned in Python's table, so there is nothing to
  // compare it with.
  const wrong = texts.filter((text, index) => reprs[index] !== null && pyStrRepr(text) !== reprs[index]);
  expect(wrong).toEqual([]);
  expect(reprs.filter((repr) => repr !== null).length).toBeGreaterThan(10_000);
});

// Each row holds a value, its repr, its type name and its truthiness. A whole number counts as an
// int even when it is a JavaScript `number`, so -0 is written as 0. A string that contains a
// single quote but no double quote is put in double quotes.
test.each<[unknown, string, string, boolean]>([
  [null, 'None', 'NoneType', false],
  [undefined, 'None', 'NoneType', false],
  [true, 'True', 'bool', true],
  [false, 'False', 'bool', false],
  [3, '3', 'int', true],
  [-0, '0', 'int', false],
  [3.5, '3.5', 'float', true],
  [Number.NaN, 'nan', 'float', true],
  [2 ** 53, '9007199254740992.0', 'int', true],
  [2n ** 63n, '9223372036854775808', 'int', true],
  [0n, '0', 'int', false],
  ['', "''", 'str', false],
  [[], '[]', 'list', false],
  [[null, true, 'a'], "[None, True, 'a']", 'list', true],
  [{}, '{}', 'dict', false],
  [{ k: 1.5, "it's": null }, `{'k': 1.5, "it's": None}`, 'dict', true],
  [new Map([['k', [1n]]]), "{'k': [1]}", 'dict', true],
  [new Map(), '{}', 'dict', false],
])('%o is %s, a %s', (value, repr, type, truthy) => {
  expect(pyRepr(value)).toBe(repr);
  expect(pyTypeName(value)).toBe(type);
  expect(pyTruthy(value)).toBe(truthy);
  // Only a string at the top level differs between str and repr. Strings inside a list or dict
  // keep their quotes in both.
  expect(pyStr(value)).toBe(typeof value === 'string' ? value : repr);
});

test('equality goes by exact value', () => {
  // No double can hold 2 ** 53 + 1. Turning this bigint into a number would round it to 2 ** 53
  // and make the two wrongly equal.
  const big = 2n ** 53n + 1n;
  const equal: [unknown, unknown][] = [
    [null, undefined],
    [true, 1],
    [0n, false],
    [2 ** 53, big - 1n],
    [
      [1, 'a'],
      [1n, 'a'],
    ],
    [{ a: 1, b: [2n] }, new Map<string, unknown>(Object.entries({ b: [2], a: 1n }))],
  ];
  // Since null equals undefined, `{ a: null }` against `{ b: null }` shows that a missing key must
  // not be taken for a null value.
  const different: [unknown, unknown][] = [
    [null, 0],
    [null, ''],
    [Number.NaN, Number.NaN],
    [2 ** 53, big],
    ['1', 1],
    ['1', 1n],
    [[1], [1, 2]],
    [[], {}],
    [{ a: null }, { b: null }],
    [{ a: 1 }, { a: 1, b: 1 }],
  ];
  // Both argument orders are tried, because the two sides often have different types.
  for (const [a, b] of equal) expect([pyEq(a, b), pyEq(b, a)]).toEqual([true, true]);
  for (const [a, b] of different) expect([pyEq(a, b), pyEq(b, a)]).toEqual([false, false]);
});

test('numbers and lists are taken as Python takes them', () => {
  // The two checks differ only for `true`: in Python, bool is a subclass of int, so `isinstance`
  // accepts it while an exact type check does not.
  expect([true, 4, 4.5, 4n, '4'].map(pyIsInt)).toEqual([false, true, false, true, false]);
  expect([true, 4, 4.5, 4n, '4'].map(pyIsInstanceInt)).toEqual([true, true, false, true, false]);
  expect([true, 250, 250n].map((value) => pyTimes(value, 0.01))).toEqual([0.01, 2.5, 2.5]);
  expect([null, 0, '', {}, [1]].map((value) => pyOrEmptyList(value))).toEqual([[], [], [], [], [1]]);
  expect(() => pyTimes('5', 0.01)).toThrow(
    expect.objectContaining({
      name: 'TypeError',
      message: "unsupported operand type(s) for *: 'str' and 'float'",
    }),
  );
  // The empty object above is falsy and becomes a list, but one with a key is truthy and throws.
  expect(() => pyOrEmptyList({ a: 1 })).toThrow("'dict' object is not iterable");
});
