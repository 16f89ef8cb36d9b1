// Serves the files below one folder to the window, and nothing outside it.
import { readFile, realpath } from 'node:fs/promises';
import { extname, join, sep } from 'node:path';
import type { Serve } from './shell.ts';

const TYPES: Readonly<Record<string, string>> = {
  '.css': 'text/css',
  '.html': 'text/html',
  '.jpg': 'image/jpeg',
  '.js': 'text/javascript',
  '.json': 'application/json',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
};

/** "/" stands for the folder's index.html. A path that names no file of a known kind is not answered. */
export function serveFolder(folder: string): Serve {
  return async (address) => {
    const [path = ''] = address.split('?', 1);
    const name = path === '/' ? '/index.html' : path;
    const type = TYPES[extname(name)];
    if (!type) return null;
    try {
      const [root, file] = await Promise.all([
        realpath(folder),
        realpath(join(folder, decodeURIComponent(name))),
      ]);
      return file.startsWith(root + sep) ? { type, body: await readFile(file) } : null;
    } catch {
      return null; // No such file, or no such path: the window's console says which one was asked for.
    }
  };
}
