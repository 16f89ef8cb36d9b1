// The Cosmo Gate part of the settings: each choice is stored at once, and all that is kept can be erased.
import type { CosmoHealth, CosmoSettings, CosmoSettingsPatch, FrameRetention } from '@orvane/shared';
import { type FocusEvent, useState } from 'react';
import { Button, Check, Field, Radios, TextInput } from '../kit/controls.tsx';
import { Fold } from '../kit/Fold.tsx';
import { Chip } from '../kit/figures.tsx';
import { formatInteger } from '../kit/formatters.ts';
import { Facts, Notice, Section } from '../kit/layout.tsx';
import { t } from '../kit/messages.tsx';
import { orvane, useAsync, useIpcEvent } from '../kit/requests.ts';
import { term } from '../kit/terms.ts';
import { useAction } from '../kit/use-action.ts';
import { UnavailableNotice } from './pieces.tsx';
import './CosmoSettings.css';

interface CosmoSettingsSectionProps {
  onSaved(text: string): void;
  /** Told after each change whether the Cosmo Gate pages are shown. */
  onSection(enabled: boolean): void;
}

type Kind = FrameRetention['kind'];
type NumberKind = Exclude<Kind, 'keep-all'>;

const KINDS: readonly Kind[] = ['keep-all', 'keep-days', 'keep-count'];
const RETENTION_BOUNDS = {
  'keep-days': { min: 1, max: 3650 },
  'keep-count': { min: 1, max: 1_000_000 },
} as const;
const SUGGESTED = { 'keep-days': 90, 'keep-count': 200 } as const;
const FAILED = { save: 'cosmo.settings.saveFailed', erase: 'cosmo.erase.failed' } as const;

export function CosmoSettingsSection({ onSaved, onSection }: CosmoSettingsSectionProps) {
  const {
    data,
    error: unread,
    reload,
  } = useAsync(async () => {
    const { cosmo } = orvane();
    const [settings, health] = await Promise.all([cosmo.settings.get(), cosmo.health()]);
    return { settings, health };
  }, 'settings-cosmo');
  useIpcEvent('cosmo:changed', reload);
  const { busy, error, failed, run } = useAction<keyof typeof FAILED>();
  const save = (patch: CosmoSettingsPatch) =>
    run(async () => {
      onSection((await orvane().cosmo.settings.set(patch)).sectionEnabled);
      reload();
    }, 'save');

  const open = data?.health.available === true;
  const untouched = open && !data.settings.sectionEnabled && !data.settings.recording;
  return (
    <Section
      look="beside"
      title={term('SI_COSMO_GATE')}
      aside={untouched && <Chip tone="hold">{t('cosmo.settings.preview')}</Chip>}
    >
      <p className="mute">{t('cosmo.settings.intro')}</p>
      {unread !== null && <Notice tone="error">{t('cosmo.loadFailed', { error: unread })}</Notice>}
      {data !== null && <UnavailableNotice health={data.health} />}
      {open && (
        <>
          <Check
            checked={data.settings.sectionEnabled}
            disabled={busy}
            help={t('cosmo.settings.section.help')}
            onChange={(sectionEnabled) => save({ sectionEnabled })}
          >
            {t('cosmo.settings.section.label')}
          </Check>
          <Check
            checked={data.settings.recording}
            disabled={busy}
            help={t('cosmo.settings.recording.help')}
            onChange={(recording) => save({ recording })}
          >
            {t('cosmo.settings.recording.label')}
          </Check>
          <Retention settings={data.settings} busy={busy} onSave={(retention) => save({ retention })} />
          <p>{keptText(data.health)}</p>
          <HealthFacts health={data.health} />
        </>
      )}
      {data !== null && (
        <Erase
          busy={busy}
          run={(request) => run(request, 'erase')}
          onErased={(text) => {
            onSaved(text);
            reload();
          }}
        />
      )}
      {failed !== null && error !== null && <Notice tone="error">{t(FAILED[failed], { error })}</Notice>}
    </Section>
  );
}

interface RetentionProps {
  settings: CosmoSettings;
  busy: boolean;
  onSave(retention: FrameRetention): void;
}

function Retention({ settings: { retention }, busy, onSave }: RetentionProps) {
  /** A kind that was chosen and still lacks its number. */
  const [staged, setStaged] = useState<NumberKind | null>(null);
  const kind = staged ?? retention.kind;

  function choose(chosen: Kind) {
    setStaged(chosen === 'keep-all' || chosen === retention.kind ? null : chosen);
    if (chosen === 'keep-all') onSave({ kind: 'keep-all' });
  }
  function keep(of: NumberKind, number: number) {
    setStaged(null);
    onSave(of === 'keep-days' ? { kind: of, days: number } : { kind: of, count: number });
  }
  const stored =
    retention.kind === 'keep-days'
      ? retention.days
      : retention.kind === 'keep-count'
        ? retention.count
        : null;
  return (
    <div className="cosmo-retention">
      <h3>{t('cosmo.settings.retention.title')}</h3>
      <Radios
        label={t('cosmo.settings.retention.title')}
        selected={kind}
        disabled={busy}
        onSelect={choose}
        options={KINDS.map((value) => ({
          value,
          label: t(`cosmo.settings.retention.${value}`),
          more: value === kind && value !== 'keep-all' && (
            <RetentionNumber
              key={staged ?? 'stored'}
              kind={value}
              stored={staged === null ? stored : null}
              busy={busy}
              onKeep={(number) => keep(value, number)}
            />
          ),
        }))}
      />
      <p className="help">{t('cosmo.settings.retention.help')}</p>
    </div>
  );
}

interface RetentionNumberProps {
  kind: NumberKind;
  stored: number | null;
  busy: boolean;
  onKeep(number: number): void;
}

/** Frames past the number go at once and for good, so it counts only when the player has finished typing it. */
function RetentionNumber({ kind, stored, busy, onKeep }: RetentionNumberProps) {
  const bounds = RETENTION_BOUNDS[kind];
  function finish({ currentTarget: field }: FocusEvent<HTMLInputElement>) {
    // The window lost the focus, not the field: "3" may be on its way to "30".
    if (document.activeElement === field) return;
    const number = Math.round(Number(field.value));
    if (!(number >= bounds.min && number <= bounds.max) || number === stored) return;
    onKeep(number);
  }
  return (
    <Field
      inline
      label={t(kind === 'keep-days' ? 'cosmo.settings.retention.days' : 'cosmo.settings.retention.count')}
    >
      {(control) => (
        <TextInput
          {...control}
          {...bounds}
          type="number"
          disabled={busy}
          defaultValue={stored ?? ''}
          placeholder={String(SUGGESTED[kind])}
          onBlur={finish}
        />
      )}
    </Field>
  );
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

interface EraseProps {
  busy: boolean;
  run(request: () => Promise<void>): void;
  onErased(text: string): void;
}

function Erase({ busy, run, onErased }: EraseProps) {
  const [token, setToken] = useState<string | null>(null);
  const erase = () =>
    run(async () => {
      const answer = await orvane().cosmo.erase({ scope: 'all', ...(token !== null && { token }) });
      if (answer.state === 'confirm') return setToken(answer.token);
      setToken(null);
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
          <Button disabled={busy} onClick={() => setToken(null)}>
            {t('cosmo.erase.cancel')}
          </Button>
        )}
      </div>
    </>
  );
}
