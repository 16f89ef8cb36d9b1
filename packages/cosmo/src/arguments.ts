// Refuses arguments before a statement runs with them.
import { idOf, StoreError } from '@orvane/store';

/** A battle uid, which names an attempt: a 64-bit integer, in text outside the database. */
export function exactUid(value: string | bigint): bigint {
  const uid = idOf(value);
  if (uid === null) throw new Error(`not an exact 64-bit battle uid: ${value}`);
  return uid;
}

export function wholeNumber(name: string, value: number): number {
  if (!Number.isSafeInteger(value) || value < 0) throw new StoreError(`${name} must be a whole number`);
  return value;
}
