// Why the application cannot start on its data directory, in words that say what to do. Importing this file loads the
// store's code, so what runs before the window is opening imports it only after a failure.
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

/** Reads one of the application's own files. A failure then means that the installation is damaged. */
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

/** Why a missing folder could not be made: its drive, or a folder above it, is not there. */
function missingFolder(folder: string): CodedMessage | null {
  const nearest = nearestFolder(folder);
  if (!existsSync(nearest)) return coded('dialog.startup.noDrive', { drive: nearest });
  return nearest === folder ? null : coded('dialog.startup.noFolder', { nearest });
}

/** Why this process cannot lock the data directory. */
export function lockFailureText(cause: unknown, dataDir: string): CodedMessage {
  const trouble = writeTrouble(cause);
  // A full disk is also why a folder is missing: it could not be made.
  const reason = trouble?.code === 'error.record.disk-full' ? trouble : (missingFolder(dataDir) ?? trouble);
  if (reason !== null) return coded('dialog.startup.dataDirectory', { dataDir, reason });
  return coded('dialog.startup.lock', { dataDir, problem: errorMessage(cause) });
}
