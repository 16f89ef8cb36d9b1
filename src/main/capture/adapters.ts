// The adapters that the capture program can record on, what kind each is, and which carries the default route.

import { networkInterfaces } from 'node:os';
import { type CommandRunner, POWERSHELL_EXE, powerShellArgs, runCommand } from '@orvane/base';
import { captureFailure } from './errors.ts';
import type { DumpcapInterface, InterfaceKind } from './types.ts';

const LISTING_TIMEOUT_MS = 10_000;
const ROUTE_TIMEOUT_MS = 5_000;
const WINDOWS_ROUTE_TIMEOUT_MS = 10_000;

/** A number, the name, and optionally a description in parentheses, which may hold parentheses itself. */
const LINE = /^(\d+)\.\s+(\S+)(?:\s+\((.*)\))?$/;

/** The external capture tools, which are listed as adapters. */
const EXTCAP_NAMES: ReadonlySet<string> = new Set([
  'ciscodump',
  'dpauxmon',
  'etwdump',
  'randpkt',
  'sdjournal',
  'sshdump',
  'udpdump',
  'wifidump',
  'falcodump',
]);
/** "Wireless" in Korean, Japanese, Chinese and Thai. */
const WIRELESS_WORDS = ['무선', 'ワイヤレス', '无线', '無線', 'ไร้สาย'];
const VIRTUAL_WORDS = [
  'vmware',
  'virtualbox',
  'hyper-v',
  'vethernet',
  'bluetooth',
  '蓝牙',
  '藍牙',
  'wan miniport',
  'tap-',
  'tunnel',
  'wireguard',
  'vpn',
];

/** Fails with a `CaptureError`. */
export async function listInterfaces(
  dumpcapPath: string,
  run: CommandRunner = runCommand,
  timeoutMs = LISTING_TIMEOUT_MS,
): Promise<DumpcapInterface[]> {
  const { code, timedOut, error, stdout, stderr } = await run(dumpcapPath, ['-D'], timeoutMs);
  if (timedOut) throw captureFailure('interfaces-timeout', 'adapters-timeout');
  if (error !== null) throw captureFailure('dumpcap-missing', 'unstartable-at', { path: dumpcapPath, error });
  if (code !== 0) {
    const complaint = stderr.trim().split('\n', 1)[0]!.trimEnd();
    const status = `exit ${code ?? 'signal'}${complaint && `: ${complaint}`}`;
    throw captureFailure('interfaces-failed', 'adapters-failed', { status });
  }
  return parseInterfaceList(stdout);
}

export function parseInterfaceList(listing: string): DumpcapInterface[] {
  return listing.split('\n').flatMap((line) => {
    const raw = line.trimEnd();
    const [, id, name, description = null] = LINE.exec(raw) ?? [];
    if (id === undefined || name === undefined) return [];
    return { index: Number(id), id, name, description, kind: classifyInterface(name, description), raw };
  });
}

export function classifyInterface(name: string, description: string | null): InterfaceKind {
  const device = name.toLowerCase();
  const words = description?.toLowerCase() ?? '';
  if (EXTCAP_NAMES.has(device)) return 'extcap';
  if (device.startsWith('\\device\\npf_')) return classifyWindowsDevice(device, words);
  if (/^lo\d*$/.test(device)) return 'loopback';
  if (/^(utun|ipsec|gif|stf|tun|tap|wg)\d*$/.test(device)) return 'tunnel';
  if (/^(awdl|llw|bridge|ap|anpi|vmenet|vmnet|pktap|p2p|xhc|iptap|docker|veth|virbr)\d*$/.test(device)) {
    return 'virtual';
  }
  if (/^(wlan|wlp)/.test(device)) return 'wifi';
  // A card with a rarer name, such as wlo1, is "other" too. It is still captured on when it has the default route.
  if (!/^(en|eth)/.test(device)) return 'other';
  const isWireless = /wi-?fi|wireless|wlan|802\.11/.test(words) || holdsAny(words, WIRELESS_WORDS);
  return isWireless ? 'wifi' : 'ethernet';
}

/** On Windows the name tells nothing, so the description decides. */
function classifyWindowsDevice(device: string, words: string): InterfaceKind {
  if (device === '\\device\\npf_loopback' || words.includes('loopback')) return 'loopback';
  // Windows numbers the adapters that it makes itself, such as "Local Area Connection* 2".
  if (words.includes('wi-fi direct') || /\* \d+$/.test(words)) return 'virtual';
  // Only whole words count here: virtual adapters are not sorted out yet, and their names may hold these letters.
  if (/\b(wi-?fi|wireless|wlan|802\.11)\b/.test(words) || holdsAny(words, WIRELESS_WORDS)) return 'wifi';
  return holdsAny(words, VIRTUAL_WORDS) ? 'virtual' : 'ethernet';
}

function holdsAny(text: string, words: readonly string[]): boolean {
  return words.some((word) => text.includes(word));
}

/** What the player knows the adapter by. On Windows its name is the path of a device, which tells them nothing. */
export function shownName(
  { name, description }: DumpcapInterface,
  platform: NodeJS.Platform = process.platform,
): string {
  return platform === 'win32' && description !== null ? description : name;
}

/** Whether the adapter is a real network card. */
export function isPlausibleCaptureInterface({ kind }: DumpcapInterface): boolean {
  return kind === 'ethernet' || kind === 'wifi';
}

/** The adapters that have an address now, as one text. The text changes whenever the default route may have moved. */
export function connectedAdapters(adapters = networkInterfaces()): string {
  // IPv6 does not count: an adapter may have such an address long before the IPv4 one, which comes with the default
  // route.
  const connected = Object.entries(adapters).flatMap(([name, addresses = []]) =>
    addresses.filter(({ family }) => family === 'IPv4').map(({ address }) => `${name} ${address}`),
  );
  return connected.join();
}

/** The best IPv4 default route's adapter: the GUID of its capture device, then its alias. */
const WINDOWS_DEFAULT_ROUTE_SCRIPT = [
  "$route = Get-NetRoute -DestinationPrefix '0.0.0.0/0' -ErrorAction SilentlyContinue | Sort-Object { $_.RouteMetric + $_.InterfaceMetric } | Select-Object -First 1",
  'if ($route) { (Get-NetAdapter -InterfaceIndex $route.InterfaceIndex -IncludeHidden -ErrorAction SilentlyContinue).InterfaceGuid; $route.InterfaceAlias }',
].join('; ');

interface RouteTool {
  program: string;
  args: string[];
  timeoutMs: number;
}

const ROUTE_TOOLS: Partial<Record<NodeJS.Platform, RouteTool>> = {
  darwin: { program: '/sbin/route', args: ['-n', 'get', 'default'], timeoutMs: ROUTE_TIMEOUT_MS },
  linux: { program: 'ip', args: ['route', 'show', 'default'], timeoutMs: ROUTE_TIMEOUT_MS },
  win32: {
    program: POWERSHELL_EXE,
    args: powerShellArgs(WINDOWS_DEFAULT_ROUTE_SCRIPT),
    timeoutMs: WINDOWS_ROUTE_TIMEOUT_MS,
  },
};

/** What the operating system calls the adapter of the default route; null when it cannot tell. */
export async function detectDefaultRouteHint(
  platform: NodeJS.Platform = process.platform,
  run: CommandRunner = runCommand,
): Promise<string | null> {
  const tool = ROUTE_TOOLS[platform];
  if (!tool) return null;
  try {
    const { code, stdout } = await run(tool.program, tool.args, tool.timeoutMs);
    return code === 0 ? parseDefaultRouteOutput(platform, stdout) : null;
  } catch {
    // A capture can do without this hint, so a failure here must not stop it.
    return null;
  }
}

const GUID_LINE = /^\{?([\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12})\}?$/i;

export function parseDefaultRouteOutput(platform: NodeJS.Platform, output: string): string | null {
  switch (platform) {
    case 'darwin':
      return /^\s*interface:\s*(\S+)/m.exec(output)?.[1] ?? null;
    case 'linux':
      return /\bdev\s+(\S+)/.exec(output)?.[1] ?? null;
    case 'win32': {
      const lines = output.split('\n').map((line) => line.trim());
      const guid = lines.map((line) => GUID_LINE.exec(line)?.[1]).find((found) => found !== undefined);
      return guid ? `\\Device\\NPF_{${guid.toUpperCase()}}` : (lines.find((line) => line !== '') ?? null);
    }
    default:
      return null;
  }
}
