import { expect, it } from 'vitest';
import { parseLaunchOptions } from './launch-options.ts';
import { localeFromSystem, localeRefusal, matchLocale } from './locale.ts';

it('a language of the system finds the game data of that language', () => {
  const tags = {
    'ko-KR': 'ko',
    ' JA_jp ': 'ja',
    'zh-CN': 'zh-CN',
    'zh-SG': 'zh-CN',
    'zh-Hant-CN': 'zh-TW',
    zh_HK: 'zh-TW',
    'zh-Hans-TW': 'zh-CN',
    'zh-MO': 'zh-TW',
    zh: 'zh-CN',
    'zh-x-tw': 'zh-CN',
    'fr-FR': null,
    '': null,
  };
  expect(Object.fromEntries(Object.keys(tags).map((tag) => [tag, matchLocale(tag)]))).toEqual(tags);
  expect([localeFromSystem(['fr', 'ko']), localeFromSystem(['fr']), localeFromSystem([])]).toEqual([
    'ko',
    'en',
    'en',
  ]);
});

it('the last --locale= counts, and one that names no locale is refused', () => {
  const of = (...args: string[]) => parseLaunchOptions(args).locale;
  expect(of('--locale=th', '--locale=ja')).toEqual({ data: 'ja', ui: 'ja' });
  expect(of('--locale=th')).toEqual({ data: 'th', ui: 'en' });
  expect(of('--locale=en-XA+ko')).toEqual({ data: 'ko', ui: 'en-XA' });
  expect([of('--locale=en-XA+fr'), of('--locale='), of()]).toEqual([null, null, null]);
  expect(localeRefusal('fr', false)).toContain('en-XA');
  expect([localeRefusal('ko', false), localeRefusal(null, true)]).toEqual([null, null]);
  expect(localeRefusal('ko', true)).toContain('packaged build');
});

it('only a whole number is a seed, and a run that takes pictures leaves the system alone', () => {
  const of = (...args: string[]) => parseLaunchOptions(args);
  expect([of('--fixture-seed=7'), of('--fixture-seed=-7'), of('--fixture-seed=')]).toMatchObject([
    { fixtureSeed: 7 },
    { fixtureSeed: null },
    { fixtureSeed: null },
  ]);
  expect([of(), of('--smoke'), of('--screenshot-dir=x')].map((options) => options.captureAllowed)).toEqual([
    true,
    false,
    false,
  ]);
});
