// Builds the page into `dist/page`, together with the scripts of the window around it. During a build, whoever reads
// that folder sees the whole old page or the whole new one.
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { renameRetrying } from '@orvane/base';
import { build } from 'vite';
import { browserScript } from './browser-script.ts';
import { BUILT_PAGE, PAGE_CONFIG } from './config.ts';

// Tests run the build too, and their own NODE_ENV would make it a build for development.
process.env.NODE_ENV = 'production';

/** The scripts of the window, by the file names that the main process uses. */
const WINDOW_SCRIPTS = {
  'bridge.js': '../../src/bridge/page-entry.ts',
  'input.js': '../../src/bridge/input-entry.ts',
  'window.js': '../../src/window/window.ts',
};

const fresh = `${BUILT_PAGE}.${process.pid}`;
const old = `${fresh}.old`;
try {
  await build({
    ...PAGE_CONFIG,
    logLevel: 'warn',
    build: { ...PAGE_CONFIG.build, outDir: fresh, emptyOutDir: true },
  });
  mkdirSync(join(fresh, 'window'));
  for (const [name, source] of Object.entries(WINDOW_SCRIPTS))
    writeFileSync(join(fresh, 'window', name), await browserScript(new URL(source, import.meta.url)));
  try {
    renameRetrying(BUILT_PAGE, old);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
  }
  renameRetrying(fresh, BUILT_PAGE);
} finally {
  rmSync(old, { recursive: true, force: true });
  rmSync(fresh, { recursive: true, force: true });
}
