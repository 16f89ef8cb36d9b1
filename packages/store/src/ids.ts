// Ids of matches and players: 64-bit integers, as the game sends them and as the database keeps them.
import { StoreError } from './errors.ts';

/** The id that the database can keep, a positive integer below 2^63; null for anything else. */
export function idOf(value: unknown): bigint | null {
  const id = longOf(value);
  return id !== null && id > 0n && id < 2n ** 63n ? id : null;
}

/** The same as `idOf`, but fails if the value is no id. */
export function requireId(value: unknown): bigint {
  const id = idOf(value);
  if (id === null) throw new StoreError('matchId must be a decimal string');
  return id;
}

/** An id from a game document as decimal text without leading zeros. Such an id may be any positive 64-bit integer. */
export function gameIdText(value: unknown): string | null {
  const id = longOf(value);
  return id !== null && id > 0n && id < 2n ** 64n ? id.toString() : null;
}

/** The integer that a bigint, an exact number or a text of digits stands for; null for anything else. */
function longOf(value: unknown): bigint | null {
  if (typeof value === 'bigint') return value;
  if (Number.isSafeInteger(value)) return BigInt(value as number);
  return typeof value === 'string' && /^[0-9]+$/.test(value) ? BigInt(value) : null;
}
