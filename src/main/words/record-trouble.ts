// Why the player's record cannot be read or written. There are two sets of texts: full sentences that say what to do
// (`error.record.*`), and short reasons that stand within another sentence (`error.reason.*`).
import { errorMessage } from '@orvane/base';
import { type CodedMessage, coded } from '@orvane/shared';
import { DATABASE_FILE, StoreError } from '@orvane/store';

export type Trouble = 'disk-full' | 'no-access' | 'locked' | 'damaged' | 'disk-error';

/** By the system's error codes and SQLite's numbers. */
const TROUBLES: Readonly<Record<string | number, Trouble>> = {
  ENOSPC: 'disk-full',
  EDQUOT: 'disk-full',
  13: 'disk-full', // SQLITE_FULL
  // SQLITE_IOERR_SHMSIZE: shared memory could not grow, which is all that SQLite tells of a disk without any room left.
  4874: 'disk-full',
  EACCES: 'no-access',
  EPERM: 'no-access',
  EROFS: 'no-access',
  8: 'no-access', // SQLITE_READONLY
  14: 'no-access', // SQLITE_CANTOPEN
  5: 'locked', // SQLITE_BUSY
  6: 'locked', // SQLITE_LOCKED
  11: 'damaged', // SQLITE_CORRUPT
  26: 'damaged', // SQLITE_NOTADB
  10: 'disk-error', // SQLITE_IOERR, also for a full disk quota
};

interface SystemError {
  code?: string;
  /** SQLite's number: the kind of failure in its lowest byte, and more details above it. */
  errcode?: number;
}

export function troubleOf(cause: unknown): Trouble | null {
  const { code = '', errcode = 0 } = (cause ?? {}) as SystemError;
  return TROUBLES[code] ?? TROUBLES[errcode] ?? TROUBLES[errcode & 0xff] ?? null;
}

/**
 * Trouble with a database, in a sentence that says what to do. Null when the player can do nothing, or no database
 * failed.
 */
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

/**
 * The trouble in a few words, to stand within a sentence. Unknown trouble gets general words, and the log has the
 * details.
 */
export function troubleInShort(cause: unknown): CodedMessage {
  return knownTrouble(cause) ?? coded('error.reason.other');
}

/** The same, but null for unknown trouble. */
export function knownTrouble(cause: unknown): CodedMessage | null {
  const trouble = troubleOf(cause);
  return storeRefusal(cause) ?? (trouble && coded(`error.reason.${trouble}`));
}

/** The message of an error that the store itself has raised. */
function storeRefusal(cause: unknown): CodedMessage | null {
  if (!(cause instanceof StoreError) || cause.code === null) return null;
  const { reason, ...params } = cause.params;
  // These messages take texts only, and call the store's `reason` their `detail`.
  const texts = Object.entries(params).map(([name, value]) => [name, String(value)]);
  if (reason !== undefined) texts.push(['detail', String(reason)]);
  return coded(`dialog.store.${cause.code}`, Object.fromEntries(texts));
}
