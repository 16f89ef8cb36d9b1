// Why the player's record cannot be read or written, in words that say what to do.
import { errorMessage } from '@orvane/capture';
import { type CodedMessage, coded } from '@orvane/shared';
import { DATABASE_FILE, StoreError } from '@orvane/store';

type ErrorCode = string | number | undefined;

// Numbers are SQLite's. The second here is for a file that is no database at all.
const DAMAGED: readonly ErrorCode[] = [11, 26];
/** Where the last pages of a disk are gone, SQLite tells only that the memory it shares could not grow. */
const DISK_FULL: readonly ErrorCode[] = ['ENOSPC', 'EDQUOT', 13, 4874];
const NO_ACCESS: readonly ErrorCode[] = ['EACCES', 'EPERM', 'EROFS', 8, 14];

interface SystemError {
  code?: string;
  /** Of SQLite: the kind of failure in its lowest byte, and above it what else is known. */
  errcode?: number;
}

export function databaseTrouble(cause: unknown): CodedMessage | null {
  const errcode = (cause as SystemError | null)?.errcode;
  if (errcode === undefined) return storeRefusal(cause);
  if (!DAMAGED.includes(errcode & 0xff)) return writeTrouble(cause);
  return coded('error.record.damaged', { file: DATABASE_FILE, detail: errorMessage(cause) });
}

export function writeTrouble(cause: unknown): CodedMessage | null {
  const { code, errcode = 0 } = cause as SystemError;
  const isAmong = (codes: readonly ErrorCode[]) =>
    [code, errcode, errcode & 0xff].some((one) => codes.includes(one));
  if (isAmong(DISK_FULL)) return coded('error.record.disk-full');
  return isAmong(NO_ACCESS) ? coded('error.record.no-access', { detail: errorMessage(cause) }) : null;
}

/** What a store itself has to say. */
export function storeRefusal(cause: unknown): CodedMessage | null {
  if (!(cause instanceof StoreError) || cause.code === null) return null;
  const { reason, ...params } = cause.params;
  const texts = Object.entries(params).map(([name, value]) => [name, String(value)]);
  if (reason !== undefined) texts.push(['detail', String(reason)]);
  return coded(`dialog.store.${cause.code}`, Object.fromEntries(texts));
}
