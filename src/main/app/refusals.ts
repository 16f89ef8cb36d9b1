// Why a launch ends before there is a window, in words that say what to do.
import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import { type CodedMessage, coded } from '@orvane/shared';
import { StoreError } from '@orvane/store';
import { ShellError } from '../shell/shell.ts';

/** The application's own files are at fault, and not the player's. */
export class DamagedInstallError extends Error {
  override readonly name = 'DamagedInstallError';
}

/** Reads something that the application brings along. */
export function ownFile<T>(read: () => T): T {
  try {
    return read();
  } catch (error) {
    throw new DamagedInstallError(messageOf(error), { cause: error });
  }
}

export function startupFailureText(cause: unknown, dataDir: string): CodedMessage | string {
  if (cause instanceof ShellError) return cause.message;
  if (cause instanceof DamagedInstallError) return coded('dialog.startup.damaged', { detail: cause.message });
  return coded('dialog.startup.dataDirectory', { dataDir, reason: storeRefusal(cause) ?? messageOf(cause) });
}

export function storeRefusal(cause: unknown): CodedMessage | null {
  if (!(cause instanceof StoreError) || cause.code === null) return null;
  const { reason, ...params } = cause.params;
  const texts = Object.entries(params).map(([name, value]) => [name, String(value)]);
  if (reason !== undefined) texts.push(['detail', String(reason)]);
  return coded(`dialog.store.${cause.code}`, Object.fromEntries(texts));
}

function messageOf(cause: unknown): string {
  return cause instanceof Error ? cause.message : String(cause);
}

/**
 * A developer's record of real matches must not end up in a commit: a folder inside a work tree is taken only when Git
 * ignores it.
 */
export function dataDirRefusal(named: string | null, packaged: boolean): string | null {
  if (named === null || packaged) return null;
  const folder = resolve(named);
  let existing = folder;
  while (!existsSync(existing)) existing = dirname(existing);
  const { status } = spawnSync('git', ['-C', existing, 'check-ignore', '-q', '--', `${folder}/`]);
  if (status !== 1) return null; // Ignored, or no work tree, or no Git.
  return `--data-dir=${named} lies in a Git work tree that does not ignore it, so your matches could end up in a commit. Name a folder outside of it, or one that its .gitignore lists.`;
}
