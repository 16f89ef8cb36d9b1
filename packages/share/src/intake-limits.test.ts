import { expect, test } from 'vitest';
import { intakeBoundsErrors, isIntakeFileName } from './intake-limits.ts';

test('the intake names its bounds', () => {
  const taken = ['a.json', 'match (2).json', `${'a'.repeat(123)}.json`];
  const refused = [
    '.json',
    'x.evidence.json',
    'X.EVIDENCE.json',
    'a.JSON',
    `${'a'.repeat(124)}.json`,
    '../a.json',
  ];
  expect([...taken, ...refused].filter(isIntakeFileName)).toEqual(taken);
  const most = { file: 'a.json', bundleBytes: 16_777_216, matches: 3000, manifestBytes: 1_048_576 };
  expect(intakeBoundsErrors(most)).toEqual([]);
  expect(
    intakeBoundsErrors({ file: 'a"b', bundleBytes: 16_777_217, matches: 3001, manifestBytes: 1_048_577 }),
  ).toEqual([
    'the file name "a\\"b" is not one the intake takes',
    "the bundle is 16777217 bytes, more than the intake's 16777216",
    "the bundle carries 3001 matches, more than the intake's 3000",
    "the evidence manifest is 1048577 bytes, more than the intake's 1048576",
  ]);
});
