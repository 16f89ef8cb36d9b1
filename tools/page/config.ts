// How the page is put together, for the built page and for the development server alike.
import { fileURLToPath } from 'node:url';
import react from '@vitejs/plugin-react';
import type { InlineConfig } from 'vite';

const PAGE_SOURCES = fileURLToPath(new URL('../../src/page', import.meta.url));
export const BUILT_PAGE = fileURLToPath(new URL('../../dist/page', import.meta.url));

export const PAGE_CONFIG: InlineConfig = {
  configFile: false,
  root: PAGE_SOURCES,
  plugins: [react()],
  build: {
    // The window needs a browser that is at least this new, and its policy forbids inline scripts.
    target: 'chrome128',
    modulePreload: { polyfill: false },
    reportCompressedSize: false,
    // All screens are in one large script, which loads quickly because it comes from this computer.
    chunkSizeWarningLimit: 2_000,
  },
};
