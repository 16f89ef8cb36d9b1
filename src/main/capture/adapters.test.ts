/*
 * Checks how the text that system tools print becomes adapters, kinds, error messages and a
 * default route. No real command is run: the parsers get literal output, and the functions that
 * start a program get a runner that answers with a prepared result. Those results build on one
 * successful, empty result, so each case states only what differs. The expected messages are
 * compared word for word, so a change of wording must be made here too.
 */
import type { NetworkInterfaceInfo } from 'node:os';
import type { CommandResult } from '@orvane/base';
import { expect, test } from 'vitest';
import {
  classifyInterface,
  connectedAdapters,
  detectDefaultRouteHint,
  listInterfaces,
  parseDefaultRouteOutput,
  parseInterfaceList,
} from './adapters.ts';
import { orderCandidates } from './select.ts';

/**
 * The GUID is in upper case, as the route parser writes it; the route case below feeds it in lower
 * case and expects this form.
 */
const NPF = '\\Device\\NPF_{5A3C2F10-7D1E-4B8A-9C21-3E4F5A6B7C8D}';
const done: CommandResult = { code: 0, signal: null, stdout: '', stderr: '', timedOut: false, error: null };

// The heading does not fit the line pattern and is dropped. Line ends of both kinds and trailing
// spaces are cut from the raw text, and a description runs to the last parenthesis, so "(2)" stays
// inside it. Empty parentheses give an empty description, not null.
test('a listing gives its adapters in order and nothing else', () => {
  const listing = `Adapters:\r\n\r\n1. ${NPF} (Ethernet)\r\n7. en7 (Vendor(R) Ethernet Adapter (2))  \n8. en8 ()\n`;
  expect(parseInterfaceList(listing)).toEqual([
    { index: 1, id: '1', name: NPF, description: 'Ethernet', kind: 'ethernet', raw: `1. ${NPF} (Ethernet)` },
    {
      index: 7,
      id: '7',
      name: 'en7',
      description: 'Vendor(R) Ethernet Adapter (2)',
      kind: 'ethernet',
      raw: '7. en7 (Vendor(R) Ethernet Adapter (2))',
    },
    { index: 8, id: '8', name: 'en8', description: '', kind: 'ethernet', raw: '8. en8 ()' },
  ]);
});

// These names have no description except the loopback one, so the name alone must sort them. The
// nine that are not "ethernet" must not become candidates.
test('of the adapters of a Linux server only the network card is probed', () => {
  const names = 'eth0|any|lo (Loopback)|ifb0|ifb1|bluetooth-monitor|nflog|nfqueue|dbus-system|dbus-session';
  const listing = names.split('|').map((name, i) => `${i + 1}. ${name}`);
  const adapters = parseInterfaceList(listing.join('\n'));
  expect(adapters.map(({ kind }) => kind).join(' ')).toBe(
    'ethernet other loopback other other other other other other other',
  );
  expect(orderCandidates(adapters, 'eth0').map(({ name }) => name)).toEqual(['eth0']);
});

// Several cases depend on the order of the checks. "Wi-Fi Direct" also holds the word Wi-Fi, so
// the virtual check has to come first. The name vethernet0 is "other" because the virtual pattern
// allows only digits after "veth", and the name starts with neither "en" nor "eth".
test.each([
  [NPF, 'Local Area Connection* 2', 'virtual'],
  [NPF, 'vEthernet (Default Switch)', 'virtual'],
  [NPF, 'Wi-Fi Direct Virtual Adapter', 'virtual'],
  [NPF, 'Bluetooth Network Connection', 'virtual'],
  [NPF, 'Wi-Fi', 'wifi'],
  [NPF, 'Intel(R) Wireless-AC 9560', 'wifi'],
  [NPF, '무선 네트워크 연결', 'wifi'],
  [NPF, null, 'ethernet'],
  [NPF, 'Adapter for loopback traffic capture', 'loopback'],
  ['\\Device\\NPF_Loopback', null, 'loopback'],
  ['en0', null, 'ethernet'],
  ['en0', 'Wi-Fi', 'wifi'],
  ['wlp3s0', null, 'wifi'],
  ['enx00e04c680001', null, 'ethernet'],
  ['utun3', null, 'tunnel'],
  ['lo0', null, 'loopback'],
  ['bridge100', null, 'virtual'],
  ['vethernet0', null, 'other'],
  ['sshdump', 'SSH remote capture', 'extcap'],
])('%s (%s) is %s', (name, description, kind) => {
  expect(classifyInterface(name, description)).toBe(kind);
});

// A timeout is told before anything else, so its null exit code is not reported as a signal. For
// the third case, trimming removes the empty first line, and the carriage return after "no
// adapters" goes too. Without any complaint, the status ends after "signal" with no colon.
test.each([
  [
    { timedOut: true, code: null },
    'interfaces-timeout',
    'Capture adapter discovery timed out; check the Wireshark installation.',
  ],
  [{ error: 'EACCES', code: null }, 'dumpcap-missing', 'Dumpcap could not be started at /d: EACCES.'],
  [
    { code: 1, stderr: '\nno adapters\r\nmore' },
    'interfaces-failed',
    'Dumpcap could not list capture adapters (exit 1: no adapters); check capture permissions.',
  ],
  [
    { code: null, signal: 'SIGSEGV' },
    'interfaces-failed',
    'Dumpcap could not list capture adapters (exit signal); check capture permissions.',
  ],
])('a listing that ends with %j fails in the words for it', async (result, code, message) => {
  const listing = listInterfaces('/d', async () => ({ ...done, ...result }));
  await expect(listing).rejects.toMatchObject({ name: 'CaptureError', code, message });
});

// On Windows a GUID wins over the alias printed after it, and the alias serves only when there is
// no GUID. FreeBSD gives null although its text would fit the Linux pattern.
test.each([
  ['darwin', '   route to: default\n  gateway: 10.0.0.1\n  interface: en0\n', 'en0'],
  ['linux', 'default via 192.0.2.1 dev wlp2s0 proto dhcp\n', 'wlp2s0'],
  ['linux', '', null],
  ['win32', '\r\n{5a3c2f10-7d1e-4b8a-9c21-3e4f5a6b7c8d}\r\nWi-Fi\r\n', NPF],
  ['win32', 'Ethernet\r\n', 'Ethernet'],
  ['win32', '\r\n', null],
  ['freebsd', 'dev em0', null],
] as const)('the route tool of %s that prints %j gives %s', (platform, output, hint) => {
  expect(parseDefaultRouteOutput(platform, output)).toBe(hint);
});

// The output could be parsed each time, so only the exit code or the rejection can cause the null.
test('a route tool that fails gives no hint', async () => {
  const output = { ...done, stdout: 'dev eth0' };
  expect(await detectDefaultRouteHint('linux', async () => output)).toBe('eth0');
  expect(await detectDefaultRouteHint('linux', async () => ({ ...output, code: 2 }))).toBeNull();
  expect(await detectDefaultRouteHint('linux', () => Promise.reject(new Error('gone')))).toBeNull();
});

test('an adapter counts as connected anew when the address of its network comes after others', () => {
  // The cast lets the test leave out the other fields, since only the family and the address are
  // read.
  const address = (family: string, text: string) =>
    ({ family, address: text, scopeid: 0 }) as unknown as NetworkInterfaceInfo;
  const steps = [
    [],
    [address('IPv6', '2001:db8::7')],
    [address('IPv6', '2001:db8::7'), address('IPv4', '169.254.3.4')],
    [address('IPv6', '2001:db8::7'), address('IPv4', '192.168.0.9')],
  ].map((addresses) => connectedAdapters({ 'Wi-Fi': addresses }));
  expect(steps).toEqual(['', '', 'Wi-Fi 169.254.3.4', 'Wi-Fi 192.168.0.9']);
});
