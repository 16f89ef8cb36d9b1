// The five Journey values of a unit, each with the stat that it feeds.
import type { JourneyKey, UnitDetail } from '@orvane/shared';
import { Bar } from '../../kit/bars.tsx';
import { formatNumber } from '../../kit/formatters.ts';
import { t } from '../../kit/messages.tsx';
import { termParam } from '../../kit/terms.ts';
import './Journey.css';

const JOURNEY_FEED_TERM: Readonly<Record<JourneyKey, string>> = {
  strength: 'NST_ATK',
  vitality: 'NST_HP',
  endurance: 'NST_DEF',
  focus: 'NST_RATE_EFFECT_HIT',
  protection: 'NST_RATE_EFFECT_EVADE',
};

export function Journey({ unit }: { unit: UnitDetail }) {
  return (
    <ul className="journey">
      {unit.sheet.journey.map(({ key, value, fraction }) => (
        <li key={key}>
          <span>{t(`unit.journey.label.${key}`)}</span>
          <Bar value={fraction ?? 0} />
          {value === null ? (
            <span className="journey__value dim">{t('unit.journey.unknown')}</span>
          ) : (
            <span className="journey__value strong">{formatNumber(value, { grouping: false })}</span>
          )}
          <span className="dim">{t('unit.journey.feeds', { stat: termParam(JOURNEY_FEED_TERM[key]) })}</span>
        </li>
      ))}
    </ul>
  );
}
