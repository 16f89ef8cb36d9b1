// Words for stats, and their values as text.
import type { SheetStat, StatLineView } from '@orvane/shared';
import {
  formatInteger,
  formatNumber,
  formatPercent,
  formatPercentValue,
  type NumberOptions,
} from '../formatters.ts';
import { t } from '../messages.tsx';
import { gameLabel, SHEET_STAT_TERM, STAT_TERM, term } from '../terms.ts';
import { wordsOf } from './enums.ts';

/** A stored value with every digit it has. */
const ALL_DECIMALS: NumberOptions = { maxDecimals: 20, grouping: false };

/** Stats whose stored value is a percentage. */
const PERCENT_STATS: ReadonlySet<string> = new Set([
  'NST_NV_RATE_ATK',
  'NST_NV_RATE_HP',
  'NST_NV_RATE_DEF',
  'NST_RATE_CRITICAL',
  'NST_RATE_CRITICAL_DAMAGE',
  'NST_RATE_EFFECT_HIT',
  'NST_RATE_EFFECT_EVADE',
]);

export const SHEET_STAT_LABELS = wordsOf(Object.keys(SHEET_STAT_TERM) as SheetStat[], (stat) =>
  term(SHEET_STAT_TERM[stat]),
);

export function statLabel({ stat, statId }: Pick<StatLineView, 'stat' | 'statId'>): string {
  if (stat === null) {
    return statId === null ? t('format.stat.notCaptured') : t('format.stat.numbered', { id: String(statId) });
  }
  return gameLabel(STAT_TERM, stat);
}

export function statValue({
  stat,
  value,
  valueRaw,
}: Pick<StatLineView, 'stat' | 'value' | 'valueRaw'>): string {
  if (value === null) return valueRaw === null ? t('format.value.notCaptured') : rawValue(valueRaw);
  if (stat !== null && PERCENT_STATS.has(stat)) return formatPercentValue(value, ALL_DECIMALS);
  return stat !== null && unscaledRate(stat) ? rawValue(value) : formatNumber(value, ALL_DECIMALS);
}

/** Whether a stat is a rate of unknown scale, whose stored number is shown as it is. */
function unscaledRate(stat: string): boolean {
  return /^NST_(NV_)?RATE_/.test(stat);
}

function rawValue(value: number): string {
  return t('format.value.raw', { value: String(value) });
}

/** A figure of a stat sheet. With `percent`, 0.5 is 50%. */
export function sheetNumber(value: number, percent: boolean): string {
  return percent ? formatPercent(value, { decimals: 2, grouping: false }) : formatInteger(value);
}

/** A figure of the ledger behind a stat sheet. */
export function ledgerNumber(value: number | null, kind: string): string {
  if (value === null) return t('format.na');
  if (kind === 'rate') return formatPercent(value, { decimals: 1, grouping: false });
  // Rounded here, as the formatter would turn 1.45 into 1.4: the number is stored as a little less than 1.45.
  return formatNumber(Math.round(value * 10) / 10, { maxDecimals: 1 });
}
