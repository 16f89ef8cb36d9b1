// The desktop shell that every computer with a browser of the Chromium family has.
import { hash } from 'node:crypto';
import { join } from 'node:path';
import { onEnding } from './ending.ts';
import { askInBrowser, showErrorBox } from './error-box.ts';
import { findBrowsers } from './find-browser.ts';
import { type Shell, ShellError } from './shell.ts';
import { claimInstance } from './single-instance.ts';
import { applicationData, cacheFolder, systemLanguages, thisUser, type UserSystem } from './user-system.ts';
import { openWindow } from './window.ts';

const MISSING =
  'Orvane shows its window with Google Chrome, Microsoft Edge or Chromium, and found none of them. ' +
  'Install one of them, then start Orvane again.';

/**
 * Where a player's browser keeps its files: in the user's caches. In the data directory, a browser would make its
 * folder anew after the player has moved that directory away.
 */
export function cachedProfile(profile: string, user: UserSystem): string {
  return join(cacheFolder(user), 'orvane', hash('sha256', profile).slice(0, 12));
}

/** `named` is the program of a browser that the player named, tried after those found. */
export function createShell(named: string | null = null): Shell {
  const programs = () => findBrowsers(thisUser, named);
  return {
    applicationData: () => applicationData(thisUser),
    systemLanguages: () => systemLanguages(thisUser),
    claimInstance,
    onEnding,
    async openWindow(options) {
      const found = programs();
      if (found.length === 0) throw new ShellError(MISSING);
      const profile = options.hidden ? options.profile : cachedProfile(options.profile, thisUser);
      return openWindow({ ...options, profile }, found);
    },
    showErrorBox: (message) => showErrorBox(programs(), message),
    ask: (question, language, signal) => askInBrowser(programs(), question, language, signal),
  };
}
