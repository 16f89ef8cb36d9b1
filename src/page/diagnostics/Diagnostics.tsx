// What the application knows about itself, for when something does not work.
import type { DiagnosticsSnapshot, DriftStatus } from '@orvane/shared';
import { Button } from '../kit/controls.tsx';
import { formatBytes } from '../kit/formatters.ts';
import { Loading } from '../kit/Ghost.tsx';
import { Facts, Notice, ScreenHeader, Section } from '../kit/layout.tsx';
import { englishNode, t } from '../kit/messages.tsx';
import { orvane, useAsync } from '../kit/requests.ts';
import { useAction } from '../kit/use-action.ts';
import { DriftBanner } from './DriftBanner.tsx';
import { buildFacts, catalogFacts, storeFacts, updateFacts } from './facts.tsx';
import './Diagnostics.css';

/**
 * The props carry only what changes while the screen is open or leaves it. The snapshot itself is
 * fetched inside, so the caller never holds it.
 */
interface DiagnosticsScreenProps {
  /** Kept up to date by events, which the snapshot is not. As long as it is null, the snapshot's is shown. */
  drift: DriftStatus | null;
  /**
   * Gets a finished, translated sentence and not the copied data, so the caller only has to show
   * it.
   */
  onCopied(text: string): void;
}

/**
 * Data, load error and copy error are tested separately, so a snapshot that is there stays drawn
 * beside either error. The grey loading state needs both data and error to be null; without the
 * second test a failed first load would look as if it still ran.
 */
export function DiagnosticsScreen({ drift, onCopied }: DiagnosticsScreenProps) {
  const { data, error, loading, reload } = useAsync(() => orvane().diagnostics.get(), 'diagnostics');
  const copying = useAction();
  const copy = () =>
    copying.run(async () => {
      // The copy is requested from the bridge without handing over the drawn snapshot, so `bytes`
      // is the size that the bridge reports and not one worked out from the screen. A rejection
      // skips `onCopied` and shows up as `copying.error` in the notices.
      const { copied, bytes } = await orvane().diagnostics.copy();
      // Today `copied` is always true, as a failed copy is an error.
      onCopied(copied ? t('diagnostics.copied', { size: formatBytes(bytes) }) : t('diagnostics.notCopied'));
    });

  return (
    <>
      <ScreenHeader
        title={t('common.screen.diagnostics')}
        aside={
          <>
            <Button disabled={loading} onClick={reload}>
              {t('diagnostics.refresh')}
            </Button>
            <Button look="main" disabled={copying.busy || data === null} onClick={copy}>
              {t('diagnostics.copy')}
            </Button>
          </>
        }
      >
        {t('diagnostics.intro')}
      </ScreenHeader>
      <div className="diagnostics__notices">
        <Drift drift={drift ?? data?.drift ?? null} />
        {copying.error !== null && (
          <Notice tone="error">{t('diagnostics.copyFailed', { error: copying.error })}</Notice>
        )}
        {error !== null && <Notice tone="error">{t('diagnostics.loadFailed', { error })}</Notice>}
      </div>
      {data === null && error === null && <Loading />}
      {data !== null && <Snapshot snapshot={data} />}
    </>
  );
}

/**
 * Tells three cases apart: null, where nothing is known yet and nothing is drawn; active drift;
 * and drift known to be absent, which is worth a line of its own on this screen.
 */
function Drift({ drift }: { drift: DriftStatus | null }) {
  if (drift === null) return null;
  // `DriftBanner` draws nothing for inactive drift, so the reassuring notice has to be chosen
  // here.
  return drift.active ? (
    <DriftBanner drift={drift} />
  ) : (
    <Notice tone="info">{t('diagnostics.noDrift')}</Notice>
  );
}

/**
 * Mounted only once data is there, so no section has to deal with a missing snapshot. Parts that
 * can be absent within it, such as the catalog or the log lines, are handled one by one.
 */
function Snapshot({ snapshot }: { snapshot: DiagnosticsSnapshot }) {
  const { catalog, updater, logTail } = snapshot;
  return (
    <div className="diagnostics">
      <Section look="beside" title={t('diagnostics.build.title')}>
        <Facts rows={buildFacts(snapshot)} />
      </Section>
      <Section look="beside" title={t('diagnostics.catalog.title')}>
        {catalog.present ? <Facts rows={catalogFacts(catalog)} /> : <p>{t('diagnostics.catalog.absent')}</p>}
      </Section>
      <Section look="beside" title={t('common.updates')}>
        <Facts rows={updateFacts(updater)} />
      </Section>
      <Section look="beside" title={t('diagnostics.store.title')}>
        <Facts rows={storeFacts(snapshot)} />
      </Section>
      <Section title={t('diagnostics.log.title')}>
        {logTail.length === 0 ? (
          <p className="mute">{t('diagnostics.log.empty')}</p>
        ) : (
          // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reached by keyboard
          <pre className="diagnostics__log code" tabIndex={0}>
            {englishNode(logTail.join('\n'))}
          </pre>
        )}
      </Section>
    </div>
  );
}
