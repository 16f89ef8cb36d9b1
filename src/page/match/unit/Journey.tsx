// The five Journey values of a unit, each with the stat that it feeds.
import { lookUp, type SheetJourneyRow, type UnitDetail } from '@orvane/shared';
import { Bar } from '../../kit/bars.tsx';
import { formatNumber } from '../../kit/formatters.ts';
import { englishNode, has, rich, t } from '../../kit/messages.tsx';
import { termParam } from '../../kit/terms.ts';
import './Journey.css';

const JOURNEY_FEED_TERM = {
  strength: 'NST_ATK',
  vitality: 'NST_HP',
  endurance: 'NST_DEF',
  focus: 'NST_RATE_EFFECT_HIT',
  protection: 'NST_RATE_EFFECT_EVADE',
} as const;

/** The row's translated words. Null for a new row without a translation: its own English words are shown instead. */
function journeyWords({ key }: SheetJourneyRow): { label: string | null; feeds: string | null } {
  const label = `unit.journey.label.${key}`;
  const stat = lookUp(JOURNEY_FEED_TERM, key);
  return {
    label: has(label) ? t(label) : null,
    feeds: stat === null ? null : t('unit.journey.feeds', { stat: termParam(stat) }),
  };
}

export function Journey({ unit }: { unit: UnitDetail }) {
  return (
    <ul className="journey">
      {unit.sheet.journey.map((row) => {
        const { label, feeds } = journeyWords(row);
        return (
          <li key={row.key}>
            <span>{label ?? englishNode(row.label)}</span>
            <Bar value={row.fraction ?? 0} />
            {row.value === null ? (
              <span className="journey__value dim">{t('unit.journey.unknown')}</span>
            ) : (
              <span className="journey__value strong">{formatNumber(row.value, { grouping: false })}</span>
            )}
            <span className="dim">
              {feeds ?? rich('unit.journey.feeds', { stat: englishNode(row.feeds) })}
            </span>
          </li>
        );
      })}
    </ul>
  );
}
