// How the battle log writes its figures: counts, chances in 1/10000, speed rolls and probabilities.
import { formatInteger, formatPercent, formatPercentValue, NOTHING } from '../kit/formatters.ts';
import { t } from '../kit/messages.tsx';

/** A certain chance in units of 1/10000. */
export const CERTAIN = 10_000;

/** The speed roll that leaves a unit's speed as it is. */
export const EVEN_ROLL = 10_000;

/** A full action gauge. */
export const GAUGE_FULL = 10_000;

/** A count. Its name is short because nearly every line of a fight has one. */
export const n = formatInteger;

/** A chance in units of 1/10000: 1250 is "12.5%". */
export function bp(value: number): string {
  return formatPercentValue(value / 100, { maxDecimals: 1, grouping: false });
}

/** How much of the whole a part is, from 0 to 100. If the whole is 0, so is the answer. */
export function percent(value: number, whole: number): number {
  return whole <= 0 ? 0 : Math.max(0, Math.min(100, (value / whole) * 100));
}

/** A part of a whole as a percentage, or a dash if the whole is 0. */
export function pct(part: number, whole: number): string {
  return whole === 0 ? NOTHING : formatPercent(part / whole);
}

/** A speed roll's deviation: 10123 is "+1.2%". A plus before 0.0% still says that the roll helped. */
export function rollPct(roll: number): string {
  return formatPercentValue((roll - EVEN_ROLL) / 100, {
    decimals: 1,
    sign: roll > EVEN_ROLL ? 'always' : 'auto',
  });
}

/** A chance is a sum with rounding errors: when it is this close to 0 or 1, it counts as 0 or 1. */
const HARDLY = 1e-9;

/** A probability from 0 to 1 as a percentage. Above 99.5%, only a certain one reads as 100%. */
export function chancePct(chance: number, zero = NOTHING): string {
  if (chance <= HARDLY) return zero;
  if (chance >= 1 - HARDLY) return formatPercent(1);
  if (chance < 0.005) return t('opening.chance.under', { pct: formatPercent(0.01) });
  if (chance > 0.995) return t('opening.chance.over', { pct: formatPercent(0.99) });
  return formatPercent(chance);
}
