// Builds the page into `dist/page`, together with the scripts of the window around it. The folder is replaced at the
// end, so that it never holds half a page.
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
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
  if (existsSync(BUILT_PAGE)) renameRetrying(BUILT_PAGE, old);
  renameRetrying(fresh, BUILT_PAGE);
} finally {
  rmSync(old, { recursive: true, force: true });
  rmSync(fresh, { recursive: true, force: true });
}
