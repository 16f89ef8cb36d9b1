/*
 * Checks where the search for the capture program looks on each system, in which order, and what
 * it reports as tried. Each search runs against a made-up system: a list of paths stands for the
 * programs on disk, and a fake runner answers the registry commands. The tried list is compared in
 * order, so it also shows that a search stops at its first find. Only the last test touches the
 * real file system.
 */
import { type CommandResult, type CommandRunner, POWERSHELL_EXE, REG_EXE } from '@orvane/base';
import { expect, test } from 'vitest';
import { type DiscoveryEnv, discoverDumpcap, isExecutableFile } from './discover.ts';

const printed = (stdout: string, code = 0): CommandResult => ({
  code,
  signal: null,
  stdout,
  stderr: '',
  timedOut: false,
  error: null,
});
/**
 * This is a program that could not be started at all, unlike one that ran and ended with a code
 * other than 0.
 */
const missing: CommandResult = { ...printed(''), code: null, error: 'spawn ENOENT' };

/** Discovery on a system that has only the named programs. */
const discover = (platform: NodeJS.Platform, programs: string[], more: Partial<DiscoveryEnv> = {}) =>
  discoverDumpcap({
    platform,
    env: {},
    homeDir: '/Users/kim',
    // Paths are compared as exact text, so a case that differs in spelling or letter case finds
    // nothing.
    isExecutable: async (path) => programs.includes(path),
    // Unless a test passes its own runner, each command fails with exit code 3 and prints nothing,
    // so the registry yields no folder.
    run: async () => printed('', 3),
    ...more,
  });

const PROGRAM_FILES = 'C:\\Program Files\\Wireshark\\dumpcap.exe';
const PROGRAM_FILES_X86 = 'C:\\Program Files (x86)\\Wireshark\\dumpcap.exe';

// With both bundles present the shared one wins and the one in the home folder is not even tried.
// The empty entry between the two colons of the PATH adds no path to the list.
test('macOS looks into both application folders, then on the PATH', async () => {
  const bundle = '/Applications/Wireshark.app/Contents/MacOS/dumpcap';
  const home = `/Users/kim${bundle}`;
  const brew = '/opt/homebrew/bin/dumpcap';
  const env = { PATH: '/usr/bin::/opt/homebrew/bin' };
  expect(await discover('darwin', [bundle, home])).toEqual({
    platform: 'darwin',
    found: { path: bundle, source: 'bundle' },
    tried: [bundle],
  });
  expect((await discover('darwin', [home])).found).toEqual({ path: home, source: 'home-bundle' });
  expect(await discover('darwin', [brew], { env })).toEqual({
    platform: 'darwin',
    found: { path: brew, source: 'path' },
    tried: [bundle, home, '/usr/bin/dumpcap', brew],
  });
});

// The folders that npm puts on the PATH are skipped, and /usr/bin, listed twice, is tried once.
test('Linux looks on the PATH alone', async () => {
  expect(await discover('linux', [])).toEqual({ platform: 'linux', found: null, tried: [] });
  const env = { PATH: '/usr/bin:/bin' };
  expect((await discover('linux', [], { env })).tried).toEqual(['/usr/bin/dumpcap', '/bin/dumpcap']);
  const ofNpm = '/home/kim/orvane/node_modules/.bin:/usr/lib/node_modules/npm/lib/node-gyp-bin';
  const twice = { PATH: `${ofNpm}:/usr/bin:/bin:/usr/bin` };
  expect((await discover('linux', [], { env: twice })).tried).toEqual(['/usr/bin/dumpcap', '/bin/dumpcap']);
});

// Two of the variables name the same folder in different letter case, so it is tried once, in the
// first spelling. The empty entry after the semicolon is ignored.
test('Windows looks into the program folders, each once, before it asks the registry', async () => {
  const env = {
    ProgramW6432: 'C:\\Program Files',
    PROGRAMFILES: 'c:\\program files',
    'ProgramFiles(x86)': 'C:\\Program Files (x86)',
    Path: 'D:\\Tools;',
  };
  // This runner throws, so the search passes only if a find in the program folders comes before
  // any command.
  const run: CommandRunner = async () => {
    throw new Error('no read is needed');
  };
  expect(await discover('win32', [PROGRAM_FILES_X86], { env, run })).toEqual({
    platform: 'win32',
    found: { path: PROGRAM_FILES_X86, source: 'program-files' },
    tried: [PROGRAM_FILES, PROGRAM_FILES_X86],
  });
  expect((await discover('win32', [], { env })).tried).toEqual([
    PROGRAM_FILES,
    PROGRAM_FILES_X86,
    'HKLM\\SOFTWARE\\WOW6432Node\\Wireshark\\InstallDir',
    'HKLM\\SOFTWARE\\Wireshark\\InstallDir',
    'D:\\Tools\\dumpcap.exe',
  ]);
});

// Both ways must give the same result. The first registry key yields nothing and is listed itself;
// the second yields a folder, so the program's path is listed in its place.
test('Windows reads the install folder through PowerShell, or the registry tool where that fails', async () => {
  const installed = 'D:\\네트워크\\dumpcap.exe';
  const tried = [PROGRAM_FILES, 'HKLM\\SOFTWARE\\WOW6432Node\\Wireshark\\InstallDir', installed];
  const found = { path: installed, source: 'registry' };
  const powerShell: CommandRunner = async (program, args) => {
    expect(program).toBe(POWERSHELL_EXE);
    // The key is looked for in the last argument, which holds the script, and only the key without
    // WOW6432Node matches.
    const native = args.at(-1)!.includes("'Registry::HKEY_LOCAL_MACHINE\\SOFTWARE\\Wireshark'");
    return native ? printed('\r\n  \r\nD:\\네트워크\r\n') : printed('', 3);
  };
  expect(await discover('win32', [installed], { run: powerShell })).toEqual({
    platform: 'win32',
    found,
    tried,
  });

  // The value "Old installdir" comes first to show that the whole name must match, while the
  // lower-case "installdir" shows that letter case does not matter.
  const table =
    '\r\nHKEY_LOCAL_MACHINE\\SOFTWARE\\Wireshark\r\n    Old installdir    REG_SZ    C:\\x\r\n    installdir    REG_SZ    D:\\네트워크\r\n\r\n';
  // PowerShell cannot be started here, which forces the search to use the registry tool.
  const registryTool: CommandRunner = async (program, args) => {
    if (program !== REG_EXE) return missing;
    return args[1] === 'HKLM\\SOFTWARE\\Wireshark' ? printed(table) : printed('', 1);
  };
  expect(await discover('win32', [installed], { run: registryTool })).toEqual({
    platform: 'win32',
    found,
    tried,
  });
});

// A folder is refused even though its execute permission may be set, and a path that does not
// exist gives false instead of an error.
test('only a file that may be run is a program', async () => {
  expect(await isExecutableFile(process.execPath)).toBe(true);
  expect(await isExecutableFile(import.meta.dirname)).toBe(false);
  // Windows tells by the name, and the search only asks for names of programs.
  expect(await isExecutableFile(import.meta.filename)).toBe(process.platform === 'win32');
  expect(await isExecutableFile('/nowhere')).toBe(false);
});
