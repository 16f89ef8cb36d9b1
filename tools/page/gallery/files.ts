// Builds the page that shows every piece of the kit. The page is built again each time, since whoever looks at it is
// changing the pieces.
import { fileURLToPath } from 'node:url';
import { build } from 'vite';
import { serveFolder } from '../../../src/main/shell/served-folder.ts';
import type { Serve } from '../../../src/main/shell/shell.ts';
import { PAGE_CONFIG } from '../config.ts';

const BUILT_GALLERY = fileURLToPath(new URL('../../../dist/gallery', import.meta.url));

export async function galleryFiles(): Promise<Serve> {
  await build({
    ...PAGE_CONFIG,
    root: fileURLToPath(new URL('.', import.meta.url)),
    logLevel: 'warn',
    build: { ...PAGE_CONFIG.build, outDir: BUILT_GALLERY, emptyOutDir: true },
  });
  return serveFolder(BUILT_GALLERY);
}
