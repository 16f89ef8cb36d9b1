// For how long the evidence of matches is kept.
import { type RetentionPolicy, SETTINGS_BOUNDS } from '@orvane/shared';
import { useState } from 'react';
import { Field, Radios, TextInput } from '../kit/controls.tsx';
import { Section } from '../kit/layout.tsx';
import { t } from '../kit/messages.tsx';

const MODES = ['keep-all', 'keep-days', 'keep-count'] as const;
const { retentionDays, retentionCount } = SETTINGS_BOUNDS;

interface RetentionSectionProps {
  policy: RetentionPolicy;
  onEdit(policy: RetentionPolicy): void;
  /** The number that was refused, and why. */
  refused: 'days' | 'count' | null;
  refusal: string | null;
}

export function RetentionSection({ policy, onEdit, refused, refusal }: RetentionSectionProps) {
  const { days, count } = policy;
  const error = (name: typeof refused) => (refused === name ? refusal : null);
  // A number is refused whatever the mode, and the player has to find it.
  const isShown = (mode: RetentionPolicy['mode']) => policy.mode === mode || mode === `keep-${refused}`;
  const numbers = {
    'keep-all': undefined,
    'keep-days': (
      <NumberField
        label={t('settings.retention.days')}
        value={days}
        bounds={retentionDays}
        error={error('days')}
        onChange={(value) => onEdit({ ...policy, days: value })}
      />
    ),
    'keep-count': (
      <NumberField
        label={t('settings.retention.count')}
        value={count}
        bounds={retentionCount}
        error={error('count')}
        onChange={(value) => onEdit({ ...policy, count: value })}
      />
    ),
  };
  return (
    <Section look="beside" title={t('settings.retention.title')}>
      <Radios
        label={t('settings.retention.title')}
        selected={policy.mode}
        onSelect={(mode) => onEdit({ ...policy, mode })}
        options={MODES.map((mode) => ({
          value: mode,
          label: t(`settings.retention.${mode}.label`),
          help: t(`settings.retention.${mode}.help`),
          more: isShown(mode) ? numbers[mode] : undefined,
        }))}
      />
      <p className="help">{t('settings.retention.rules')}</p>
    </Section>
  );
}

interface NumberFieldProps {
  label: string;
  value: number;
  bounds: { min: number; max: number };
  error: string | null;
  onChange(value: number): void;
}

/** Keeps the text as it is typed; an empty field counts as 0. */
function NumberField({ label, value, bounds, error, onChange }: NumberFieldProps) {
  const [text, setText] = useState(String(value));
  return (
    <Field label={label} inline error={error}>
      {(control) => (
        <TextInput
          {...control}
          {...bounds}
          type="number"
          value={Number(text) === value ? text : String(value)}
          onChange={({ target }) => {
            setText(target.value);
            onChange(Number(target.value));
          }}
        />
      )}
    </Field>
  );
}
