/*
 * Checks the small helpers that the processes share: the language state, the choice of interface
 * language, coded messages, number format and channel names. Only the language state outlives a
 * test, as the others are constants or functions of their arguments. That is why it alone is
 * reset.
 */
import { afterEach, expect, it } from 'vitest';
import { activeLocale, ENGLISH_STATE, setActiveLocale, subscribeActiveLocale } from './active-locale.ts';
import { COSMO_IPC_CHANNELS, IPC_CHANNELS } from './channels.ts';
import { count, isCoded, sameCoded, textOf } from './coded-message.ts';
import { isLocale, isUiLocale, uiLocaleFor } from './locales.ts';

// This reset is a set like others: it raises `version` instead of taking it back to 0, so a test
// must compare with the version it read itself.
afterEach(() => setActiveLocale(ENGLISH_STATE));

it('the active locale is replaced whole, and its listeners told in order until they leave', () => {
  const { version } = activeLocale();
  const calls: string[] = [];
  const leave = subscribeActiveLocale(() => calls.push('first'));
  const leaveToo = subscribeActiveLocale(() => calls.push(`second ${activeLocale().ui}`));
  const system = ['ko-KR'];
  setActiveLocale({ ...ENGLISH_STATE, ui: 'ko', drafts: true, system });
  leave();
  // The state already set holds its own copy, so only the next set passes on both tags. The empty
  // `system` expected below comes from the last set.
  system.push('en');
  setActiveLocale({ ...ENGLISH_STATE, system });
  leaveToo();
  setActiveLocale(ENGLISH_STATE);
  expect(calls).toEqual(['first', 'second ko', 'second en']);
  expect(activeLocale()).toEqual({
    ui: 'en',
    data: 'en',
    system: [],
    terms: ENGLISH_STATE.terms,
    version: version + 3,
  });
  expect(Object.isFrozen(activeLocale())).toBe(true);
});

it('the list of system languages is copied', () => {
  const system = ['ko-KR'];
  setActiveLocale({ ...ENGLISH_STATE, system });
  system.push('en');
  expect(activeLocale().system).toEqual(['ko-KR']);
});

it('a draft language is shown only to those who ask, an override always', () => {
  expect([isLocale('zh-cn'), isLocale('th'), isUiLocale('th'), isUiLocale('zh-CN')]).toEqual([
    false,
    true,
    false,
    true,
  ]);
  expect(uiLocaleFor('ko', { drafts: false })).toBe('en');
  expect(uiLocaleFor('ko', { drafts: true })).toBe('ko');
  // Thai names game data but has no interface texts, so asking for drafts does not help.
  expect(uiLocaleFor('th', { drafts: true })).toBe('en');
  expect(uiLocaleFor('th', { drafts: false, override: 'en-XA' })).toBe('en-XA');
});

it('coded messages are compared by code and English text', () => {
  const a = { code: 'x.y', params: { n: 1 }, text: 'same' };
  // Parameters take no part: one message has `n: 1`, the other none, and they are still equal.
  expect(sameCoded(a, { code: 'x.y', text: 'same' })).toBe(true);
  expect(sameCoded(a, { code: 'x.z', text: 'same' })).toBe(false);
  expect(sameCoded(a, 'same')).toBe(false);
  expect(sameCoded('same', 'same')).toBe(true);
  expect([textOf(a), textOf('plain')]).toEqual(['same', 'plain']);
  // Only the first two pass: `params` may be absent, and an empty text is still a string.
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
  expect([1234567, 0, -1500, 1.23456].map(count)).toEqual(['1,234,567', '0', '-1,500', '1.235']);
});

it('channel names are each used once', () => {
  // A new channel must raise its count here and the sum below. As 35 + 9 = 44, a name in both
  // lists would fail too.
  expect([IPC_CHANNELS.length, COSMO_IPC_CHANNELS.length]).toEqual([35, 9]);
  expect(new Set([...IPC_CHANNELS, ...COSMO_IPC_CHANNELS]).size).toBe(44);
});
