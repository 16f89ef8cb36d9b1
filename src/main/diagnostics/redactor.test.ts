import { join, normalize } from 'node:path';
import { expect, it } from 'vitest';
import { createRedactor, hidingFiles } from './redactor.ts';

const linux = createRedactor({
  dataDir: '/home/ann/.config/Orvane',
  homeDir: '/home/ann',
  platform: 'linux',
});
const windows = createRedactor({
  dataDir: 'C:\\Users\\Ann Karenina\\AppData\\Roaming\\Orvane',
  homeDir: 'C:\\Users\\Ann Karenina',
  platform: 'win32',
});

it('what names the player or their computer is gone, and all else is as it was', () => {
  const cases: [string, string][] = [
    ['open /home/ann/.config/Orvane/logs/pipeline.jsonl', 'open <data>/logs/pipeline.jsonl'],
    ["ENOENT: open '/home/ann/my evening.pcapng'", "ENOENT: open '~/<capture>.pcapng'"],
    ['/home/anna/x and /home/ann.', '/home/anna/x and ~.'],
    ['Ann plays.pcap', '<capture>.pcap'],
    ['evidence/7201234567890123456.pcapng', 'evidence/7201234567890123456.pcapng'],
    ['get https://ann:p@ss@feed.example:8443/a/b?c=1 now', 'get https://feed.example:8443/<path> now'],
    ['live:enx00e04c680001, wlx00e04c680001 and wlp2s0', 'live:enx<address>, wlx<address> and wlp2s0'],
    ['see http://feed.example. Then', 'see http://feed.example. Then'],
    ['from 192.168.0.17:9300 to [fe80::1%eth0]:80 or ::1', 'from <ip>:9300 to [<ip>]:80 or <ip>'],
    [
      '2027-01-01T14:04:03.000Z, dumpcap 4.4.6, 14:04:03, 1.2.3.4.5',
      '2027-01-01T14:04:03.000Z, dumpcap 4.4.6, 14:04:03, 1.2.3.4.5',
    ],
  ];
  expect(cases.map(([text]) => linux(text))).toEqual(cases.map(([, clean]) => clean));
});

it('paths of Windows are known in every way in which they are written', () => {
  const cases: [string, string][] = [
    ['c:\\users\\ann karenina\\appdata\\roaming\\orvane\\logs', '<data>\\logs'],
    ['C:/Users/Ann Karenina/x', '~/x'],
    [JSON.stringify({ path: 'C:\\Users\\Ann Karenina\\x' }), '{"path":"~\\\\x"}'],
    ['C:\\Users\\ANNKAR~1\\AppData\\Local\\Temp', '~\\AppData\\Local\\Temp'],
    [
      'D:\\Users\\Peter Pan\\x and C:\\Users\\peter is gone',
      'D:\\Users\\<user>\\x and C:\\Users\\<user> is gone',
    ],
  ];
  expect(cases.map(([text]) => windows(text))).toEqual(cases.map(([, clean]) => clean));
});

it('what the player called a file is gone, whatever signs its name has', () => {
  const evening = join('/media/stick', "Ann's evening (2).txt");
  const chosen = new Set([evening, '/srv/x/To.json', '/srv/x/To Peter.json', '/srv/x/To-Ann.json']);
  const clean = hidingFiles(chosen, linux);
  const cases: [string, string][] = [
    ["Ann's evening (2).txt", '<file>.txt'],
    [`ENOENT: no such file, stat '${evening}'`, "ENOENT: no such file, stat '<file>.txt'"],
    ['To Peter-2.evidence.json', '<file>-2.evidence.json'],
    ['To Peterborough', 'To Peterborough'],
    ['To-Ann.json', '<file>.json'],
    [`open '${normalize('/srv/x/To Peter.json')}'`, "open '<file>.json'"],
    ['/home/ann/x', '~/x'],
  ];
  expect(cases.map(([text]) => clean(text))).toEqual(cases.map(([, expected]) => expected));
});
