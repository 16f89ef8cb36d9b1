// Reads the Windows registry: through PowerShell where a value may have letters of any language, else through the
// registry tool, which starts faster.
import { win32 } from 'node:path';
import type { CommandRunner } from './run-program.ts';

export type RegistryRead =
  { state: 'found'; value: string } | { state: 'absent' } | { state: 'failed'; reason: string };

/** The path of a program in the Windows system folder. */
function windowsSystemProgram(...path: string[]): string {
  const root = process.env.SystemRoot ?? '';
  return win32.join(win32.isAbsolute(root) ? root : 'C:\\Windows', 'System32', ...path);
}

export const POWERSHELL_EXE = windowsSystemProgram('WindowsPowerShell', 'v1.0', 'powershell.exe');
export const REG_EXE = windowsSystemProgram('reg.exe');

const POWERSHELL_TIMEOUT_MS = 10_000;
const REG_TIMEOUT_MS = 5_000;
const REG_READ_ABSENT_EXIT = 3;

/** The short names of the registry's top-level keys, and the full names that PowerShell itself uses for these keys. */
const REGISTRY_HIVES: ReadonlyMap<string, string> = new Map([
  ['HKLM', 'HKEY_LOCAL_MACHINE'],
  ['HKCU', 'HKEY_CURRENT_USER'],
  ['HKCR', 'HKEY_CLASSES_ROOT'],
  ['HKU', 'HKEY_USERS'],
  ['HKCC', 'HKEY_CURRENT_CONFIG'],
]);

const UTF8_OUTPUT =
  'try { [Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false } catch { }';

export function powerShellArgs(script: string): string[] {
  return ['-NoProfile', '-NonInteractive', '-Command', `${UTF8_OUTPUT}; ${script}`];
}

/**
 * The text in single quotes, for a PowerShell script. Curly quotation marks are doubled like straight ones, since
 * PowerShell takes both for the end of a text.
 */
export function powerShellQuote(text: string): string {
  return `'${text.replace(/['\u2018-\u201b]/g, '$&$&')}'`;
}

export function regReadScript(key: string, name: string): string {
  const [hive = '', ...rest] = key.split('\\');
  const full = [REGISTRY_HIVES.get(hive.toUpperCase()) ?? hive, ...rest].join('\\');
  const path = powerShellQuote(`Registry::${full}`);
  const property = powerShellQuote(name);
  return `try { (Get-ItemProperty -LiteralPath ${path} -Name ${property} -ErrorAction Stop).${property} } catch { exit ${REG_READ_ABSENT_EXIT} }`;
}

/** Reads a registry value through PowerShell, which prints the letters of every language correctly. */
export async function regReadString(run: CommandRunner, key: string, name: string): Promise<RegistryRead> {
  const result = await run(POWERSHELL_EXE, powerShellArgs(regReadScript(key, name)), POWERSHELL_TIMEOUT_MS);
  const failed = (what: string): RegistryRead => ({ state: 'failed', reason: `PowerShell ${what}` });
  if (result.error !== null) return failed(`could not start: ${result.error}`);
  if (result.timedOut) return failed('timed out');
  if (result.code === REG_READ_ABSENT_EXIT) return { state: 'absent' };
  if (result.code !== 0) return failed(`exited ${result.code}`);
  return { state: 'found', value: result.stdout.trim().split('\n', 1)[0]!.trimEnd() };
}

/**
 * Reads a registry value through reg.exe. Its exit code is the same for an absent value and for other failures, so both
 * count as absent.
 */
export async function regQuery(run: CommandRunner, key: string, name: string): Promise<RegistryRead> {
  const result = await run(REG_EXE, ['query', key, '/v', name], REG_TIMEOUT_MS);
  if (result.error !== null) return { state: 'failed', reason: `reg.exe could not start: ${result.error}` };
  if (result.timedOut) return { state: 'failed', reason: 'reg.exe timed out' };
  if (result.code !== 0) return { state: 'absent' };
  for (const line of result.stdout.split('\n')) {
    const [, found, value] = /^\s*(\S.*?)\s+REG_[A-Z_]+\s*(.*)$/.exec(line.trimEnd()) ?? [];
    if (found?.toLowerCase() === name.toLowerCase()) return { state: 'found', value: value! };
  }
  return { state: 'absent' };
}

export async function regQueryValue(run: CommandRunner, key: string, name: string): Promise<string | null> {
  const read = await regQuery(run, key, name);
  return read.state === 'found' ? read.value : null;
}

export async function regKeyExists(run: CommandRunner, key: string): Promise<boolean> {
  const result = await run(REG_EXE, ['query', key], REG_TIMEOUT_MS);
  return result.code === 0;
}
