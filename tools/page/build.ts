// Builds the page into `dist/page`. Whoever reads that folder meanwhile sees the old page or the new one whole.
import { rmSync } from 'node:fs';
import { renameRetrying } from '@orvane/base';
import { build } from 'vite';
import { BUILT_PAGE, PAGE_CONFIG } from './config.ts';

// Tests run the build too, and their surroundings would make it one for development.
process.env.NODE_ENV = 'production';

const fresh = `${BUILT_PAGE}.${process.pid}`;
const old = `${fresh}.old`;
try {
  await build({
    ...PAGE_CONFIG,
    logLevel: 'warn',
    build: { ...PAGE_CONFIG.build, outDir: fresh, emptyOutDir: true },
  });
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
