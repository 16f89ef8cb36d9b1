// Why the application cannot start on its data directory, in words that say what to do. It brings the store's code along,
// so it is loaded only when it is needed, or when the browser is on its way.
import { existsSync } from 'node:fs';
import { errorMessage } from '@orvane/base';
import { type CodedMessage, coded } from '@orvane/shared';
import { nearestFolder } from '../shell/save-path.ts';
import { ShellError } from '../shell/shell.ts';
import { databaseTrouble, writeTrouble } from '../words/record-trouble.ts';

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
    reason: databaseTrouble(cause) ?? writeTrouble(cause) ?? errorMessage(cause),
  });
}

/** What a folder that is not there, and could not be made, lacks. */
function missingFolder(folder: string): CodedMessage | null {
  const nearest = nearestFolder(folder);
  if (!existsSync(nearest)) return coded('dialog.startup.noDrive', { drive: nearest });
  return nearest === folder ? null : coded('dialog.startup.noFolder', { nearest });
}

/** Why a data directory cannot be kept to one process. */
export function lockFailureText(cause: unknown, dataDir: string): CodedMessage {
  const trouble = writeTrouble(cause);
  // A full disk is also why a folder is missing: it could not be made.
  const reason = trouble?.code === 'error.record.disk-full' ? trouble : (missingFolder(dataDir) ?? trouble);
  if (reason !== null) return coded('dialog.startup.dataDirectory', { dataDir, reason });
  return coded('dialog.startup.lock', { dataDir, problem: errorMessage(cause) });
}
