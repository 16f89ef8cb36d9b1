// Where match data leaves this computer: by upload while sharing is on, or as a file that the player sends.
import type { ExportCancelled, ExportResult, ShareLog, SharePreview } from '@orvane/shared';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { Button, Check } from '../kit/controls.tsx';
import { Loading } from '../kit/Ghost.tsx';
import { Notice, ScreenHeader, Section } from '../kit/layout.tsx';
import { englishNode, rich, t } from '../kit/messages.tsx';
import { errorMessage, orvane, useAsync, useIpcEvent } from '../kit/requests.ts';
import { useAction } from '../kit/use-action.ts';
import { ConsentText } from './Contents.tsx';
import { ExportOutcome } from './ExportOutcome.tsx';
import { exportedToast, exportSentence, invalidError } from './export-words.ts';
import { ShareLogTable } from './ShareLogTable.tsx';
import { UploadSection } from './UploadSection.tsx';
import './Share.css';

interface ShareScreenProps {
  onExported(text: string): void;
}

/** Each of the two as `useAsync` would give it: the answer, or the error in the player's language. */
interface SharePage {
  preview: SharePreview | null;
  previewError: string | null;
  log: ShareLog | null;
  logError: string | null;
}

/** Loads the preview and the log, which appear together. If one fails, the other is still shown. */
async function loadSharePage(): Promise<SharePage> {
  const { share } = orvane();
  const [preview, log] = await Promise.allSettled([share.preview(), share.log()]);
  return {
    preview: preview.status === 'fulfilled' ? preview.value : null,
    previewError: preview.status === 'rejected' ? errorMessage(preview.reason) : null,
    log: log.status === 'fulfilled' ? log.value : null,
    logError: log.status === 'rejected' ? errorMessage(log.reason) : null,
  };
}

export function ShareScreen({ onExported }: ShareScreenProps) {
  const { data, error, reload } = useAsync(loadSharePage, 'share');
  useIpcEvent('matches:changed', reload);
  const [agreed, setAgreed] = useState(false);
  const { busy: exporting, error: exportError, run } = useAction();
  const [outcome, setOutcome] = useState<ExportResult | null>(null);
  const preview = data?.preview ?? null;
  // A preliminary answer has no counts yet. The next answer comes when all matches are read.
  useEffect(() => {
    if (preview?.preliminary) reload();
  }, [preview, reload]);
  const ready = !exporting && preview !== null && !preview.preliminary;
  const agreement = useRef<HTMLDivElement>(null);
  const notices = useRef<HTMLDivElement>(null);
  const failure = exportError ?? outcome?.stopped ?? null;
  // The player may have pressed the button far below, where the notice of the failure is out of sight.
  useEffect(() => {
    if (failure !== null) notices.current?.scrollIntoView({ block: 'nearest' });
  }, [failure]);

  /** Exports matches. If the player has not agreed yet, it moves the focus to the box for that instead. */
  const exportWith = (request: () => Promise<ExportResult | ExportCancelled>) => {
    if (!agreed) return agreement.current?.querySelector('input')?.focus();
    run(async () => {
      try {
        const result = await request();
        if (result.cancelled) return;
        setOutcome(result);
        if (result.stopped === undefined) onExported(exportedToast(result));
      } catch (cause) {
        setOutcome(null);
        reload();
        throw cause;
      }
      reload();
    });
  };

  return (
    <div className="share">
      <ScreenHeader
        title={t('common.screen.share')}
        aside={
          <Button
            look="main"
            disabled={!ready || preview.newOrChanged === 0}
            onClick={() => exportWith(() => orvane().share.exportBundle())}
          >
            {t(exporting ? 'share.export.exporting' : 'share.export.bundle')}
          </Button>
        }
      >
        {t('share.header')}
      </ScreenHeader>
      <div className="share__notices" ref={notices}>
        {error !== null && <Notice tone="error">{t('share.page.unread', { error })}</Notice>}
        {exportError !== null && (
          <Notice tone="error">{t('share.export.failed', { error: exportError })}</Notice>
        )}
        {outcome !== null && <ExportOutcome result={outcome} />}
      </div>
      <UploadSection onRecorded={reload}>
        {data === null && error === null && <Loading />}
        {data !== null && (
          <ShareSections
            page={data}
            agreement={
              <div className="share__agreement" ref={agreement}>
                <Check checked={agreed} onChange={setAgreed}>
                  {t('share.export.agree')}
                </Check>
              </div>
            }
            everything={
              <Button
                disabled={!ready || preview.qualifying === 0}
                onClick={() => exportWith(() => orvane().share.exportBundle({ everything: true }))}
              >
                {t('share.export.everything')}
              </Button>
            }
          />
        )}
      </UploadSection>
    </div>
  );
}

interface ShareSectionsProps {
  page: SharePage;
  /** The box with which the player agrees to the export. */
  agreement: ReactNode;
  /** The button that exports all matches again. */
  everything: ReactNode;
}

function ShareSections({ page, agreement, everything }: ShareSectionsProps) {
  const { preview, previewError, log, logError } = page;
  const invalid = preview === null ? null : invalidError(preview);
  return (
    <>
      {previewError !== null && (
        <Notice tone="error">{t('share.export.previewUnread', { error: previewError })}</Notice>
      )}
      {preview !== null && (
        <>
          <Section look="beside" title={t('share.contents.title')}>
            <ConsentText preview={preview} />
          </Section>
          <Section look="beside" title={t('share.export.title')}>
            {preview.preliminary ? <Loading /> : <p>{exportSentence(preview)}</p>}
            {invalid !== null && <p>{rich('share.export.invalid', { check: englishNode(invalid) })}</p>}
            {agreement}
            <p className="help">{t('share.export.everything.help')}</p>
            <div>{everything}</div>
          </Section>
        </>
      )}
      <Section title={t('share.log.title')}>
        {/* `logError` may be an empty text. */}
        {log === null ? (
          <Notice tone="error">
            {t('share.log.unread', { error: logError || t('share.log.unknownError') })}
          </Notice>
        ) : (
          <ShareLogTable entries={log.entries} />
        )}
      </Section>
    </>
  );
}
