// The names of the stats, of a sheet and of the Journey that raises them.
import type { BaseStat, JourneyKey, SheetStat } from './types.ts';

/** The sheet's stats in the order in which they are shown. */
export const STAT_KEYS: readonly SheetStat[] = [
  'atk',
  'hp',
  'def',
  'spd',
  'crit_rate',
  'crit_dmg',
  'eff_rate',
  'eff_resist',
];

/** The stats that have growth, rates and ranked scales. */
export const BASE_STAT_KEYS: readonly BaseStat[] = ['atk', 'hp', 'def'];

/** The rate types, with the stat that each multiplies. */
export const RATE_TARGET: ReadonlyMap<string, BaseStat> = new Map([
  ['atk_rate', 'atk'],
  ['hp_rate', 'hp'],
  ['def_rate', 'def'],
]);

export const JOURNEY_KEYS: readonly JourneyKey[] = [
  'strength',
  'vitality',
  'endurance',
  'focus',
  'protection',
];

/** The most that a Journey stat can reach. */
export const JOURNEY_MAX = 1500;

/** The highest stage of the stellar sigil. */
export const SIGIL_MAX = 7;

export function isBaseStat(stat: string): stat is BaseStat {
  return (BASE_STAT_KEYS as readonly string[]).includes(stat);
}

export function isSheetStat(stat: string): stat is SheetStat {
  return (STAT_KEYS as readonly string[]).includes(stat);
}
