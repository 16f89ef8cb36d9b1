// Reads the update feed, which names the newest installer. It has one form, and anything else is no feed.

export interface LatestRelease {
  version: string;
  /** The installer's name. */
  file: string;
  /** The installer's SHA-512 in base64. */
  sha512: string;
  /** The installer's size in bytes. */
  size: number;
  releaseDate: string;
}

export const UPDATE_FEED_FILE = 'latest.yml';

const PART = '(?:0|[1-9][0-9]{0,8})';
/** Needs milliseconds, unlike `isCalendarInstant`. Any month may have a 31st day: nothing reckons with this date. */
const DATE = /\d{4}-(?:0[1-9]|1[0-2])-(?:0[1-9]|[12]\d|3[01])T(?:[01]\d|2[0-3]):[0-5]\d:[0-5]\d\.\d{3}Z/;

const FORM = new RegExp(
  [
    `^version: (?<version>${PART}\\.${PART}\\.${PART})`,
    'files:',
    '  - url: (?<file>\\S+)',
    '    sha512: (?<sha512>[A-Za-z0-9+/]{86}==)',
    '    size: (?<size>[0-9]+)',
    'path: \\k<file>',
    'sha512: \\k<sha512>',
    `releaseDate: '(?<releaseDate>${DATE.source})'`,
    '$',
  ].join('\n'),
);

/** Null for a text that is not exactly in the form. */
export function parseLatestYml(text: string): LatestRelease | null {
  const found = FORM.exec(text.replaceAll('\r\n', '\n'))?.groups;
  if (!found) return null;
  const { version = '', file = '', sha512 = '', releaseDate = '' } = found;
  const size = Number(found.size);
  const isSound = file === installerFileName(version) && Number.isSafeInteger(size) && size > 0;
  return isSound ? { version, file, sha512, size, releaseDate } : null;
}

export function installerFileName(version: string): string {
  return `Orvane-Setup-${version}.exe`;
}
