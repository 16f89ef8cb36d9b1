// Numbers, percentages and byte sizes in the forms of the interface language.
import { remember } from '@orvane/shared';
import { t } from '../messages.tsx';
import { current } from './locale-formatters.ts';

export interface NumberOptions {
  /** Exactly this many fraction digits; wins over `maxDecimals`. */
  decimals?: number;
  /** At most this many fraction digits: 3 unless given, and none for percentages. */
  maxDecimals?: number;
  /** Group separators are on unless this is false. */
  grouping?: boolean;
  /** "always" writes a plus before a percentage that has no minus. The default is "auto". */
  sign?: 'always' | 'auto';
}

/** The minus sign, which is longer than a hyphen. `formatNumber` does not use it: there the language chooses. */
export const MINUS = '\u2212';

export function formatNumber(value: number, options: NumberOptions = {}): string {
  const { min, max } = digitsOf(options, 3);
  return write(rounded(value, max), min, max, options.grouping !== false);
}

export function formatInteger(value: number): string {
  return formatNumber(value, { decimals: 0 });
}

export function formatFixed(value: number, decimals: number): string {
  return formatNumber(value, { decimals, grouping: false });
}

/** A number with a plus or a minus, or with neither if it rounds to zero. */
export function formatSigned(value: number, options: NumberOptions = {}): string {
  const { min, max } = digitsOf(options, 3);
  const magnitude = rounded(Math.abs(value), max);
  const sign = magnitude === 0 ? '' : value < 0 ? MINUS : '+';
  return sign + write(magnitude, min, max, options.grouping !== false);
}

/** A change of the rating. */
export function formatDelta(delta: number | null): string {
  return delta === null ? t('format.delta.none') : formatSigned(delta, { grouping: false });
}

/** A value that is in percent already: 12.5 is "13%". */
export function formatPercentValue(value: number, options: NumberOptions = {}): string {
  const { min, max } = digitsOf(options, 0);
  const magnitude = rounded(Math.abs(value), max);
  const plus = options.sign === 'always' ? '+' : '';
  const sign = value < 0 && magnitude !== 0 ? MINUS : plus;
  const { prefix, suffix } = percentAffixes();
  return sign + prefix + write(magnitude, min, max, options.grouping !== false) + suffix;
}

/** A ratio: 0.125 is "13%". */
export function formatPercent(ratio: number, options?: NumberOptions): string {
  return formatPercentValue(ratio * 100, options);
}

const KB = 1024;
const MB = KB * 1024;
const GB = MB * 1024;

export function formatBytes(bytes: number): string {
  if (bytes < KB) return t('format.bytes.b', { n: formatNumber(bytes, { grouping: false }) });
  if (bytes < MB) return t('format.bytes.kb', { n: formatFixed(bytes / KB, 1) });
  if (bytes < GB) return t('format.bytes.mb', { n: formatFixed(bytes / MB, 1) });
  return t('format.bytes.gb', { n: formatFixed(bytes / GB, 2) });
}

/** "1st", "2nd", "11th". */
export function formatOrdinal(n: number): string {
  return t('format.ordinal', { n });
}

function digitsOf({ decimals, maxDecimals }: NumberOptions, most: number): { min: number; max: number } {
  return decimals === undefined ? { min: 0, max: maxDecimals ?? most } : { min: decimals, max: decimals };
}

/** Rounds as `toFixed` does, so that the sign always fits the digits. */
function rounded(value: number, decimals: number): number {
  return Number(value.toFixed(decimals));
}

function write(value: number, min: number, max: number, grouping: boolean): string {
  const { numbers, numberTag } = current();
  const format = remember(
    numbers,
    `${min} ${max} ${grouping}`,
    () =>
      new Intl.NumberFormat(numberTag, {
        minimumFractionDigits: min,
        maximumFractionDigits: max,
        useGrouping: grouping,
        // No sign for a negative value that was rounded to zero.
        signDisplay: 'negative',
      }),
  );
  return format.format(value);
}

/** What the language writes before and after a percentage. The platform would round the number differently. */
function percentAffixes(): { readonly prefix: string; readonly suffix: string } {
  const formatters = current();
  if (formatters.percent === null) {
    const hundred = new Intl.NumberFormat(formatters.numberTag, { style: 'percent' }).format(1);
    const [prefix = '', suffix = ''] = hundred.split('100');
    formatters.percent = { prefix, suffix };
  }
  return formatters.percent;
}
