// Sharing with the intake service: the player's answers, the switch, and what the uploads are doing.
import {
  type Settings,
  type SettingsPatch,
  SHARING_MIN_AGE,
  sharingBlock,
  type UploadStatus,
} from '@orvane/shared';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { Button, Check } from '../kit/controls.tsx';
import { Notice, Section } from '../kit/layout.tsx';
import { t } from '../kit/messages.tsx';
import { orvane, useAsync, useIpcEvent } from '../kit/requests.ts';
import { useAction } from '../kit/use-action.ts';
import { ShareConsent, SharingAnswersFields } from './SharingAnswers.tsx';
import { uploadNowDisabled, uploadSentence, uploadTotals } from './upload-words.ts';

const FAILED = {
  sharing: 'share.sharing.notChanged',
  answers: 'share.region.notChanged',
  upload: 'share.upload.nowFailed',
} as const;

interface UploadSectionProps {
  /** Called when the share log and the preview have to be loaded again. */
  onRecorded(): void;
  /** The rest of the screen. It is drawn together with this section, which would push it down otherwise. */
  children: ReactNode;
}

export function UploadSection({ onRecorded, children }: UploadSectionProps) {
  const loaded = useAsync(() => orvane().upload.status(), 'share-upload');
  const settings = useAsync(() => orvane().settings.get(), 'share-settings');
  const [latest, setLatest] = useState<UploadStatus | null>(null);
  useIpcEvent('upload:status', setLatest);
  const [saved, setSaved] = useState<Settings | null>(null);
  const { busy, running, error, failed, run } = useAction<keyof typeof FAILED>();

  const status = latest ?? loaded.data;
  const known = saved ?? settings.data;
  const block = known && sharingBlock(known);
  useNewUploads(status, onRecorded);

  /** Saves an answer, and shows the settings as the main process has stored them. */
  const change = async (patch: SettingsPatch) => setSaved(await orvane().settings.set(patch));
  const uploadNow = () => run(async () => setLatest(await orvane().upload.now()), 'upload');

  // Drawn once both answers are there, as its height depends on them.
  if (loaded.loading || settings.loading) return null;
  const totals = status === null ? null : uploadTotals(status);
  // An upload may take long, and the player can switch sharing off meanwhile.
  const waits = known === null || running === 'sharing' || running === 'answers';
  return (
    <>
      <Section
        look="beside"
        title={t('share.upload.title')}
        aside={
          <Button disabled={uploadNowDisabled(status, busy)} onClick={uploadNow}>
            {t('share.upload.now')}
          </Button>
        }
      >
        <div>
          <p role="status">
            {status === null
              ? t('share.upload.statusUnread', { error: loaded.error ?? '' })
              : uploadSentence(status)}
          </p>
          {totals !== null && <p className="dim">{totals}</p>}
        </div>
        {failed !== null && error !== null && <Notice tone="error">{t(FAILED[failed], { error })}</Notice>}
        <SharingAnswersFields
          answers={known}
          disabled={waits}
          onChange={(answer) => run(() => change(answer), 'answers')}
        />
        <Check
          checked={known?.shareMatches ?? false}
          disabled={waits || block !== null}
          help={sharingHelp(known === null ? settings.error : null, block)}
          onChange={(shareMatches) => run(() => change({ shareMatches }), 'sharing')}
        >
          {t('share.sharing.label')}
        </Check>
        <ShareConsent />
      </Section>
      {children}
    </>
  );
}

function sharingHelp(unread: string | null, block: string | null): string {
  if (unread !== null) return t('share.sharing.unread', { error: unread });
  return block === null
    ? t('share.sharing.help')
    : t('share.sharing.unavailable', { why: block, age: SHARING_MIN_AGE });
}

/**
 * Calls `onRecorded` after each uploaded bundle, and at the end of uploading and of sharing, as refused and unconfirmed
 * bundles are logged too.
 */
function useNewUploads(status: UploadStatus | null, onRecorded: () => void) {
  const last = useRef<UploadStatus | null>(null);
  useEffect(() => {
    if (status === null) return;
    const before = last.current;
    last.current = status;
    if (before === null) return;
    const hasEnded =
      (before.state === 'uploading' && status.state !== 'uploading') || (before.sharing && !status.sharing);
    if (hasEnded || status.sent.bundles > before.sent.bundles) onRecorded();
  }, [status, onRecorded]);
}
