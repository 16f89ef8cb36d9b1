/*
 * Checks which tags count as data or interface languages, and which interface language follows
 * from them.
 */
import { expect, it } from 'vitest';
import { isLocale, isUiLocale, uiLocaleFor } from './locales.ts';

it('a draft language is shown only to those who ask, an override always', () => {
  expect([isLocale('zh-cn'), isLocale('th'), isUiLocale('th'), isUiLocale('zh-CN')]).toEqual([
    false,
    true,
    false,
    true,
  ]);
  expect(uiLocaleFor('ko', { drafts: false })).toBe('en');
  expect(uiLocaleFor('ko', { drafts: true })).toBe('ko');
  expect(uiLocaleFor('th', { drafts: true })).toBe('en');
  // The override is returned before the data language or `drafts` is looked at.
  expect(uiLocaleFor('th', { drafts: false, override: 'en-XA' })).toBe('en-XA');
});
