// Stands for the capture program in tests: a script that Node runs, so that it does the same on every system.
import { spawn } from 'node:child_process';
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ProcessStarter } from './types.ts';

/** Writes the script into the folder, and returns the options with which it runs as the capture program. */
export function scriptProgram(
  folder: string,
  script: string,
): { dumpcapPath: string; startProcess: ProcessStarter } {
  const dumpcapPath = join(folder, 'program.cjs');
  writeFileSync(dumpcapPath, script);
  // What is not there fails as any program does.
  const startProcess: ProcessStarter = (program, args, options) =>
    existsSync(program)
      ? spawn(process.execPath, [program, ...args], options)
      : spawn(program, args, options);
  return { dumpcapPath, startProcess };
}
