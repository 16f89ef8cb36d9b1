// The settings as they are being edited: what is stored, what is typed, and whether they differ.
import type { CodedMessage, Settings, SettingsPatch } from '@orvane/shared';

interface SettingsForm {
  saved: Settings;
  draft: Settings;
}

type SettingsFormAction =
  | { type: 'edit'; part: Partial<Settings> }
  /** `settings` is what the main process has stored, `sent` the draft that was sent to it. */
  | { type: 'saved'; settings: Settings; sent: Settings };

export function settingsForm(settings: Settings): SettingsForm {
  return { saved: settings, draft: settings };
}

export function settingsFormReducer(form: SettingsForm, action: SettingsFormAction): SettingsForm {
  if (action.type === 'edit') return { ...form, draft: { ...form.draft, ...action.part } };
  const { settings, sent } = action;
  const changedSince = Object.entries(form.draft).filter(
    ([name, value]) => value !== sent[name as keyof Settings],
  );
  return { saved: settings, draft: { ...settings, ...Object.fromEntries(changedSince) } };
}

export function settingsFormDirty({ saved, draft }: SettingsForm): { any: boolean; feed: boolean } {
  return {
    any: JSON.stringify(draft) !== JSON.stringify(saved),
    feed: draft.updateFeedUrl !== saved.updateFeedUrl,
  };
}

/** What Save sends. The answers about sharing are left out, as they belong to the Share screen. */
export function settingsPatch({ draft }: SettingsForm): SettingsPatch {
  const { dataDir, shareMatches, playRegion, ageConfirmed, ...edited } = draft;
  return edited;
}

/** The field that a refused save is about, if its message tells. */
export function refusedField(refusal: CodedMessage | string | null): 'days' | 'count' | 'feed' | null {
  if (refusal === null || typeof refusal === 'string') return null;
  switch (refusal.code) {
    case 'error.settings.retention-days':
      return 'days';
    case 'error.settings.retention-count':
      return 'count';
    case 'error.settings.feed-url':
    case 'error.settings.feed-url-length':
    case 'error.feed-not-confirmed':
      return 'feed';
    default:
      return null;
  }
}
