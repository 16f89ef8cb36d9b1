// Gives the built page. The page is built again when one of its sources has changed.
import { execFile } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { BUILT_PAGE } from './config.ts';

const RUN = fileURLToPath(new URL('../run.mjs', import.meta.url));
let building: Promise<unknown> | null = null;

/**
 * The folder of the built page. Each process starts the build only once. The build is a separate command, so that its
 * output does not appear among the lines of a test.
 */
export async function builtPage(): Promise<string> {
  building ??= promisify(execFile)(process.execPath, [RUN, 'build']);
  await building;
  return BUILT_PAGE;
}
