import { expect, test } from 'vitest';
import { canonicalText } from './canonical-json.ts';

const refuse = (value: unknown): string => {
  throw new TypeError(`${typeof value}`);
};

test.each([
  [{ b: 2, a: [true, null, 'x'], c: -0, d: undefined }, '{"a":[true,null,"x"],"b":2,"c":0}'],
  [{ '\u{10000}': 1, '\ue000': 2, B: [undefined], a: {} }, '{"B":[null],"a":{},"\u{10000}":1,"\ue000":2}'],
  ['\ud800"\u001f\u007f/', '"\\ud800\\"\\u001f\u007f/"'],
  [[1e21, 123456789012345680000, 1e-7, 0.000001], '[1e+21,123456789012345680000,1e-7,0.000001]'],
])('%j has one text', (value, text) => {
  expect(canonicalText(value, refuse)).toBe(text);
});

test('what JSON has no form for is refused, or written as the caller says', () => {
  for (const value of [{ a: [Number.NaN] }, [1n], undefined]) {
    expect(() => canonicalText(value, refuse)).toThrow(TypeError);
  }
  const places: string[] = [];
  const note = (value: unknown, at: string) => {
    places.push(at);
    return `"${value}"`;
  };
  expect(canonicalText({ units: [{ uid: 7n }, new Map()], at: 5n }, note)).toBe(
    '{"at":"5","units":[{"uid":"7"},"[object Map]"]}',
  );
  expect(places).toEqual(['$.at', '$.units[0].uid', '$.units[1]']);
});
