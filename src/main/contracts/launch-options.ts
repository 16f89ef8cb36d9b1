// What the command line asks of a launch.
import { type LaunchLocale, launchLocale } from './locale.ts';

export interface LaunchOptions {
  /** Null for the folder of this user's applications. */
  dataDir: string | null;
  /** What `--locale=` names, and the languages it stands for when it names any. */
  localeValue: string | null;
  locale: LaunchLocale | null;
  /** Runs on sample data in place of the player's own. */
  fixture: boolean;
  fixtureSeed: number | null;
  fixtureDrift: boolean;
  smoke: boolean;
  screenshotDir: string | null;
  screenshotWalk: string | null;
  /** Lets a build that is not packaged upload. */
  allowUpload: boolean;
  /** Where such a build uploads to: a stand-in for the intake service on this computer. */
  intake: string | null;
  /** A run for developers, which ends by itself: no window is on the screen, and nobody is there to read a message. */
  hidden: boolean;
  /** False for a hidden run, which neither captures nor uploads. */
  captureAllowed: boolean;
}

export function parseLaunchOptions(args: readonly string[]): LaunchOptions {
  const value = (name: string) => args.findLast((arg) => arg.startsWith(`${name}=`))?.slice(name.length + 1);
  // Other options count as absent when they are empty. An empty `--locale=` is kept, so that it can be refused.
  const localeValue = value('--locale') ?? null;
  const seed = value('--fixture-seed') ?? '';
  const smoke = args.includes('--smoke');
  const screenshotDir = value('--screenshot-dir') || null;
  const hidden = smoke || screenshotDir !== null;
  return {
    dataDir: value('--data-dir') || null,
    localeValue,
    locale: localeValue === null ? null : launchLocale(localeValue),
    fixture: args.includes('--fixture'),
    fixtureSeed: /^\d+$/.test(seed) && Number.isSafeInteger(Number(seed)) ? Number(seed) : null,
    fixtureDrift: args.includes('--fixture-drift'),
    smoke,
    screenshotDir,
    screenshotWalk: value('--screenshot-walk') || null,
    allowUpload: args.includes('--allow-upload'),
    intake: value('--intake') || null,
    hidden,
    captureAllowed: !hidden,
  };
}
