// Saves a change of the settings that the player makes, after the questions that it calls for.
import { oneAfterAnother } from '@orvane/base';
import { CodedError, coded, type Settings, type SettingsPatch } from '@orvane/shared';
import type { UploadController } from '../contracts/controllers.ts';
import type { DataSource } from '../contracts/data-source.ts';

interface SettingsQuestions {
  /** Whether updates may come from this address from now on. */
  approveFeed(feedUrl: string): Promise<boolean>;
  confirmSharing(): Promise<boolean>;
}

interface SaveContext {
  source: Pick<DataSource, 'getSettings' | 'setSettings' | 'sharingAfter'>;
  upload: Pick<UploadController, 'sharingChanged'>;
  questions: SettingsQuestions;
}

export type SaveSettings = (patch: SettingsPatch) => Promise<Settings>;

/** One change at a time, in the order asked. */
export function createSettingsSaver(context: SaveContext): SaveSettings {
  const inTurn = oneAfterAnother();
  return (patch) => inTurn(() => save(context, patch));
}

async function save(context: SaveContext, patch: SettingsPatch): Promise<Settings> {
  const { source, questions } = context;
  const { updateFeedUrl: feed, shareMatches: sharedBefore } = source.getSettings();
  const { updateFeedUrl: newFeed = null } = patch;
  if (newFeed !== null && newFeed !== feed && !(await questions.approveFeed(newFeed)))
    throw new CodedError(coded('error.feed-not-confirmed'));
  if (!sharedBefore && source.sharingAfter(patch) && !(await questions.confirmSharing()))
    patch = { ...patch, shareMatches: false };
  return saveUnasked(context, patch);
}

export async function saveUnasked(
  { source, upload }: Omit<SaveContext, 'questions'>,
  patch: SettingsPatch,
): Promise<Settings> {
  const before = source.getSettings().shareMatches;
  const settings = await source.setSettings(patch);
  const { shareMatches } = settings;
  // Awaited, so that no upload is under way any more when the player sees that sharing is off.
  if (shareMatches !== before) await upload.sharingChanged(shareMatches);
  return settings;
}
