// The options with which the application does not start, and why.
import { spawnSync } from 'node:child_process';
import { resolve } from 'node:path';
import type { LaunchOptions } from '../contracts/launch-options.ts';
import { localeRefusal } from '../contracts/locale.ts';
import { nearestFolder } from '../shell/save-path.ts';

export function launchRefusal({ localeValue, dataDir }: LaunchOptions, packaged: boolean): string | null {
  return localeRefusal(localeValue, packaged) ?? dataDirRefusal(dataDir, packaged);
}

/**
 * A developer's record of real matches must not end up in a commit: a folder inside a work tree is taken only when Git
 * ignores it.
 */
export function dataDirRefusal(named: string | null, packaged: boolean): string | null {
  if (named === null || packaged) return null;
  const folder = resolve(named);
  // The slash at the end tells Git that a folder is meant, though it may not be there yet.
  const { status } = spawnSync('git', [
    '-C',
    nearestFolder(folder),
    'check-ignore',
    '-q',
    '--',
    `${folder}/`,
  ]);
  if (status !== 1) return null; // Ignored, or no work tree, or no Git.
  return `--data-dir=${named} lies in a Git work tree that does not ignore it, so your matches could end up in a commit. Name a folder outside of it, or one that its .gitignore lists.`;
}
