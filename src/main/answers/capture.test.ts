import { CodedError } from '@orvane/shared';
import { expect, test } from 'vitest';
import { parseInterfaceList } from '../capture/adapters.ts';
import { captureFailure } from '../capture/errors.ts';
import { createOfflineCaptureFactory } from '../capture/factory.ts';
import type { CaptureFactory } from '../capture/types.ts';
import { captureInterfaces, capturePreflight } from './capture.ts';

const factoryFor = (listing: string, route: string | null, changes: Partial<CaptureFactory> = {}) => ({
  ...createOfflineCaptureFactory(),
  discover: async () => ({ path: '/usr/bin/dumpcap', source: 'path' as const }),
  listInterfaces: async () => parseInterfaceList(listing),
  defaultRouteHint: async () => route,
  ...changes,
});

test('the adapters are told without external tools, the default route’s one suggested', async () => {
  const listing = '1. eth0\n2. wlan0 (Wireless)\n3. lo (Loopback)\n4. randpkt (Random packets)\n';
  expect(await captureInterfaces(factoryFor(listing, 'wlan0'), 'linux')).toEqual([
    { id: 'eth0', name: 'eth0', description: null, isDefaultRoute: false, suggested: false },
    { id: 'wlan0', name: 'wlan0', description: 'Wireless', isDefaultRoute: true, suggested: true },
    { id: 'lo', name: 'lo', description: 'Loopback', isDefaultRoute: false, suggested: false },
  ]);
  const unrouted = await captureInterfaces(factoryFor(listing, null), 'linux');
  expect(unrouted.map(({ suggested }) => suggested)).toEqual([true, false, false]);
});

test('on Windows an adapter is shown by its description, and asked for by its device', async () => {
  const device = '\\Device\\NPF_{3F2504E0-4F89-11D3-9A0C-0305E82C3301}';
  expect(await captureInterfaces(factoryFor(`1. ${device} (Ethernet)`, 'Ethernet'), 'win32')).toEqual([
    { id: device, name: 'Ethernet', description: null, isDefaultRoute: true, suggested: true },
  ]);
});

test.each<[string, Partial<CaptureFactory>]>([
  ['preflight.advice.dumpcap', { discover: async () => null }],
  [
    'pipeline.capture.adapters-timeout',
    {
      listInterfaces: async () => {
        throw captureFailure('interfaces-timeout', 'adapters-timeout');
      },
    },
  ],
])('without adapters the player reads why: %s', async (code, changes) => {
  const failure = await captureInterfaces(factoryFor('', null, changes), 'linux').catch((error) => error);
  expect(failure).toBeInstanceOf(CodedError);
  expect(failure.coded).toMatchObject({ code });
});

test('the checks carry their names, and a failed one what was wrong', async () => {
  const report = await capturePreflight(createOfflineCaptureFactory());
  expect(report).toEqual({
    ok: false,
    checks: [
      {
        id: 'dumpcap',
        label: 'Dumpcap found',
        ok: false,
        detail: expect.stringContaining('Capture is off'),
        advice: null,
      },
    ],
    dumpcap: { path: null, version: null },
    checkedAt: expect.any(String),
  });
});
