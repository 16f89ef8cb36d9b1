// The page's own files for the window: the built ones.
import { fileURLToPath } from 'node:url';
import { serveFolder } from '../shell/served-folder.ts';
import type { Serve } from '../shell/shell.ts';

const BUILT_PAGE = fileURLToPath(new URL('../../../dist/page', import.meta.url));

export function servePage(): Serve {
  return serveFolder(BUILT_PAGE);
}
