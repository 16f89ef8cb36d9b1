// Takes out of a text what tells who the player is or where their computer stands, before it is shown or copied.
import { isIPv4, isIPv6 } from 'node:net';
import { homedir } from 'node:os';
import { join, parse } from 'node:path';
import type { CodedMessage } from '@orvane/shared';

export type Redact = (text: string) => string;

interface RedactorOptions {
  dataDir: string;
  /** The user's own when it is left out. */
  homeDir?: string;
  platform?: NodeJS.Platform;
}

/** Scheme, host and the rest of an address; what stands before an "@" names a user. */
const ADDRESS =
  /\b([a-z][a-z\d+.-]*:\/\/)(?:[^\s/?#"'<>\\]*@)?(\[[^\]\s]*\]|[^\s/?#"'<>\\()[\],;]*)([/?#][^\s"'<>]*)?/gi;
/** The user's folder in a profile path of Windows. A name with blanks is known by the slash behind it. */
const PROFILE = /([a-z]:([\\/]{1,2})Users\2)(?:[^\\/:*?"<>|\r\n]+(?=[\\/])|[^\\/:*?"<>|\s]+)/gi;
const IPV4 = /(?<![\w.])\d{1,3}(?:\.\d{1,3}){3}(?![\w]|\.\d)/g;
const IPV6 = /(?<![\w:.])[\da-f]{0,4}:[\da-f:.]*:[\da-f.]*(?:%\w+)?/gi;
/** On Linux, the name of a plugged-in adapter holds its hardware address, which is unique: "enx00e04c680001". */
const HARDWARE_NAME = /\b(enx|wlx)[\da-f]{12}\b/g;
/** The file name of a capture, which the player chose. Evidence slices may be named: Orvane calls them by numbers. */
const CAPTURE_NAME = /(?<![^\\/"'])(?!\d+\.pcapng)[^\\/"'\r\n]+(\.pcapng|\.pcap)\b/gi;

/** Stands for the name of a file that the player chose. */
const FILE = '<file>';

export function createRedactor({
  dataDir,
  homeDir = homedir(),
  platform = process.platform,
}: RedactorOptions): Redact {
  const folders = [
    { path: dataDir, sign: '<data>' },
    { path: homeDir, sign: '~' },
  ]
    // Some users have the root as their home, which every path begins with.
    .filter(({ path }) => path.length > 1)
    // Longer paths first: the data directory may lie in the home directory, or the other way round.
    .sort((a, b) => b.path.length - a.path.length)
    .map(({ path, sign }) => ({ pattern: folderPattern(path, platform), sign }));

  return (text) => {
    let clean = text.replace(
      ADDRESS,
      (_whole, scheme: string, host: string, rest = '') =>
        scheme + host + (rest[0] === '/' && rest.length > 1 ? '/<path>' : ''),
    );
    for (const { pattern, sign } of folders) clean = clean.replace(pattern, () => sign);
    return clean
      .replace(PROFILE, '$1<user>')
      .replace(CAPTURE_NAME, '<capture>$1')
      .replace(HARDWARE_NAME, '$1<address>')
      .replace(IPV4, (found) => (isIPv4(found) ? '<ip>' : found))
      .replace(IPV6, hideIpv6);
  };
}

/**
 * Also hides the files that the player chose, and files written beside them under the same name. A name without its
 * folder is hidden only at the beginning of a text.
 */
export function hidingFiles(chosen: ReadonlySet<string>, redact: Redact): Redact {
  return (text) => {
    // Longer paths first: one may begin with another.
    for (const path of [...chosen].sort((a, b) => b.length - a.length)) {
      const { dir, name } = parse(path);
      text = text.replaceAll(join(dir, name), FILE);
      if (text.startsWith(name) && /^([.-]|$)/.test(text.slice(name.length)))
        text = FILE + text.slice(name.length);
    }
    return redact(text);
  };
}

/** A colon or full stop at the end belongs to the sentence around it, and "::" alone is no computer's address. */
function hideIpv6(found: string): string {
  const address = isIPv6(found) ? found : found.replace(/[:.]$/, '');
  return isIPv6(address) && address !== '::' ? `<ip>${found.slice(address.length)}` : found;
}

/** The folder as it may be written: with either slash, doubled inside JSON, or in the short form of Windows. */
function folderPattern(path: string, platform: NodeJS.Platform): RegExp {
  const segments = path.replace(/[\\/]+$/, '').split(/[\\/]+/);
  const slash = String.raw`[\\/]{1,2}`;
  const names = segments.map((name) => {
    const short = platform === 'win32' ? shortName(name) : null;
    return short === null ? RegExp.escape(name) : `(?:${RegExp.escape(name)}|${short})`;
  });
  // A folder whose name only begins like this one is another folder.
  return new RegExp(
    `${names.join(slash)}(?![\\p{L}\\p{N}_-]|\\.[\\p{L}\\p{N}])`,
    platform === 'win32' ? 'giu' : 'gu',
  );
}

/** "Johnathan Doe" is also "JOHNAT~1". */
function shortName(name: string): string | null {
  const letters = name.replace(/[ .]/g, '');
  return letters === name && name.length <= 8 ? null : `${RegExp.escape(letters.slice(0, 6))}~\\d`;
}

/** The message with its parameters, which the page words anew in the player's language. */
export function redactCoded(message: CodedMessage, redact: Redact): CodedMessage {
  const { params } = message;
  const text = redact(message.text);
  if (params === undefined) return { ...message, text };
  const clean = Object.entries(params).map(([name, value]) => [
    name,
    typeof value === 'string'
      ? redact(value)
      : typeof value === 'number'
        ? value
        : redactCoded(value, redact),
  ]);
  return { ...message, text, params: Object.fromEntries(clean) };
}
