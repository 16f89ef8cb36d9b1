// Tells usable numbers from whatever else packets, game data and stored rows may hold.

export const INT32_MIN = -2_147_483_648;
export const INT32_MAX = 2_147_483_647;
/** No stat comes near it. */
const NUMBER_MAX = 1e12;

/** Whether a value is a whole number within bounds. */
export function inRange(value: unknown, lowest: number, highest: number): value is number {
  return Number.isSafeInteger(value) && (value as number) >= lowest && (value as number) <= highest;
}

/** A whole number within bounds, of either kind that a database may give; null for anything else. */
export function integer(value: unknown, lowest = 0, highest = INT32_MAX): number | null {
  const whole = typeof value === 'bigint' ? Number(value) : value;
  return inRange(whole, lowest, highest) ? whole : null;
}

/** A finite number of at most 10^12 either way; null for anything else. */
export function number(value: unknown): number | null {
  const read = typeof value === 'bigint' ? Number(value) : value;
  return typeof read === 'number' && Math.abs(read) <= NUMBER_MAX ? read : null;
}
