/*
 * Checks how coded messages are recognised and compared, and how numbers are written in English
 * texts.
 */
import { expect, it } from 'vitest';
import { count, isCoded, sameCoded, textOf } from './coded-message.ts';

it('coded messages are compared by code and English text', () => {
  const a = { code: 'x.y', params: { n: 1 }, text: 'same' };
  expect(sameCoded(a, { code: 'x.y', text: 'same' })).toBe(true);
  expect(sameCoded(a, { code: 'x.z', text: 'same' })).toBe(false);
  // A plain string is compared by `===`, so it differs from a message object even when the words
  // are the same.
  expect(sameCoded(a, 'same')).toBe(false);
  expect(sameCoded('same', 'same')).toBe(true);
  expect([textOf(a), textOf('plain')]).toEqual(['same', 'plain']);
  const forms = [
    a,
    { code: 'x', text: '' },
    { ...a, params: [] },
    { ...a, params: null },
    { code: 1, text: '' },
    null,
    [],
    'x',
  ];
  expect(forms.map(isCoded)).toEqual([true, true, false, false, false, false, false, false]);
});

it('counts are grouped as English writes them', () => {
  // At most three decimals are kept, so 1.23456 is rounded up to 1.235.
  expect([1234567, 0, -1500, 1.23456].map(count)).toEqual(['1,234,567', '0', '-1,500', '1.235']);
});
