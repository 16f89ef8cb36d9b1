// Newer game data: which pack is in use, and whether to look for another.
import type { CatalogPackStatus } from '@orvane/shared';
import { Button, Check } from '../kit/controls.tsx';
import { Notice, Section } from '../kit/layout.tsx';
import { t } from '../kit/messages.tsx';
import { orvane } from '../kit/requests.ts';
import { useAction } from '../kit/use-action.ts';
import { catalogPackSentence } from './update-words.ts';

interface GameDataSectionProps {
  /**
   * Null until a first status is known. The check button is left out then, and `statusError`
   * chooses between the loading text and the failure text.
   */
  status: CatalogPackStatus | null;
  /**
   * Read only while `status` is null, so a status pushed after a failed first request takes the
   * place of the failure text.
   */
  statusError: string | null;
  checkOnLaunch: boolean;
  /**
   * Edits the draft of the settings form, so the choice is stored only with Save. The check button
   * acts at once.
   */
  onCheckOnLaunch(on: boolean): void;
}

export function GameDataSection({
  status,
  statusError,
  checkOnLaunch,
  onCheckOnLaunch,
}: GameDataSectionProps) {
  const action = useAction();
  // `busy` covers the request made from here, `checking` a check that the status itself reports.
  const waits = action.busy || status?.state === 'unavailable' || status?.state === 'checking';
  return (
    <Section
      look="beside"
      title={t('settings.pack.title')}
      aside={
        status !== null && (
          <Button disabled={waits} onClick={() => action.run(orvane().catalogPack.check)}>
            {t('settings.checkNow')}
          </Button>
        )
      }
    >
      <p role="status">
        {status !== null
          ? catalogPackSentence(status)
          : statusError === null
            ? t('common.loading')
            : t('settings.pack.statusFailed', { error: statusError })}
      </p>
      {action.error !== null && <Notice tone="error">{action.error}</Notice>}
      <Check checked={checkOnLaunch} help={t('settings.pack.onLaunch.help')} onChange={onCheckOnLaunch}>
        {t('settings.pack.onLaunch.label')}
      </Check>
      <p className="help">{t('settings.pack.privacy')}</p>
    </Section>
  );
}
