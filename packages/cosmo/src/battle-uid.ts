// The battle uid, which names an attempt: a 64-bit integer, in text outside the database.
import { idOf } from '@orvane/store';

export function exactUid(value: string | bigint): bigint {
  const uid = idOf(value);
  if (uid === null) throw new Error(`not an exact 64-bit battle uid: ${value}`);
  return uid;
}
