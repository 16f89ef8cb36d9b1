// Newer versions of the application: what is known of them, and the player's part in it.
import type { UpdaterStatus } from '@orvane/shared';
import { Button, Check, Field, TextInput } from '../kit/controls.tsx';
import { joinSentences } from '../kit/formatters.ts';
import { Notice, Section } from '../kit/layout.tsx';
import { t } from '../kit/messages.tsx';
import { orvane } from '../kit/requests.ts';
import { type Action, useAction } from '../kit/use-action.ts';
import { updaterSentence } from './update-words.ts';

/** The example in the empty field for the feed's address. */
const EXAMPLE_FEED = 'https://updates.example/orvane';

interface UpdatesSectionProps {
  /**
   * Null until a status is known. The buttons are left out then, and `statusError` decides between
   * the loading and the failure text.
   */
  updater: UpdaterStatus | null;
  statusError: string | null;
  draftFeed: string | null;
  /**
   * Gets the trimmed text, or null if nothing remains: a field with only spaces gives null, not an
   * empty address.
   */
  onFeed(feed: string | null): void;
  /** Whether the feed has an unsaved change. */
  dirty: boolean;
  /** Why the feed was refused. */
  refusal: string | null;
  checkOnLaunch: boolean;
  onCheckOnLaunch(on: boolean): void;
}

/**
 * Mixes two kinds of control. The feed and the launch check only edit the draft and wait for Save,
 * while the buttons call the updater at once. That is why an unsaved feed adds a hint to save
 * first.
 */
export function UpdatesSection(props: UpdatesSectionProps) {
  const { updater, statusError, draftFeed, onFeed, dirty, refusal, checkOnLaunch, onCheckOnLaunch } = props;
  // One action for all the buttons: while one request runs the others are disabled, and its error
  // shows in the section's notice.
  const action = useAction();
  // Null both without a status and when the status names no feed. The placeholder is then the
  // example address.
  const carried = updater?.buildFeedUrl ?? null;
  // The second entry is null when the feed is unchanged, which leaves just the sentence on the
  // carried feed.
  const help = joinSentences([
    carried === null ? t('settings.feed.none') : t('settings.feed.carried', { feed: carried }),
    dirty ? t('settings.feed.saveFirst') : null,
  ]);
  return (
    <Section
      look="beside"
      title={t('common.updates')}
      aside={updater !== null && <UpdateButtons updater={updater} action={action} />}
    >
      <p role="status">
        {updater !== null
          ? updaterSentence(updater)
          : statusError === null
            ? t('common.loading')
            : t('settings.updater.statusFailed', { error: statusError })}
      </p>
      {action.error !== null && <Notice tone="error">{action.error}</Notice>}
      <Check checked={checkOnLaunch} help={t('settings.updater.onLaunch.help')} onChange={onCheckOnLaunch}>
        {t('settings.updater.onLaunch.label')}
      </Check>
      <Field label={t('settings.feed.label')} help={help} error={refusal}>
        {(control) => (
          <TextInput
            {...control}
            type="url"
            className="settings__address"
            data-verbatim=""
            spellCheck={false}
            value={draftFeed ?? ''}
            placeholder={carried ?? EXAMPLE_FEED}
            onChange={({ target }) => onFeed(target.value.trim() || null)}
          />
        )}
      </Field>
      <p className="help">{t('settings.updater.privacy')}</p>
    </Section>
  );
}

/**
 * `state` has one value at a time, so at most one main button, download or install, stands before
 * the check button.
 */
function UpdateButtons({ updater, action }: { updater: UpdaterStatus; action: Action }) {
  const { state, available } = updater;
  // Applies to the check button alone. The main buttons look only at `busy`, as each is drawn in
  // just one state. After 'error' or 'up-to-date' a new check is possible.
  const waits = action.busy || state === 'disabled' || state === 'checking' || state === 'downloading';
  return (
    <>
      {state === 'available' && (
        <Button look="main" disabled={action.busy} onClick={() => action.run(orvane().updater.download)}>
          {/* Without a version the button only says "Download". */}
          {t('settings.updater.download', { version: available?.version ?? '' })}
        </Button>
      )}
      {state === 'downloaded' && (
        <Button look="main" disabled={action.busy} onClick={() => action.run(orvane().updater.install)}>
          {t('settings.updater.install')}
        </Button>
      )}
      <Button disabled={waits} onClick={() => action.run(orvane().updater.check)}>
        {t('settings.checkNow')}
      </Button>
    </>
  );
}
