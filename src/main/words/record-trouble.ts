// Why the player's record cannot be read or written, in words that say what to do.
import { errorMessage } from '@orvane/base';
import { type CodedMessage, coded } from '@orvane/shared';
import { DATABASE_FILE, StoreError } from '@orvane/store';

export type Trouble = 'disk-full' | 'no-access' | 'locked' | 'damaged' | 'disk-error';

/**
 * The system's codes, and SQLite's numbers. Of the latter, 26 is for a file that is no database at all, and 4874 all that
 * SQLite tells where the last pages of a disk are gone: the memory it shares could not grow.
 */
const TROUBLES: Readonly<Record<string | number, Trouble>> = {
  ENOSPC: 'disk-full',
  EDQUOT: 'disk-full',
  13: 'disk-full',
  4874: 'disk-full',
  EACCES: 'no-access',
  EPERM: 'no-access',
  EROFS: 'no-access',
  8: 'no-access',
  14: 'no-access',
  5: 'locked',
  6: 'locked',
  11: 'damaged',
  26: 'damaged',
  // A full quota comes as this, too.
  10: 'disk-error',
};

interface SystemError {
  code?: string;
  /** Of SQLite: the kind of failure in its lowest byte, and above it what else is known. */
  errcode?: number;
}

export function troubleOf(cause: unknown): Trouble | null {
  const { code = '', errcode = 0 } = (cause ?? {}) as SystemError;
  return TROUBLES[code] ?? TROUBLES[errcode] ?? TROUBLES[errcode & 0xff] ?? null;
}

/** In a sentence that says what to do; null where there is nothing to do, or no database failed. */
export function databaseTrouble(cause: unknown): CodedMessage | null {
  if ((cause as SystemError | null)?.errcode === undefined) return storeRefusal(cause);
  const trouble = troubleOf(cause);
  if (trouble === 'locked') return coded('error.record.locked');
  return trouble === 'damaged' ? coded('error.record.damaged', { file: DATABASE_FILE }) : writeTrouble(cause);
}

/** The same for a file that cannot be written. */
export function writeTrouble(cause: unknown): CodedMessage | null {
  const trouble = troubleOf(cause);
  if (trouble === 'disk-full') return coded('error.record.disk-full');
  return trouble === 'no-access' ? coded('error.record.no-access', { detail: errorMessage(cause) }) : null;
}

/** A few words for within a sentence; what has none here is for the log alone. */
export function troubleInShort(cause: unknown): CodedMessage {
  return knownTrouble(cause) ?? coded('error.reason.other');
}

/** The same; null where the log alone has words. */
export function knownTrouble(cause: unknown): CodedMessage | null {
  const trouble = troubleOf(cause);
  return storeRefusal(cause) ?? (trouble && coded(`error.reason.${trouble}`));
}

/** What a store itself has to say. */
function storeRefusal(cause: unknown): CodedMessage | null {
  if (!(cause instanceof StoreError) || cause.code === null) return null;
  const { reason, ...params } = cause.params;
  // As text: these numbers name migrations and sizes, and are no counts. The store's reason is the text's detail.
  const texts = Object.entries(params).map(([name, value]) => [name, String(value)]);
  if (reason !== undefined) texts.push(['detail', String(reason)]);
  return coded(`dialog.store.${cause.code}`, Object.fromEntries(texts));
}
