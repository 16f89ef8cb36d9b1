// Why the application cannot start on its data directory, in words that say what to do.
import { errorMessage } from '@orvane/capture';
import { type CodedMessage, coded } from '@orvane/shared';
import { StoreError } from '@orvane/store';
import { ShellError } from '../shell/shell.ts';
import { databaseTrouble, writeTrouble } from './record-trouble.ts';

/** The application's own files are at fault, and not the player's. */
class DamagedInstallError extends Error {
  override readonly name = 'DamagedInstallError';
}

/** Reads something that the application brings along. */
export function ownFile<T>(read: () => T): T {
  try {
    return read();
  } catch (error) {
    throw new DamagedInstallError(errorMessage(error), { cause: error });
  }
}

export function startupFailureText(cause: unknown, dataDir: string): CodedMessage | string {
  if (cause instanceof ShellError) return cause.message;
  if (cause instanceof DamagedInstallError) return coded('dialog.startup.damaged', { detail: cause.message });
  return coded('dialog.startup.dataDirectory', {
    dataDir,
    reason: storeRefusal(cause) ?? databaseTrouble(cause) ?? writeTrouble(cause) ?? errorMessage(cause),
  });
}

/** Why a data directory cannot be kept to one process. */
export function lockFailureText(cause: unknown, dataDir: string): CodedMessage {
  const reason = writeTrouble(cause);
  if (reason !== null) return coded('dialog.startup.dataDirectory', { dataDir, reason });
  return coded('dialog.startup.lock', { dataDir, problem: errorMessage(cause) });
}

export function storeRefusal(cause: unknown): CodedMessage | null {
  if (!(cause instanceof StoreError) || cause.code === null) return null;
  const { reason, ...params } = cause.params;
  const texts = Object.entries(params).map(([name, value]) => [name, String(value)]);
  if (reason !== undefined) texts.push(['detail', String(reason)]);
  return coded(`dialog.store.${cause.code}`, Object.fromEntries(texts));
}
