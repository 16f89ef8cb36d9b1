import { expect, test } from 'vitest';
import { errorCode, fileErrorText } from './error-text.ts';

test('errors are told by their code, and without the folders of the player', () => {
  const error = Object.assign(new Error("EXDEV: no link, rename '/home/ada/a.tmp' -> 'C:\\Users\\ada\\a'"), {
    code: 'EXDEV',
    path: '/home/ada/a.tmp',
    dest: 'C:\\Users\\ada\\a',
  });
  expect([errorCode(error), fileErrorText(error)]).toEqual([
    'EXDEV',
    "EXDEV: no link, rename 'a.tmp' -> 'a'",
  ]);
  expect([errorCode('odd'), errorCode(new Error('plain')), fileErrorText(null)]).toEqual([
    'odd',
    'plain',
    'null',
  ]);
});
