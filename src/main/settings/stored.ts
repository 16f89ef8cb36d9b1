// The player's settings as text rows of the store. What cannot be read counts as its default.
import {
  effectiveSharing,
  isLocale,
  type LocaleState,
  PLAY_REGIONS,
  type PlayRegion,
  type RetentionPolicy,
  SETTINGS_BOUNDS,
  type Settings,
  type SettingsPatch,
  SHARE_WORDS_VERSION,
  type SharingAnswers,
  sharingChoiceAfter,
} from '@orvane/shared';
import type { Store } from '@orvane/store';
import type { CatalogView } from '../catalog/view-types.ts';
import { type LaunchLocale, localeFromSystem, localeStateOf } from '../contracts/locale.ts';
import { isFeedAddress } from './feed-address.ts';

export const SETTINGS_KEYS = {
  evidenceRetention: 'desktop.evidence_retention',
  launchCaptureOnStart: 'desktop.launch_capture_on_start',
  interfaceOverride: 'desktop.interface_override',
  locale: 'desktop.locale',
  updateFeedUrl: 'desktop.update_feed_url',
  checkUpdatesOnLaunch: 'desktop.check_updates_on_launch',
  checkCatalogOnLaunch: 'desktop.check_catalog_on_launch',
  shareMatches: 'desktop.share_matches',
  playRegion: 'desktop.play_region',
  ageConfirmed: 'desktop.age_confirmed',
  uiDrafts: 'desktop.ui_drafts',
} as const satisfies Record<keyof SettingsPatch, string>;

/** The version of the consent question to which the player said yes. */
const SHARE_WORDS = 'desktop.share_words';

const DEFAULT_RETENTION: RetentionPolicy = { mode: 'keep-all', days: 90, count: 500 };

/** What the name of a chosen adapter may look like. None has blanks, and hardly any has letters of another alphabet. */
export const ADAPTER_NAME = /^[\x21-\x7e]{1,256}$/;

interface SettingsSurroundings {
  dataDir: string;
  systemLanguages: readonly string[];
  /** Languages that the launch fixed: a saved one is ignored then. */
  launchLocale: LaunchLocale | null;
}

export class StoredSettings {
  readonly #store: Store;
  readonly #surroundings: SettingsSurroundings;

  constructor(store: Store, surroundings: SettingsSurroundings) {
    this.#store = store;
    this.#surroundings = surroundings;
  }

  read(): Settings {
    const { dataDir, systemLanguages, launchLocale } = this.#surroundings;
    const locale = this.#text('locale') ?? '';
    const feed = this.#text('updateFeedUrl') ?? '';
    const adapter = this.#text('interfaceOverride') ?? '';
    const answers = this.#answers();
    return {
      dataDir,
      evidenceRetention: readRetention(this.#text('evidenceRetention')),
      launchCaptureOnStart: this.#flag('launchCaptureOnStart'),
      interfaceOverride: ADAPTER_NAME.test(adapter) ? adapter : null,
      locale: launchLocale?.data ?? (isLocale(locale) ? locale : localeFromSystem(systemLanguages)),
      updateFeedUrl: isFeedAddress(feed) ? feed : null,
      checkUpdatesOnLaunch: this.#flag('checkUpdatesOnLaunch'),
      checkCatalogOnLaunch: this.#flag('checkCatalogOnLaunch'),
      shareMatches: effectiveSharing(this.#isSharingChosen(), answers),
      ...answers,
      uiDrafts: this.#flag('uiDrafts'),
    };
  }

  localeState(view: CatalogView): LocaleState {
    const { launchLocale: override, systemLanguages: system } = this.#surroundings;
    return localeStateOf(this.read(), { override, system, view });
  }

  /** Whether sharing would be in effect after the patch. Saves nothing. */
  sharingAfter(patch: SettingsPatch): boolean {
    const answers = { ...this.#answers(), ...patch };
    return effectiveSharing(sharingChoiceAfter(this.#isSharingChosen(), patch, answers), answers);
  }

  /** Writes every field of the patch, or none. */
  save(patch: SettingsPatch): Settings {
    this.#store.driver.transaction(() => {
      const answers = { ...this.#answers(), ...patch };
      const shareMatches = sharingChoiceAfter(this.#isSharingChosen(), patch, answers);
      const fields: SettingsPatch = { ...patch, shareMatches };
      for (const [field, key] of Object.entries(SETTINGS_KEYS) as [keyof SettingsPatch, string][]) {
        const value = fields[field];
        if (value === undefined || (field === 'locale' && this.#surroundings.launchLocale !== null)) continue;
        this.#store.setSetting(
          key,
          typeof value === 'object' && value !== null ? JSON.stringify(value) : `${value ?? ''}`,
        );
      }
      if (shareMatches) this.#store.setSetting(SHARE_WORDS, SHARE_WORDS_VERSION);
    });
    return this.read();
  }

  #text(field: keyof SettingsPatch): string | null {
    return this.#store.getSetting(SETTINGS_KEYS[field]);
  }

  #flag(field: keyof SettingsPatch): boolean {
    return this.#text(field) === 'true';
  }

  #answers(): SharingAnswers {
    const region = this.#text('playRegion') as PlayRegion;
    return {
      playRegion: PLAY_REGIONS.includes(region) ? region : null,
      ageConfirmed: this.#flag('ageConfirmed'),
    };
  }

  /** A yes to an older version of the question does not count. */
  #isSharingChosen(): boolean {
    return this.#flag('shareMatches') && this.#store.getSetting(SHARE_WORDS) === SHARE_WORDS_VERSION;
  }
}

function readRetention(text: string | null): RetentionPolicy {
  let stored: Partial<Record<keyof RetentionPolicy, unknown>> | null = null;
  try {
    stored = JSON.parse(text ?? 'null');
  } catch {
    // Nothing that this application wrote: the default holds.
  }
  const { mode, days, count } = stored ?? {};
  const { retentionDays, retentionCount } = SETTINGS_BOUNDS;
  return {
    mode: mode === 'keep-days' || mode === 'keep-count' ? mode : DEFAULT_RETENTION.mode,
    days: within(days, retentionDays, DEFAULT_RETENTION.days),
    count: within(count, retentionCount, DEFAULT_RETENTION.count),
  };
}

function within(value: unknown, { min, max }: { min: number; max: number }, otherwise: number): number {
  return Number.isInteger(value) ? Math.min(max, Math.max(min, value as number)) : otherwise;
}
