// Runs an outside program to its end, with a limit on its time and on what it prints.

import { type ExecFileException, execFile } from 'node:child_process';
import { errorMessage } from './error-text.ts';

export interface CommandResult {
  /** Null when the program did not run to its end. */
  code: number | null;
  signal: string | null;
  stdout: string;
  stderr: string;
  timedOut: boolean;
  /** Why the program did not start, or that it printed too much. Null in all other cases. */
  error: string | null;
}

/** Runs an outside program and collects what it prints. The promise is never rejected: the result tells of failures. */
export type CommandRunner = (
  program: string,
  args: readonly string[],
  timeoutMs?: number,
) => Promise<CommandResult>;

const DEFAULT_TIMEOUT_MS = 10_000;
export const MAX_OUTPUT_BYTES = 4 * 1024 * 1024;

export const runCommand: CommandRunner = (program, args, timeoutMs = DEFAULT_TIMEOUT_MS) =>
  new Promise((resolve) => {
    const options = {
      timeout: timeoutMs,
      maxBuffer: MAX_OUTPUT_BYTES,
      killSignal: 'SIGKILL',
      windowsHide: true,
    } as const;
    try {
      const child = execFile(program, args, options, (error, stdout, stderr) =>
        resolve({ ...unended, stdout, stderr, ...ending(error) }),
      );
      child.stdin?.end();
    } catch (error) {
      resolve({ ...unended, error: errorMessage(error) });
    }
  });

const unended: CommandResult = {
  code: null,
  signal: null,
  stdout: '',
  stderr: '',
  timedOut: false,
  error: null,
};

function ending(error: ExecFileException | null): Partial<CommandResult> {
  if (error === null) return { code: 0 };
  // `code` is a text when the program did not start or printed too much. A number is the program's own exit code.
  if (typeof error.code === 'string') return { error: error.message };
  const signal = error.signal ?? null;
  return error.killed ? { signal, timedOut: true } : { signal, code: error.code ?? null };
}
