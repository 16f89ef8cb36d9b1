/*
 * Checks the shared language state: each set replaces the whole object, raises `version` by one
 * and calls the listeners in the order they joined.
 */
import { afterEach, expect, it } from 'vitest';
import { activeLocale, ENGLISH_STATE, setActiveLocale, subscribeActiveLocale } from './active-locale.ts';

// The state outlives a test in a module variable, so English is put back for the next one.
afterEach(() => setActiveLocale(ENGLISH_STATE));

it('the active locale is replaced whole, and its listeners told in order until they leave', () => {
  const { version } = activeLocale();
  const calls: string[] = [];
  const leave = subscribeActiveLocale(() => calls.push('first'));
  const leaveToo = subscribeActiveLocale(() => calls.push(`second ${activeLocale().ui}`));
  setActiveLocale({ ...ENGLISH_STATE, ui: 'ko', drafts: true });
  leave();
  setActiveLocale(ENGLISH_STATE);
  leaveToo();
  setActiveLocale(ENGLISH_STATE);
  expect(calls).toEqual(['first', 'second ko', 'second en']);
  // Three sets give `version + 3`: the last one counts too, though no listener is left to hear it.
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
