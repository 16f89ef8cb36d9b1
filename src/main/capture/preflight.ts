// Checks that this computer can capture, and words what the player can do where it cannot.

import { constants } from 'node:fs';
import { access, stat } from 'node:fs/promises';
import { win32 } from 'node:path';
import { type CommandRunner, regKeyExists, regQuery } from '@orvane/base';
import { type DiscoveryEnv, defaultDiscoveryEnv, discoverDumpcap } from './discover.ts';
import { type AdviceKey, adviceWords, complaintOf } from './errors.ts';
import type {
  CaptureParams,
  CaptureWords,
  MacosAccess,
  PreflightCheck,
  PreflightReport,
  WindowsAccess,
} from './types.ts';

/** What the preflight reads of the system. None of it fails. */
export interface PreflightEnv extends DiscoveryEnv {
  /** Whether this user may read and write the path. */
  accessible: (path: string) => Promise<boolean>;
  fileExists: (path: string) => Promise<boolean>;
  /** The name of a path's owner group. */
  fileGroup: (path: string) => Promise<string | null>;
  /** The names of this user's groups. */
  userGroups: () => Promise<string[]>;
}

const MAC_BPF_DEVICE = '/dev/bpf0';
const MAC_BPF_GROUPS: readonly string[] = ['access_bpf', 'access-bpf'];
const WINDOWS_NPCAP_KEYS = ['HKLM\\SOFTWARE\\Npcap', 'HKLM\\SOFTWARE\\WOW6432Node\\Npcap'] as const;
const WINDOWS_NPCAP_PARAMETERS_KEY = 'HKLM\\SYSTEM\\CurrentControlSet\\Services\\npcap\\Parameters';
const WINDOWS_NPCAP_ADMIN_ONLY_VALUE = 'AdminOnly';
/** The settings of a Windows service, which only a program that runs as an administrator may read. */
const WINDOWS_ADMINISTRATORS_KEY = 'HKU\\S-1-5-19';

const DEBIAN_PROGRAM = '/usr/bin/dumpcap';
const DEBIAN_RECONFIGURE = '/usr/sbin/dpkg-reconfigure';

const VERSION_TIMEOUT_MS = 10_000;
const COMMAND_TIMEOUT_MS = 5_000;

/** The real system. `run` is discovery's own, so that a test replaces it for both. */
function defaultPreflightEnv(system: DiscoveryEnv): PreflightEnv {
  const { platform, run } = system;
  const groupOf = platform === 'darwin' ? ['-f', '%Sg'] : ['-c', '%G'];
  return {
    ...system,
    accessible: (path) =>
      access(path, constants.R_OK | constants.W_OK).then(
        () => true,
        () => false,
      ),
    fileExists: async (path) => (await stat(path).catch(() => null))?.isFile() ?? false,
    fileGroup: async (path) => (await printed(run, '/usr/bin/stat', [...groupOf, path])) || null,
    userGroups: async () =>
      (await printed(run, '/usr/bin/id', ['-Gn'])).split(/\s+/).filter((group) => group !== ''),
  };
}

/** What a program prints, trimmed; nothing when it fails. */
async function printed(run: CommandRunner, program: string, args: string[]): Promise<string> {
  const result = await run(program, args, COMMAND_TIMEOUT_MS);
  return result.code === 0 ? result.stdout.trim() : '';
}

export async function preflight(replacements: Partial<PreflightEnv> = {}): Promise<PreflightReport> {
  const system = { ...defaultDiscoveryEnv(), ...replacements };
  const env: PreflightEnv = { ...defaultPreflightEnv(system), ...replacements };
  const { platform } = env;
  const program = await checkProgram(env);
  const macos = platform === 'darwin' ? await checkMacos(env) : null;
  const windows = platform === 'win32' ? await checkWindows(env) : null;
  const checks = [...program.checks, ...(macos?.checks ?? []), ...(windows?.checks ?? [])];
  return {
    platform,
    ok: checks.every((check) => check.ok),
    dumpcap: program.facts,
    macos: macos?.facts ?? null,
    windows: windows?.facts ?? null,
    checks,
    failures: checks.flatMap((check) => check.message ?? []),
  };
}

/** How to install the capture program on this system. */
export function installSentence(platform: NodeJS.Platform): CaptureWords {
  return adviceWords('dumpcap', { platform });
}

interface Checked<Facts> {
  facts: Facts;
  checks: PreflightCheck[];
}

function check(id: AdviceKey, ok: boolean, detail: string, params?: CaptureParams): PreflightCheck {
  const advice = ok ? null : adviceWords(id, params);
  return { id, ok, detail, message: advice?.text ?? null, advice };
}

async function checkProgram(env: PreflightEnv): Promise<Checked<PreflightReport['dumpcap']>> {
  const { found, tried } = await discoverDumpcap(env);
  if (!found) {
    const barred = env.platform === 'linux' ? await findBarredProgram(env, tried) : null;
    if (barred) return barred;
    const detail = `not found; tried ${tried.join(', ') || 'nothing'}`;
    return {
      facts: { path: null, source: null, version: null, tried },
      checks: [check('dumpcap', false, detail, { platform: env.platform })],
    };
  }
  const { path, source } = found;
  const { version, problem } = await readVersion(env.run, path);
  return {
    facts: { path, source, version, tried },
    checks: [
      check('dumpcap', true, `${path} (${source})`),
      check('dumpcap-version', problem === '', problem || `Dumpcap ${version}`, { path, problem }),
      ...(env.platform === 'linux' && problem === '' ? [await checkLinuxAccess(env, path)] : []),
    ],
  };
}

/** The program's version, or the problem that hides it. */
async function readVersion(
  run: CommandRunner,
  path: string,
): Promise<{ version: string | null; problem: string }> {
  const result = await run(path, ['--version'], VERSION_TIMEOUT_MS);
  const failed = (problem: string) => ({ version: null, problem });
  if (result.error !== null) return failed(`start failed: ${result.error}`);
  if (result.timedOut) return failed('timed out');
  if (result.code !== 0) return failed(`exit ${result.code ?? 'signal'}`);
  const version = parseDumpcapVersion(result.stdout);
  if (version !== null) return { version, problem: '' };
  return failed(`unrecognised output: ${result.stdout.trim().split('\n', 1)[0]!.trimEnd()}`);
}

/** Without Dumpcap's own line, any version number will do: it shows that the program runs. */
export function parseDumpcapVersion(output: string): string | null {
  const named = /Dumpcap\s*\(Wireshark\)\s*(\d+\.\d+\.\d+[\w.-]*)/i.exec(output);
  return named?.[1] ?? /\d+\.\d+\.\d+/.exec(output)?.[0] ?? null;
}

/** A program that only a group of users may run, which most Linux distributions make for Wireshark. */
async function findBarredProgram(
  env: PreflightEnv,
  tried: string[],
): Promise<Checked<PreflightReport['dumpcap']> | null> {
  for (const path of tried) {
    if (!(await env.fileExists(path))) continue;
    const group = await env.fileGroup(path);
    if (group === null || group === 'root') continue;
    const params = { way: 'group', command: `sudo usermod -aG ${group} $USER` };
    return {
      facts: { path, source: 'path', version: null, tried },
      checks: [
        check('dumpcap', true, `${path} (path)`),
        check('capture-access', false, `only the group ${group} may run ${path}`, params),
      ],
    };
  }
  return null;
}

/** Whether the program may open the adapters. Asked for the link types of one (`-L`), it complains when it may not. */
async function checkLinuxAccess(env: PreflightEnv, path: string): Promise<PreflightCheck> {
  const { code, stderr } = await env.run(path, ['-i', 'any', '-L'], COMMAND_TIMEOUT_MS);
  if (code === 0) return check('capture-access', true, 'this user may capture');
  const complaint = complaintOf(stderr) ?? 'no answer';
  // Any other trouble says nothing about the adapter that will be captured on.
  if (!/permi(ssion|tted)/i.test(stderr)) return check('capture-access', true, `unknown (${complaint})`);
  const isPackaged = path === DEBIAN_PROGRAM && (await env.fileExists(DEBIAN_RECONFIGURE));
  const params = isPackaged
    ? {
        way: 'package',
        command: 'sudo dpkg-reconfigure wireshark-common &&\nsudo usermod -aG wireshark $USER',
      }
    : { way: 'program', command: `sudo setcap cap_net_raw,cap_net_admin=ep ${path}` };
  return check('capture-access', false, complaint, params);
}

async function checkMacos(env: PreflightEnv): Promise<Checked<MacosAccess>> {
  const device = MAC_BPF_DEVICE;
  const isReadable = await env.accessible(device);
  const owner = await env.fileGroup(device);
  const groups = await env.userGroups();
  const accessGroup = groups.find((group) => MAC_BPF_GROUPS.includes(group));

  const deviceDetail = isReadable
    ? `${device} readable and writable by this user`
    : `${device} not accessible; owner group ${owner ?? 'unknown'}`;
  const groupDetail = accessGroup
    ? `user is in ${accessGroup}`
    : `user groups: ${groups.join(' ') || 'unknown'}`;
  return {
    facts: {
      bpfDevice: device,
      bpfReadable: isReadable,
      bpfGroup: owner,
      groups,
      inAccessBpfGroup: accessGroup !== undefined,
    },
    checks: [
      check('bpf-device', isReadable, deviceDetail),
      // Without the group, somebody may have opened this device by hand: only this one, and only until the next start.
      check('bpf-group', accessGroup !== undefined, groupDetail),
    ],
  };
}

async function checkWindows(env: PreflightEnv): Promise<Checked<WindowsAccess>> {
  const key = await firstNpcapKey(env.run);
  const library = npcapLibrary(env.env);
  const hasLibrary = await env.fileExists(library);
  if (key === null && !hasLibrary) {
    const detail = `no Npcap registry key (${WINDOWS_NPCAP_KEYS.join(', ')}) and no ${library}`;
    return {
      facts: { npcapInstalled: false, npcapRegistryKey: null, npcapDll: null, adminOnly: null },
      checks: [check('npcap', false, detail)],
    };
  }
  const adminOnly = await readAdminOnly(env.run);
  const mayUse = adminOnly.value !== true || (await regKeyExists(env.run, WINDOWS_ADMINISTRATORS_KEY));
  const present = [key ?? 'no registry key', ...(hasLibrary ? [library] : [])].join(', ');
  return {
    facts: {
      npcapInstalled: true,
      npcapRegistryKey: key,
      npcapDll: hasLibrary ? library : null,
      adminOnly: adminOnly.value,
    },
    checks: [
      check('npcap', true, `Npcap present (${present})`),
      check('npcap-admin-only', mayUse, adminOnly.detail),
    ],
  };
}

async function firstNpcapKey(run: CommandRunner): Promise<string | null> {
  for (const key of WINDOWS_NPCAP_KEYS) {
    if (await regKeyExists(run, key)) return key;
  }
  return null;
}

function npcapLibrary(env: NodeJS.ProcessEnv): string {
  return win32.join(env.SystemRoot ?? env.SYSTEMROOT ?? 'C:\\Windows', 'System32', 'Npcap', 'wpcap.dll');
}

interface AdminOnlyReading {
  value: boolean | null;
  detail: string;
}

/** Whether only administrators may use Npcap, which its driver's parameters or an older install's key tell. */
async function readAdminOnly(run: CommandRunner): Promise<AdminOnlyReading> {
  const keys = [WINDOWS_NPCAP_PARAMETERS_KEY, ...WINDOWS_NPCAP_KEYS];
  const notes: string[] = [];
  for (const key of keys) {
    const read = await regQuery(run, key, WINDOWS_NPCAP_ADMIN_ONLY_VALUE);
    if (read.state === 'found') return dwordReading(key, read.value);
    if (read.state === 'failed') notes.push(`${key}: ${read.reason}`);
    else if (key === WINDOWS_NPCAP_PARAMETERS_KEY && (await regKeyExists(run, key)))
      return { value: false, detail: `AdminOnly not set under ${key}, which Npcap reads as 0` };
  }
  const why = notes.length > 0 ? notes.join('; ') : `not set under ${keys.join(', ')}`;
  return { value: null, detail: `AdminOnly unknown (${why})` };
}

function dwordReading(key: string, value: string): AdminOnlyReading {
  const text = value.trim();
  if (!/^(0x[\da-f]+|\d+)$/i.test(text)) {
    return { value: null, detail: `AdminOnly unknown (${key} holds "${text}")` };
  }
  const number = Number(text);
  return { value: number !== 0, detail: `AdminOnly = ${number} (${key})` };
}
