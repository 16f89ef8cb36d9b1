import type { Settings, SettingsPatch } from '@orvane/shared';
import { Store } from '@orvane/store';
import { expect, it } from 'vitest';
import type { LaunchLocale } from '../contracts/locale.ts';
import { isFeedAddress } from './feed-address.ts';
import { SETTINGS_KEYS, StoredSettings } from './stored.ts';

function open(launchLocale: LaunchLocale | null = null) {
  const store = Store.open({ dataDir: '/tmp', databasePath: ':memory:', identityKey: new Uint8Array(32) });
  const surroundings = { dataDir: '/tmp', systemLanguages: ['fr', 'ko-KR'], launchLocale };
  return { store, settings: new StoredSettings(store, surroundings) };
}

const DEFAULTS: Settings = {
  dataDir: '/tmp',
  evidenceRetention: { mode: 'keep-all', days: 90, count: 500 },
  launchCaptureOnStart: false,
  interfaceOverride: null,
  locale: 'ko',
  updateFeedUrl: null,
  checkUpdatesOnLaunch: false,
  checkCatalogOnLaunch: false,
  shareMatches: false,
  playRegion: null,
  ageConfirmed: false,
  uiDrafts: false,
};

it('every field that is saved reads as it was, and null leaves an empty text', () => {
  const { store, settings } = open();
  expect(settings.read()).toEqual(DEFAULTS);
  const patch = {
    evidenceRetention: { mode: 'keep-days', days: 7, count: 3 },
    launchCaptureOnStart: true,
    interfaceOverride: 'eth0',
    locale: 'th',
    updateFeedUrl: 'https://feed.example/orvane',
    checkUpdatesOnLaunch: true,
    checkCatalogOnLaunch: true,
    shareMatches: true,
    playRegion: 'other',
    ageConfirmed: true,
    uiDrafts: true,
  } as const satisfies Required<SettingsPatch>;
  expect(settings.save(patch)).toEqual({ ...DEFAULTS, ...patch });
  expect(settings.save({ interfaceOverride: null })).toEqual({
    ...DEFAULTS,
    ...patch,
    interfaceOverride: null,
  });
  expect(store.getSetting(SETTINGS_KEYS.interfaceOverride)).toBe('');
  store.close();
});

it('rows that nobody here wrote count as their defaults', () => {
  const { store, settings } = open();
  const retention = (text: string) => {
    store.setSetting(SETTINGS_KEYS.evidenceRetention, text);
    return settings.read().evidenceRetention;
  };
  expect(retention('{"mode":"keep-days","days":9999,"count":"7"}')).toEqual({
    mode: 'keep-days',
    days: 3650,
    count: 500,
  });
  expect(retention('[1]')).toEqual(DEFAULTS.evidenceRetention);
  expect(retention('{"mode":')).toEqual(DEFAULTS.evidenceRetention);
  for (const [field, text] of Object.entries({
    locale: 'xx',
    updateFeedUrl: 'http://feed.example/',
    playRegion: 'moon',
    interfaceOverride: 'eth0\n',
  }))
    store.setSetting(SETTINGS_KEYS[field as 'locale'], text);
  expect(settings.read()).toEqual(DEFAULTS);
  store.close();
});

it('a yes to sharing counts only for the words that it was given to', () => {
  const { store, settings } = open();
  settings.save({ playRegion: 'other', ageConfirmed: true });
  store.setSetting(SETTINGS_KEYS.shareMatches, 'true');
  store.setSetting('desktop.share_words', '1');
  expect([settings.read().shareMatches, settings.sharingAfter({ playRegion: 'tw-hk-mo' })]).toEqual([
    false,
    false,
  ]);
  expect(settings.sharingAfter({ shareMatches: true })).toBe(true);
  expect(settings.save({ shareMatches: true }).shareMatches).toBe(true);

  expect(settings.save({ playRegion: null }).shareMatches).toBe(false);
  expect(settings.sharingAfter({ playRegion: 'other' })).toBe(true);
  expect(settings.save({ playRegion: 'kr' }).shareMatches).toBe(false);
  expect(settings.sharingAfter({ playRegion: 'other' })).toBe(false);
  store.close();
});

it('a launch that fixes the language keeps the saved one', () => {
  const { store, settings } = open({ data: 'ja', ui: 'en-XA' });
  expect(settings.save({ locale: 'th', uiDrafts: true })).toEqual({
    ...DEFAULTS,
    locale: 'ja',
    uiDrafts: true,
  });
  expect(store.getSetting(SETTINGS_KEYS.locale)).toBeNull();
  store.close();
});

it('updates come over https, or from this computer', () => {
  const good = ['https://feed.example/a', 'http://localhost:8080', 'http://127.0.0.2/', 'http://[::1]:1/'];
  const bad = [
    'http://feed.example',
    'http://127.0.0.1.example.org',
    'https://feed.example/?',
    'https://a/#',
    'feed',
    '',
  ];
  expect(good.filter((address) => !isFeedAddress(address))).toEqual([]);
  expect(bad.filter(isFeedAddress)).toEqual([]);
});
