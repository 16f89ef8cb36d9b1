import { expect, test } from 'vitest';
import { findBrowsers } from './find-browser.ts';

const LINUX = { platform: 'linux', home: '/home/p', env: { PATH: '/usr/local/bin:/usr/bin::' } };
const MAC = { platform: 'darwin', home: '/Users/p', env: { PATH: '/opt/homebrew/bin' } };
const WINDOWS = {
  platform: 'win32',
  home: 'C:\\Users\\p',
  env: {
    ProgramFiles: 'C:\\Program Files',
    'ProgramFiles(x86)': 'C:\\Program Files (x86)',
    LocalAppData: 'C:\\Users\\p\\AppData\\Local',
    PATH: 'C:\\Windows;D:\\tools',
  },
};
const EDGE = 'C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe';
const OWN_CHROME = 'C:\\Users\\p\\AppData\\Local\\Google\\Chrome\\Application\\chrome.exe';
const MAC_CHROME = '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome';

test.each([
  ['Edge, which every Windows has', WINDOWS, [EDGE], null, [EDGE]],
  ["a user's own Chrome before it", WINDOWS, [EDGE, OWN_CHROME], null, [OWN_CHROME, EDGE]],
  ['Windows programs on PATH', WINDOWS, ['D:\\tools\\chromium.exe'], null, ['D:\\tools\\chromium.exe']],
  [
    'macOS applications',
    MAC,
    [MAC_CHROME, `/Users/p${MAC_CHROME}`],
    null,
    [MAC_CHROME, `/Users/p${MAC_CHROME}`],
  ],
  ['macOS programs on PATH', MAC, ['/opt/homebrew/bin/chromium'], null, ['/opt/homebrew/bin/chromium']],
  ['a place that is also on PATH, once', LINUX, ['/usr/bin/chromium'], null, ['/usr/bin/chromium']],
  [
    'usual places, then PATH, then the setting',
    LINUX,
    ['/my/browser', '/usr/local/bin/google-chrome', '/opt/microsoft/msedge/msedge'],
    '/my/browser',
    ['/opt/microsoft/msedge/msedge', '/usr/local/bin/google-chrome', '/my/browser'],
  ],
  ['nothing at all', LINUX, [], '/gone', []],
])('finds %s', (_, computer, there, named, found) => {
  expect(findBrowsers({ ...computer, isFile: (path) => there.includes(path) }, named)).toEqual(found);
});
