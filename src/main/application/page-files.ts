// The page's own files for the window: the built ones, or those that a development server makes as they are asked for.
import { fileURLToPath } from 'node:url';
import { serveAddress } from '../shell/served-address.ts';
import { serveFolder } from '../shell/served-folder.ts';
import type { Serve } from '../shell/shell.ts';

const BUILT_PAGE = fileURLToPath(new URL('../../../dist/page', import.meta.url));

/** `address` is that of a development server on this computer, if there is one. */
export function servePage(address: string | null = null): Serve {
  if (address === null) return serveFolder(BUILT_PAGE);
  const serve = serveAddress(address);
  if (serve === null) throw new Error(`${address} is no http address of this computer`);
  return serve;
}
