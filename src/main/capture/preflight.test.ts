/*
 * Runs the whole preflight against a pretended system and compares the report that comes back.
 * Each test hands to check just the parts its case changes; the rest describes a program that is
 * found and answers with its version. The owner group of a path and the user's groups stay the
 * preflight's own work unless replaced, so they too are read through the pretended run. The
 * program's checks come first in a report and those of the platform after them, which is why tests
 * pick checks by index.
 */
import type { CommandResult, CommandRunner } from '@orvane/base';
import { expect, test } from 'vitest';
import { adviceCoded } from './errors.ts';
import { type PreflightEnv, parseDumpcapVersion, preflight } from './preflight.ts';

/**
 * The version ends at the first space after the number that follows the program's name, so this
 * reads as 4.0.17 and the longer package number is not reached.
 */
const VERSION =
  'Dumpcap (Wireshark) 4.0.17 (Git v4.0.17 packaged as 4.0.17-0+deb12u3).\n\nCopyright 1998-2024';
/**
 * A run that succeeded and printed nothing; a test states just the fields in which its run
 * differs.
 */
const answer = (result: Partial<CommandResult> = {}): CommandResult => ({
  code: 0,
  signal: null,
  stdout: '',
  stderr: '',
  timedOut: false,
  error: null,
  ...result,
});

/** The checks of a system on which the program stands in /usr/bin, unless told otherwise. */
function check(platform: NodeJS.Platform, more: Partial<PreflightEnv> = {}) {
  return preflight({
    platform,
    env: { PATH: '/usr/bin:/bin' },
    homeDir: '/home/kim',
    isExecutable: async () => true,
    // The same answer goes to whatever is run. Its code 0 also lets the Linux request for link
    // types pass, so the user may capture.
    run: async () => answer({ stdout: VERSION }),
    accessible: async () => true,
    // With no file there by default, neither Debian's reconfigure tool nor the Npcap library is
    // found unless a test provides it.
    fileExists: async () => false,
    ...more,
  });
}

test('a missing program fails with the advice of the system', async () => {
  // No file exists either, so the search for a program that is barred to this user comes back
  // empty and the advice to install remains.
  const report = await check('linux', { isExecutable: async () => false });
  const message =
    "Dumpcap, the part of Wireshark that records network traffic, was not found; install your distribution's Wireshark or dumpcap package, then press Check again.";
  const detail = 'not found; tried /usr/bin/dumpcap, /bin/dumpcap';
  const advice = { key: 'dumpcap', params: { platform: 'linux' }, text: message };
  expect(report).toEqual({
    platform: 'linux',
    ok: false,
    dumpcap: { path: null, source: null, version: null, tried: ['/usr/bin/dumpcap', '/bin/dumpcap'] },
    macos: null,
    windows: null,
    checks: [{ id: 'dumpcap', ok: false, detail, message, advice }],
    failures: [message],
  });
  expect(adviceCoded(advice)).toEqual({
    code: 'preflight.advice.dumpcap',
    params: { platform: 'linux' },
    text: message,
  });
});

test('the version check names what is wrong with the program', async () => {
  const version = async (result: Partial<CommandResult>) => {
    // The program itself is check 0 and its version check 1. After a version problem Linux access
    // is not asked for, so this answer serves one command.
    const report = await check('linux', { run: async () => answer(result) });
    return report.checks[1];
  };
  expect(await version({ stdout: VERSION })).toMatchObject({
    ok: true,
    detail: 'Dumpcap 4.0.17',
    advice: null,
  });
  expect(await version({ code: 2 })).toEqual({
    id: 'dumpcap-version',
    ok: false,
    detail: 'exit 2',
    message:
      'Dumpcap at /usr/bin/dumpcap could not report its version (exit 2); check the Wireshark installation.',
    advice: expect.objectContaining({ params: { path: '/usr/bin/dumpcap', problem: 'exit 2' } }),
  });
  expect((await version({ code: null, signal: 'SIGSEGV' }))?.detail).toBe('exit signal');
  // A timeout is looked at before the exit code, and a start error before both; otherwise the null
  // code would turn each of these into "exit signal".
  expect((await version({ code: null, timedOut: true }))?.detail).toBe('timed out');
  expect((await version({ code: null, error: 'EACCES' }))?.detail).toBe('start failed: EACCES');
  // Trimming removes the leading newline, the first line is then "usage\r", and a second trim
  // takes off the carriage return.
  expect((await version({ stdout: '\nusage\r\nmore' }))?.detail).toBe('unrecognised output: usage');
  expect(parseDumpcapVersion('Dumpcap (Wireshark) 4.3.0rc1-12-gabc (x)')).toBe('4.3.0rc1-12-gabc');
  // Without the program's own name the first number of three parts counts, here that of a library.
  expect(parseDumpcapVersion('built with libpcap 3.6.2')).toBe('3.6.2');
});

const DENIED = `dumpcap: The capabilities of the capture device "any" could not be obtained (pcap_activate() failed: socket: Operation not permitted).
Please check to make sure you have sufficient permissions.`;

// Each row gives the user, the command expected in the advice, and the setup. Null means that the
// access check passes, which the last row does too: a complaint that does not speak of permission
// leaves access unknown, and unknown is no failure.
test.each<[string, string | null, { path?: string; reconfigure?: boolean; stderr?: string }]>([
  ['may capture', null, {}],
  [
    'has a capture program of Debian',
    'sudo dpkg-reconfigure wireshark-common &&\nsudo usermod -aG wireshark $USER',
    { reconfigure: true, stderr: DENIED },
  ],
  [
    'has a capture program of another system',
    'sudo setcap cap_net_raw,cap_net_admin=ep /usr/bin/dumpcap',
    { stderr: DENIED },
  ],
  [
    'built the capture program',
    'sudo setcap cap_net_raw,cap_net_admin=ep /opt/dumpcap',
    { path: '/opt', reconfigure: true, stderr: DENIED },
  ],
  ['has no adapter to ask', null, { stderr: 'dumpcap: There is no device named "any".' }],
])(
  'on Linux, a user who %s is told: %s',
  async (_, command, { path = '/usr/bin', reconfigure = false, stderr }) => {
    const report = await check('linux', {
      env: { PATH: path },
      // The reconfigure tool alone does not make a Debian package: the program must also stand at
      // /usr/bin/dumpcap. The row with /opt has the tool and is still told to use setcap.
      fileExists: async (file) => reconfigure && file === '/usr/sbin/dpkg-reconfigure',
      // Only the request for link types may fail here. If the version request failed as well, the
      // access check would not be made and index 2 would be empty.
      run: async (_program, args) =>
        args.includes('-L') && stderr ? answer({ code: 2, stderr }) : answer({ stdout: VERSION }),
    });
    expect(report.ok).toBe(command === null);
    expect(report.checks[2]).toMatchObject({ id: 'capture-access', ok: command === null });
    // A check that passes has null advice, so the chain yields undefined, which is turned into the
    // null of the table.
    expect(report.checks[2]?.advice?.params?.command ?? null).toBe(command);
  },
);

test('a program that only a group of users may run is there, and its group is the way in', async () => {
  const report = await check('linux', {
    isExecutable: async () => false,
    fileExists: async (file) => file === '/bin/dumpcap',
    // Left to the default, the group would be read from the output of stat, and the pretended run
    // would answer that with the version text.
    fileGroup: async () => 'wireshark',
  });
  expect(report.dumpcap.path).toBe('/bin/dumpcap');
  // The program counts as found, so the access check is the one failure. The version is not asked
  // for, as this user could not run the program.
  expect(report.failures).toEqual([
    'This user is not allowed to capture; run this in a terminal, then log out and back in: sudo usermod -aG wireshark $USER',
  ]);
});

test('macOS wants access to the capture device and its group', async () => {
  const run: CommandRunner = async (program, args) => {
    if (program === '/usr/bin/id') return answer({ stdout: 'staff access_bpf\n' });
    // The format %Sg belongs to the stat of macOS. Asked with the Linux format, this prints an
    // empty line and the group would be null.
    if (program === '/usr/bin/stat') return answer({ stdout: `${args[1] === '%Sg' ? 'wheel' : ''}\n` });
    return answer({ stdout: VERSION });
  };
  // The device is closed although the user is in the group, which shows that the two checks are
  // decided apart from each other.
  const report = await check('darwin', { run, accessible: async () => false });
  expect(report.macos).toEqual({
    bpfDevice: '/dev/bpf0',
    bpfReadable: false,
    bpfGroup: 'wheel',
    groups: ['staff', 'access_bpf'],
    inAccessBpfGroup: true,
  });
  expect(report.checks.map(({ id, ok, detail }) => [id, ok, detail])).toEqual([
    ['dumpcap', true, '/Applications/Wireshark.app/Contents/MacOS/dumpcap (bundle)'],
    ['dumpcap-version', true, 'Dumpcap 4.0.17'],
    ['bpf-device', false, '/dev/bpf0 not accessible; owner group wheel'],
    ['bpf-group', true, 'user is in access_bpf'],
  ]);
});

const NPCAP = 'HKLM\\SOFTWARE\\Npcap';
const PARAMETERS = 'HKLM\\SYSTEM\\CurrentControlSet\\Services\\npcap\\Parameters';

/** A registry of keys, each with its AdminOnly value or null, that the registry tool reads. */
const registry =
  (keys: Record<string, string | null>): CommandRunner =>
  async (program, [, key = '', ...value]) => {
    if (!program.endsWith('reg.exe')) return answer({ stdout: VERSION });
    // A request without a value name asks whether the key exists. A key that holds null therefore
    // exists, but fails once AdminOnly is asked for.
    if (!(key in keys) || (value.length > 0 && keys[key] === null)) return answer({ code: 1 });
    return answer({ stdout: `\r\n${key}\r\n    AdminOnly    REG_DWORD    ${keys[key]}\r\n` });
  };

// The driver's parameters are read before the install keys. If that key exists without the value,
// the answer is false; if it is absent, the install keys are tried, as in the row with 0x0. Text
// that is no number gives null.
test.each([
  [{ [PARAMETERS]: null }, false, `AdminOnly not set under ${PARAMETERS}, which Npcap reads as 0`],
  [{ [PARAMETERS]: '0x1' }, true, `AdminOnly = 1 (${PARAMETERS})`],
  [{ [PARAMETERS]: 'yes' }, null, `AdminOnly unknown (${PARAMETERS} holds "yes")`],
  [{ [NPCAP]: '0x0' }, false, `AdminOnly = 0 (${NPCAP})`],
  [{}, null, `AdminOnly unknown (not set under ${PARAMETERS}, ${NPCAP}, HKLM\\SOFTWARE\\WOW6432Node\\Npcap)`],
])('Windows reads who may use Npcap from %j', async (keys, adminOnly, detail) => {
  // The row is spread last, so its own value for the install key replaces the null, which only
  // makes Npcap count as installed.
  const report = await check('win32', { run: registry({ [NPCAP]: null, ...keys }) });
  expect(report.windows?.adminOnly).toBe(adminOnly);
  expect(report.checks[2]).toMatchObject({ id: 'npcap', detail: `Npcap present (${NPCAP})` });
  // The key for administrators is absent from these registries, so a true value fails the check,
  // while false and unknown pass.
  expect(report.checks[3]).toMatchObject({ id: 'npcap-admin-only', ok: adminOnly !== true, detail });
});

test('an administrator may use an Npcap that is for administrators only', async () => {
  const report = await check('win32', {
    // Only an administrator can read the last key.
    run: registry({ [NPCAP]: null, [PARAMETERS]: '0x1', 'HKU\\S-1-5-19': null }),
  });
  // The restriction is still reported as it stands; being able to read the administrators' key
  // only changes whether the check passes.
  expect(report.windows?.adminOnly).toBe(true);
  expect(report.checks[3]).toMatchObject({ id: 'npcap-admin-only', ok: true });
});

test('Windows without Npcap says so, and with its library alone takes it as there', async () => {
  // This env replaces the default one whole, so the Windows folder comes from SYSTEMROOT.
  const bare = await check('win32', { run: registry({}), env: { SYSTEMROOT: 'D:\\Win' } });
  // Without Npcap the check of its restriction is left out: program, version and npcap remain.
  expect(bare.checks).toHaveLength(3);
  expect(bare.checks[2]?.detail).toBe(
    `no Npcap registry key (${NPCAP}, HKLM\\SOFTWARE\\WOW6432Node\\Npcap) and no D:\\Win\\System32\\Npcap\\wpcap.dll`,
  );
  expect(bare.failures).toEqual([
    'Npcap is not installed; install it from npcap.com or through the Wireshark installer, leaving "Restrict Npcap driver\'s access to Administrators only" unchecked.',
  ]);
  const library = await check('win32', { run: registry({}), fileExists: async () => true });
  expect(library.checks[2]?.detail).toBe(
    'Npcap present (no registry key, C:\\Windows\\System32\\Npcap\\wpcap.dll)',
  );
  // AdminOnly is unknown here, as no key exists, and that does not spoil the report.
  expect(library.ok).toBe(true);
});
