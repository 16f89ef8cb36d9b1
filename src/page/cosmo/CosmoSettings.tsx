// The Cosmo Gate part of the settings: each choice is stored at once, and all that is kept can be erased.
import {
  type CosmoHealth,
  type CosmoSettings,
  type CosmoSettingsPatch,
  type FrameRetention,
  RETENTION_BOUNDS,
} from '@orvane/shared';
import { useState } from 'react';
import { Chip } from '../kit/Chip.tsx';
import { Button, Check } from '../kit/controls.tsx';
import { Fold } from '../kit/Fold.tsx';
import { formatInteger } from '../kit/formatters.ts';
import { KeepChoice, type KeepKind, type NumberedKind } from '../kit/KeepChoice.tsx';
import { Facts, Notice, Section } from '../kit/layout.tsx';
import { t } from '../kit/messages.tsx';
import { orvane, useAsync, useIpcEvent } from '../kit/requests.ts';
import { term } from '../kit/terms.ts';
import { useAction } from '../kit/use-action.ts';
import { UnavailableNotice } from './pieces.tsx';
import './CosmoSettings.css';

/** The placeholders of the two number fields. */
const SUGGESTED = { 'keep-days': '90', 'keep-count': '200' } as const;
const FAILED = { save: 'cosmo.settings.saveFailed', erase: 'cosmo.erase.failed' } as const;

interface CosmoSettingsSectionProps {
  onSaved(text: string): void;
  /** Called after each saved change, so that the rail shows or hides the Cosmo Gate section at once. */
  onSection(enabled: boolean): void;
}

export function CosmoSettingsSection({ onSaved, onSection }: CosmoSettingsSectionProps) {
  /** Kept apart from `health`, as a choice is shown here before it is saved. */
  const [settings, setSettings] = useState<CosmoSettings | null>(null);
  const {
    data: health,
    error: unread,
    reload,
  } = useAsync(async () => {
    const { cosmo } = orvane();
    const [saved, figures] = await Promise.all([cosmo.settings.get(), cosmo.health()]);
    setSettings(saved);
    return figures;
  }, 'settings-cosmo');
  useIpcEvent('cosmo:changed', reload);
  const { running, error, failed, run } = useAction<keyof typeof FAILED>();
  const erasing = running === 'erase';
  const save = (patch: CosmoSettingsPatch) =>
    run(async () => {
      // A choice is shown at once. If it cannot be saved, `reload` brings back the saved one.
      setSettings((before) => before && { ...before, ...patch });
      const saved = await orvane().cosmo.settings.set(patch).finally(reload);
      onSection(saved.sectionEnabled);
    }, 'save');

  /** The failure of one request, to be shown beside its controls. */
  const failure = (name: keyof typeof FAILED) =>
    failed === name && error !== null && <Notice tone="error">{t(FAILED[name], { error })}</Notice>;

  const open = health?.available === true && settings !== null;
  // Players who have not switched anything on yet are told that the Cosmo Gate section is a preview.
  const untouched = open && !settings.sectionEnabled && !settings.recording;
  return (
    <Section
      look="beside"
      title={term('SI_COSMO_GATE')}
      aside={untouched && <Chip tone="hold">{t('cosmo.settings.preview')}</Chip>}
    >
      <p className="mute">{t('cosmo.settings.intro')}</p>
      {unread !== null && <Notice tone="error">{t('cosmo.loadFailed', { error: unread })}</Notice>}
      {health !== null && <UnavailableNotice health={health} />}
      {open && (
        <>
          <Check
            checked={settings.sectionEnabled}
            disabled={erasing}
            help={t('cosmo.settings.section.help')}
            onChange={(sectionEnabled) => save({ sectionEnabled })}
          >
            {t('cosmo.settings.section.label')}
          </Check>
          <Check
            checked={settings.recording}
            disabled={erasing}
            help={t('cosmo.settings.recording.help')}
            onChange={(recording) => save({ recording })}
          >
            {t('cosmo.settings.recording.label')}
          </Check>
          <Retention
            retention={settings.retention}
            disabled={erasing}
            onSave={(retention) => save({ retention })}
          />
          {failure('save')}
          <p>{keptText(health)}</p>
          <HealthFacts health={health} />
        </>
      )}
      {/* Also offered if the records cannot be opened: erasing them is the way to start again. */}
      {health !== null && (
        <Erase busy={erasing} run={(request) => run(request, 'erase')} onErased={onSaved} />
      )}
      {failure('erase')}
    </Section>
  );
}

interface RetentionProps {
  retention: FrameRetention;
  disabled: boolean;
  onSave(retention: FrameRetention): void;
}

/** Saving a number deletes older frames at once and for good, so it waits until the focus leaves the whole choice. */
function Retention({ retention, disabled, onSave }: RetentionProps) {
  /** The choice that is not saved yet. */
  const [draft, setDraft] = useState<{ kind: NumberedKind; number: number | null } | null>(null);
  const savedNumber = (kind: NumberedKind) => (kind === retention.kind ? numberOf(retention) : null);

  function choose(kind: KeepKind) {
    setDraft(kind === 'keep-all' || kind === retention.kind ? null : { kind, number: null });
    if (kind === 'keep-all') onSave({ kind });
  }
  function finish() {
    if (draft === null || draft.number === null) return;
    const { kind } = draft;
    const { min, max } = RETENTION_BOUNDS[kind];
    const number = Math.round(draft.number);
    const isNew = number >= min && number <= max && number !== savedNumber(kind);
    // A number out of bounds is dropped, and the field shows the saved one again.
    setDraft(isNew || kind === retention.kind ? null : { kind, number: null });
    if (isNew) onSave(kind === 'keep-days' ? { kind, days: number } : { kind, count: number });
  }
  const number = (kind: NumberedKind, name: 'days' | 'count') => ({
    label: t(`cosmo.settings.retention.${name}`),
    bounds: RETENTION_BOUNDS[kind],
    placeholder: SUGGESTED[kind],
    value: draft?.kind === kind ? draft.number : savedNumber(kind),
  });
  return (
    <div className="cosmo-retention">
      <h3>{t('cosmo.settings.retention.title')}</h3>
      <KeepChoice
        label={t('cosmo.settings.retention.title')}
        selected={draft?.kind ?? retention.kind}
        words={(kind) => ({ label: t(`cosmo.settings.retention.${kind}`) })}
        numbers={{ 'keep-days': number('keep-days', 'days'), 'keep-count': number('keep-count', 'count') }}
        disabled={disabled}
        onSelect={choose}
        onNumber={(kind, value) => setDraft({ kind, number: value })}
        onLeave={finish}
      />
      <p className="help">{t('cosmo.settings.retention.help')}</p>
    </div>
  );
}

function numberOf(retention: FrameRetention): number | null {
  if (retention.kind === 'keep-all') return null;
  return retention.kind === 'keep-days' ? retention.days : retention.count;
}

function keptText({ attempts, notRecorded }: CosmoHealth): string {
  return notRecorded > 0
    ? t('cosmo.settings.healthNotRecorded', { attempts, notRecorded })
    : t('cosmo.settings.health', { attempts });
}

function HealthFacts({ health }: { health: CosmoHealth }) {
  const { byStatus } = health;
  return (
    <Fold title={t('cosmo.health.title')}>
      <Facts
        rows={[
          [
            t('cosmo.fact.outcome'),
            t('cosmo.health.status', {
              complete: byStatus.complete,
              unfinished: formatInteger(byStatus.unfinished),
              endOnly: formatInteger(byStatus['end-only']),
            }),
          ],
          [t('cosmo.capture.undecodable'), formatInteger(health.undecodableFrames)],
          [t('cosmo.health.checks'), formatInteger(health.checksFailing)],
          [t('cosmo.health.truncated'), formatInteger(health.truncated)],
          [t('cosmo.health.conflicts'), formatInteger(health.conflicts)],
          [t('cosmo.health.framesPruned'), formatInteger(health.framesPruned)],
        ]}
      />
    </Fold>
  );
}

/** Scrolls to the buttons, as the question above them may have pushed them out of sight. */
function showAtOnce(button: HTMLElement | null): void {
  button?.scrollIntoView({ block: 'nearest' });
}

interface EraseProps {
  busy: boolean;
  run(request: () => Promise<void>): void;
  onErased(text: string): void;
}

function Erase({ busy, run, onErased }: EraseProps) {
  /** The answer to the first press. Only a second press, which sends it back, erases anything. */
  const [token, setToken] = useState<string | null>(null);
  const erase = () =>
    run(async () => {
      const answer = await orvane().cosmo.erase({ scope: 'all', ...(token !== null && { token }) });
      if (answer.state === 'confirm') return setToken(answer.token);
      setToken(null);
      // `attempts` is null if the records could not be opened to count them.
      const { attempts } = answer;
      onErased(attempts === null ? t('cosmo.erase.doneUnknown') : t('cosmo.erase.done', { n: attempts }));
    });
  return (
    <>
      <p className="help">{t('cosmo.erase.help')}</p>
      {token !== null && <Notice tone="warn">{t('cosmo.erase.confirm')}</Notice>}
      <div className="cosmo-erase">
        <Button
          look={token === null ? 'plain' : 'danger'}
          disabled={busy}
          data-action="cosmo-erase"
          onClick={erase}
        >
          {t(token === null ? 'cosmo.erase.label' : 'cosmo.erase.confirmLabel')}
        </Button>
        {token !== null && (
          <Button ref={showAtOnce} disabled={busy} onClick={() => setToken(null)}>
            {t('cosmo.erase.cancel')}
          </Button>
        )}
      </div>
    </>
  );
}
