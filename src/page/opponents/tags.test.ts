import { expect, test } from 'vitest';
import { splitTags } from './tags.ts';

test('tags are cut at every comma, tidied, and kept once in their first spelling', () => {
  const typed = 'cleave, Cleave，first pick、avoid\n  late \u00a0 game ,ｃｌｅａｖｅ,, ';
  expect(splitTags(typed)).toEqual(['cleave', 'first pick', 'avoid', 'late game']);
});
