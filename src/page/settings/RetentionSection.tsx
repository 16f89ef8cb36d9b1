// For how long the evidence of matches is kept.
import { type RetentionPolicy, SETTINGS_BOUNDS } from '@orvane/shared';
import { KeepChoice } from '../kit/KeepChoice.tsx';
import { Section } from '../kit/layout.tsx';
import { t } from '../kit/messages.tsx';

interface RetentionSectionProps {
  policy: RetentionPolicy;
  /**
   * Gets the whole policy, not just the changed part. The handlers below spread the old one first,
   * so switching the mode keeps the numbers typed for the other modes.
   */
  onEdit(policy: RetentionPolicy): void;
  /** Which number could not be saved. `refusal` says why. */
  refused: 'days' | 'count' | null;
  refusal: string | null;
}

export function RetentionSection({ policy, onEdit, refused, refusal }: RetentionSectionProps) {
  // Makes the props of one number field. `name` is at once the key in the policy, part of the
  // text's key and the value compared with `refused`. With `refused` at 'count', the count field
  // gets the refusal as its error and the days field gets null.
  const number = (name: 'days' | 'count', bounds: { min: number; max: number }) => ({
    label: t(`settings.retention.${name}`),
    bounds,
    value: policy[name],
    error: refused === name ? refusal : null,
  });
  return (
    <Section look="beside" title={t('settings.retention.title')}>
      <KeepChoice
        label={t('settings.retention.title')}
        selected={policy.mode}
        words={(mode) => ({
          label: t(`settings.retention.${mode}.label`),
          help: t(`settings.retention.${mode}.help`),
        })}
        numbers={{
          'keep-days': number('days', SETTINGS_BOUNDS.retentionDays),
          'keep-count': number('count', SETTINGS_BOUNDS.retentionCount),
        }}
        onSelect={(mode) => onEdit({ ...policy, mode })}
        onNumber={(mode, value) => onEdit({ ...policy, [mode === 'keep-days' ? 'days' : 'count']: value })}
      />
      <p className="help">{t('settings.retention.rules')}</p>
    </Section>
  );
}
