/*
 * Tests the choice of a protocol generation by time, and the parsing of schemas and of type texts.
 * The tests share one set of three tiny schemas that carry the real start times of
 * `SCHEMA_GENERATION_FILES`. The schemas differ only in version, so the lookups are checked with
 * `toBe`, by identity.
 */
import { expect, test } from 'vitest';
import { encodePcapng } from './pcapng-writer.ts';
import { loadSchema, SCHEMA_GENERATION_FILES, schemaSet } from './schema.ts';
import { captured, FIRST_SECOND } from './test-packets.ts';
import { isEnumType, splitDictionary, splitGeneric } from './type-text.ts';
import type { ProtocolSchema } from './types.ts';

/**
 * Without an argument the key `schema_version` is absent, not undefined; `schemaSet` then writes
 * "unknown" in the joined version.
 */
function schema(schema_version?: string): ProtocolSchema {
  return { ...(schema_version && { schema_version }), classes: {}, enums: {}, packet_ids: {} };
}

const [first, second, third] = [schema('a'), schema(), schema('c')];
const set = schemaSet(
  [first, second, third].map((generation, index) => ({
    schema: generation,
    fromMs: SCHEMA_GENERATION_FILES[index]!.fromMs,
  })),
);

test('a generation holds from its first instant on', () => {
  // Stored matches were read with these generations, so new ones may only be added after them.
  expect(SCHEMA_GENERATION_FILES.slice(0, 3).map(({ fromMs }) => fromMs)).toEqual([
    null,
    1792623600000,
    1794445200000,
  ]);
  expect(set.at(-1)).toBe(first);
  expect(set.at(1792623599999)).toBe(first);
  expect(set.at(1792623600000)).toBe(second);
  // Times made from clock ticks may have a fraction of a millisecond; half a millisecond after the
  // start already belongs to the new generation.
  expect(set.at(1794445200000.5)).toBe(third);
  // An unknown time falls to the latest generation, not to the first.
  expect(set.at(null)).toBe(third);
  expect([set.latest, set.version]).toEqual([third, 'a+unknown+c']);
});

test('generations out of order are refused', () => {
  const starts = (...fromMs: (number | null)[]) =>
    schemaSet(fromMs.map((ms) => ({ schema: first, fromMs: ms })));
  const noFirst = 'a schema set needs a first generation that begins at null';
  expect(() => starts()).toThrow(noFirst);
  expect(() => starts(5)).toThrow(noFirst);
  // Index 1 passes, since 5 lies after the null start, which counts as minus infinity. Index 2
  // fails because an equal start is not later.
  expect(() => starts(null, 5, 5)).toThrow('schema generation 2 must begin after the one before it');
  expect(() => starts(null, null)).toThrow('schema generation 1 must begin after the one before it');
});

test('a capture is read by the generation of its first packet', () => {
  const capture = (seconds: number, length = 4) =>
    encodePcapng([captured(new Uint8Array(length), { at: seconds - FIRST_SECOND })]);
  expect(set.forCapture(capture(1792623599))).toBe(first);
  // This packet is so long that more than one piece of the capture must be read to find its end.
  expect(set.forCapture(capture(1792623600, 200_000))).toBe(second);
  // Cut off before its first packet is complete, the capture yields no time, so the latest
  // generation is taken although the packet's time belongs to the first.
  expect(set.forCapture(capture(1792623599).subarray(0, 60))).toBe(third);
  expect(set.forCapture(new Uint8Array(100_000).fill(9))).toBe(third);
});

test('a schema is read from text or bytes, with or without a byte-order mark', () => {
  const text = JSON.stringify(first);
  // `JSON.parse` rejects a byte-order mark. `loadSchema` strips it from text itself, while
  // `TextDecoder` drops it from bytes.
  for (const source of [text, `\ufeff${text}`, new TextEncoder().encode(`\ufeff${text}`)])
    expect(loadSchema(source)).toEqual(first);
});

test('type texts come apart at their outermost joints', () => {
  expect(splitDictionary('Dictionary<int, List<Dictionary<int, string>>>')).toEqual([
    'int',
    'List<Dictionary<int, string>>',
  ]);
  // Refused are a missing value type, an empty key type, another generic with two arguments, and a
  // plain type.
  expect(['Dictionary<int>', 'Dictionary<, int>', 'List<A, B>', 'int'].map(splitDictionary)).toEqual(
    Array(4).fill(null),
  );
  expect(splitGeneric(' HashSet< List<int> > ')).toEqual(['HashSet', 'List<int>']);
  const teams = { ...first, enums: { Team: {} } };
  expect(['Team', 'A.Team', 'List<Team>', 'Team[]', 'int'].map((type) => isEnumType(teams, type))).toEqual([
    true,
    true,
    true,
    true,
    false,
  ]);
});
