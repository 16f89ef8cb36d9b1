/*
 * Pins how language tags map to data languages and how a text falls back, and keeps the catalog's
 * locale list equal, order included, to the shared one.
 */
import { LOCALES } from '@orvane/shared';
import { expect, test } from 'vitest';
import { CATALOG_LOCALES, normalizeLocale, pick } from './locale.ts';

test('a language tag means the data language that reads it best', () => {
  const cases = {
    '': 'en',
    ' EN_us ': 'en',
    ko_KR: 'ko',
    'pt-BR': 'en',
    fil: 'en',
    zh: 'zh-CN',
    zh_TW: 'zh-TW',
    'zh-hk': 'zh-TW',
    'zh-Hant-CN': 'zh-TW',
    'zh-Hans-HK': 'zh-CN',
    'zh-x-tw': 'zh-CN',
  };
  expect(Object.fromEntries(Object.keys(cases).map((tag) => [tag, normalizeLocale(tag)]))).toEqual(cases);
  expect(CATALOG_LOCALES).toEqual(LOCALES);
});

test('a text is taken in the language, then in the other Chinese script, then in English', () => {
  const text = { 'zh-CN': '剑', en: 'Sword' };
  expect([pick(text, 'zh-TW'), pick(text, 'ja'), pick({ ...text, ja: '' }, 'ja')]).toEqual([
    '剑',
    'Sword',
    'Sword',
  ]);
  // An empty English text counts as none, and Korean is no fallback for English, so both give null
  // as a missing entry does.
  expect([pick({ en: '' }, 'en'), pick({ ko: '검' }, 'en'), pick(null, 'en')]).toEqual([null, null, null]);
});
