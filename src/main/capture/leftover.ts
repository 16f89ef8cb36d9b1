// Finds and ends a capture that a crashed application left running, by the record kept of each running child. The
// capture program only notices that nobody reads it when it writes the next packet: without the game, it runs on.

import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { type CommandRunner, errorCode, errorMessage, isPlainObject, runCommand } from '@orvane/base';
import type { LeftoverResult } from './types.ts';

export const DUMPCAP_PID_FILE = 'dumpcap.pid';
const PS_TIMEOUT_MS = 5_000;

interface ChildPidRecord {
  pid: number;
  /** The application process that started the child. */
  ownerPid: number;
  /** The program and its arguments as the process list shows them. */
  command: string;
  startedAt: string;
}

/** What the check touches of the system. */
export interface LeftoverEnv {
  platform: NodeJS.Platform;
  run: CommandRunner;
  kill: (pid: number, signal: NodeJS.Signals) => void;
}

/** Without the record, a capture that a crash leaves running is not found later. Nothing else is lost. */
export function writeChildPid(path: string, record: ChildPidRecord): void {
  try {
    writeFileSync(path, `${JSON.stringify(record)}\n`, { mode: 0o600 });
  } catch {}
}

export function readChildPid(path: string): ChildPidRecord | null {
  let record: unknown;
  try {
    record = JSON.parse(readFileSync(path, 'utf8'));
  } catch {
    return null;
  }
  if (!isPlainObject(record)) return null;
  const { pid, ownerPid, command, startedAt } = record;
  if (!isWhole(pid) || pid <= 0 || !isWhole(ownerPid)) return null;
  if (typeof command !== 'string' || command === '') return null;
  return { pid, ownerPid, command, startedAt: typeof startedAt === 'string' ? startedAt : '' };
}

function isWhole(value: unknown): value is number {
  return Number.isSafeInteger(value);
}

/** Removes the record unless it is another process's. */
export function clearChildPid(path: string, pid: number): void {
  const record = readChildPid(path);
  if (record === null || record.pid === pid) removeRecord(path);
}

/** A record that cannot be removed is checked again the next time. */
function removeRecord(path: string): void {
  try {
    rmSync(path, { force: true });
  } catch {}
}

/** Ends the recorded capture when its application is gone. Null when there was nothing to end or to report. */
export async function endLeftoverDumpcap(
  path: string,
  { platform = process.platform, run = runCommand, kill = process.kill }: Partial<LeftoverEnv> = {},
): Promise<LeftoverResult | null> {
  // Windows has no `ps`, and no record is written there.
  if (platform === 'win32') return null;
  const record = readChildPid(path);
  if (record === null) {
    removeRecord(path);
    return null;
  }
  const { pid, command } = record;
  const listing = await listProcess(pid, platform, run);
  if ('trouble' in listing) {
    return { pid, command, ended: false, error: `ps could not check it: ${listing.trouble}.` };
  }
  if (listing.process?.command !== command) {
    clearChildPid(path, pid);
    return null;
  }
  if (listing.process.parent === record.ownerPid) return null;
  try {
    kill(pid, 'SIGKILL');
  } catch (error) {
    if (errorCode(error) !== 'ESRCH') {
      return { pid, command, ended: false, error: errorMessage(error) };
    }
  }
  clearChildPid(path, pid);
  return { pid, command, ended: true, error: null };
}

type Listing = { trouble: string } | { process: { parent: number; command: string } | null };

async function listProcess(pid: number, platform: NodeJS.Platform, run: CommandRunner): Promise<Listing> {
  // A Mac always has it there. Linux has no one place for it.
  const ps = platform === 'darwin' ? '/bin/ps' : 'ps';
  const args = ['-ww', '-o', 'ppid=', '-o', 'command=', '-p', String(pid)];
  const { code, signal, stdout, stderr, timedOut, error } = await run(ps, args, PS_TIMEOUT_MS);
  if (error !== null) return { trouble: error };
  if (timedOut) return { trouble: 'timed out' };
  const complaint = firstLine(stderr).trim().replace(/\.$/, '');
  if (code === null) return { trouble: complaint || `signal ${signal ?? 'unknown'}` };
  if (code !== 0) return complaint ? { trouble: complaint } : { process: null };
  const [, parent, command] = /^\s*(\d+)\s+(.*)$/.exec(firstLine(stdout).trimEnd()) ?? [];
  return { process: parent && command ? { parent: Number(parent), command } : null };
}

/** The first line that is not blank. */
function firstLine(text: string): string {
  return text.split('\n').find((line) => line.trim() !== '') ?? '';
}
