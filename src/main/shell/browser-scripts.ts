// The scripts that run in the browser: bundled once in a process of their own, and again only after a change.
import { execFile } from 'node:child_process';
import { hash } from 'node:crypto';
import { mkdir, readFile, stat, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { renameRetrying } from '@orvane/base';

/** What the bundler answers: the script, and when each of the files in it was last changed. */
export interface Bundle {
  code: string;
  inputs: [path: string, changed: number][];
}

const BUNDLER = fileURLToPath(new URL('./bundle.ts', import.meta.url));
const KEPT = fileURLToPath(new URL('../../../node_modules/.cache/orvane', import.meta.url));

/** The bundled script of a TypeScript file, as the body of a function that finds its free names around it. */
export async function browserScript(entry: URL, kept = KEPT): Promise<string> {
  const path = fileURLToPath(entry);
  // A copy of this folder must not run the scripts of the one that it was made from.
  const file = join(kept, `${basename(path)}-${hash('sha1', path).slice(0, 8)}.json`);
  const last = await keptBundle(file);
  if (last) return last.code;
  const { stdout } = await promisify(execFile)(process.execPath, [BUNDLER, path], { maxBuffer: 2 ** 26 });
  await keep(file, stdout);
  return (JSON.parse(stdout) as Bundle).code;
}

async function keptBundle(file: string): Promise<Bundle | null> {
  try {
    const bundle = JSON.parse(await readFile(file, 'utf8')) as Bundle;
    const fresh = bundle.inputs.map(async ([input, changed]) => (await stat(input)).mtimeMs === changed);
    return (await Promise.all(fresh)).every(Boolean) ? bundle : null;
  } catch {
    return null; // Nothing is kept yet, or a file in it has gone: both mean a new bundle.
  }
}

async function keep(file: string, text: string): Promise<void> {
  try {
    await mkdir(dirname(file), { recursive: true });
    const own = `${file}.${process.pid}`;
    await writeFile(own, text);
    renameRetrying(own, file);
  } catch {
    // A folder that cannot be written costs the next start its bundling time, and nothing else.
  }
}
