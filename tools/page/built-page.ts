// The built page, made anew when a source of it has changed: whoever opens it sees what the sources say.
import { execFile } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { BUILT_PAGE } from './config.ts';

const RUN = fileURLToPath(new URL('../run.mjs', import.meta.url));
let building: Promise<unknown> | null = null;

/**
 * The folder of the built page. Each process has it built once, by a command of its own, whose output does not get
 * among the lines of a test.
 */
export async function builtPage(): Promise<string> {
  building ??= promisify(execFile)(process.execPath, [RUN, 'build']);
  await building;
  return BUILT_PAGE;
}
