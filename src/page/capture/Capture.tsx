// The live capture: its state, its adapter and what stands in its way.
import type { CaptureInterface, CaptureStatus } from '@orvane/shared';
import { useState } from 'react';
import { Button, Field, Select } from '../kit/controls.tsx';
import { adapterText, isCapturing, shownCaptureState } from '../kit/labels.ts';
import { Notice, ScreenHeader, Section } from '../kit/layout.tsx';
import { t } from '../kit/messages.tsx';
import { orvane, useAsync } from '../kit/requests.ts';
import { useAction } from '../kit/use-action.ts';
import { CaptureNow } from './CaptureNow.tsx';
import { adviceNode, Preflight } from './Preflight.tsx';
import './Capture.css';

interface CaptureScreenProps {
  capture: CaptureStatus | null;
}

/** The value of the option with which Orvane finds the adapter by itself. */
const AUTO = 'auto';

export function CaptureScreen({ capture }: CaptureScreenProps) {
  const preflight = useAsync(() => orvane().capture.preflight(), 'preflight');
  // Asked again when the capture changes its adapter, which may be a new one that is not in the list.
  const adapters = useAsync(() => orvane().capture.interfaces(), `interfaces beside ${capture?.interfaceId}`);
  const settings = useAsync(() => orvane().settings.get(), 'capture-settings');
  const [choice, setChoice] = useState(AUTO);
  const { busy, running: pending, error, run } = useAction<'start' | 'stop'>();
  const state = capture?.state ?? null;
  const running = isCapturing(capture);
  const checks = preflight.data;
  // If a check failed, its advice also explains why there are no adapters to list.
  const mayList = checks === null ? !preflight.loading : checks.ok;

  /** Runs the checks again and lists the adapters again, as the player may have installed what was missing. */
  function check() {
    preflight.reload();
    adapters.reload();
  }

  const start = () =>
    run(async () => {
      const started = await orvane().capture.start(choice === AUTO ? undefined : choice);
      if (started.lastError !== null) check();
    }, 'start');
  const stop = () => run(() => orvane().capture.stop(), 'stop');

  return (
    <>
      <ScreenHeader
        title={t('common.screen.capture')}
        aside={
          running ? (
            <Button look="danger" disabled={pending === 'stop'} onClick={stop}>
              {t('capture.stop')}
            </Button>
          ) : (
            <Button
              look="main"
              disabled={busy || state === 'stopping' || checks?.ok === false}
              onClick={start}
            >
              {t('capture.start')}
            </Button>
          )
        }
      >
        {t('capture.intro')}
      </ScreenHeader>
      {error !== null && <Notice tone="error">{error}</Notice>}
      {capture?.lastError && <Notice tone="error">{adviceNode(capture.lastError)}</Notice>}
      <CaptureNow capture={capture} />
      <Section title={t('common.adapter')}>
        <Adapter
          listed={adapters.data ?? []}
          fromSettings={settings.data?.interfaceOverride ?? null}
          inUse={running ? (capture?.interfaceId ?? null) : null}
          running={running}
          choice={choice}
          onChoose={setChoice}
        />
        {adapters.error !== null && mayList && (
          <p className="tone" data-tone="defeat">
            {t('capture.adapter.listFailed', { error: adapters.error })}
          </p>
        )}
        {state === 'starting' && capture?.interfaceId === null && <p>{t('capture.adapter.choosing')}</p>}
        {capture !== null && shownCaptureState(capture) === 'listening' && (
          <p>{t('capture.adapter.silent')}</p>
        )}
      </Section>
      <Preflight preflight={{ ...preflight, reload: check }} told={capture?.lastError?.text ?? ''} />
    </>
  );
}

interface AdapterProps {
  listed: readonly CaptureInterface[];
  /** The ids of the adapter that is set in Settings and of the one that the running capture uses. */
  fromSettings: string | null;
  inUse: string | null;
  running: boolean;
  choice: string;
  onChoose(id: string): void;
}

function Adapter({ listed, fromSettings, inUse, running, choice, onChoose }: AdapterProps) {
  // Settings keep the adapter's id, so the help shows the id and not the name.
  const help =
    fromSettings === null
      ? t('capture.adapter.automaticHelp')
      : t('capture.adapter.settingsHelp', { adapter: fromSettings });
  return (
    <Field label={t('capture.adapter.which')} help={help}>
      {(control) => (
        <Select
          {...control}
          value={inUse ?? choice}
          disabled={running}
          onChange={({ target }) => onChoose(target.value)}
        >
          <option value={AUTO}>{automaticText(listed, fromSettings)}</option>
          {listed.map((adapter) =>
            adapter.isDefaultRoute ? (
              <option key={adapter.id} value={adapter.id}>
                {t('capture.adapter.defaultRoute', { adapter: adapterText(adapter) })}
              </option>
            ) : (
              <option key={adapter.id} value={adapter.id} data-verbatim="">
                {adapterText(adapter)}
              </option>
            ),
          )}
          {inUse !== null && !listed.some(({ id }) => id === inUse) && (
            <option value={inUse} data-verbatim="">
              {inUse}
            </option>
          )}
        </Select>
      )}
    </Field>
  );
}

function automaticText(listed: readonly CaptureInterface[], fromSettings: string | null): string {
  if (fromSettings !== null) {
    const adapter = listed.find(({ id }) => id === fromSettings);
    return t('capture.adapter.fromSettings', { adapter: adapter ? adapterText(adapter) : fromSettings });
  }
  const suggested = listed.find((adapter) => adapter.suggested);
  if (suggested === undefined) return t('common.chooseAutomatically');
  return t('capture.adapter.automaticWith', { adapter: adapterText(suggested) });
}
