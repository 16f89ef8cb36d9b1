// Builds the page that shows every piece of the kit. The page is built again each time, since whoever looks at it is
// changing the pieces.
import { fileURLToPath } from 'node:url';
import { build, type Rolldown } from 'vite';
import type { Serve } from '../../../src/main/shell/shell.ts';
import { PAGE_CONFIG } from '../config.ts';

export async function galleryFiles(): Promise<Serve> {
  const built = await build({
    ...PAGE_CONFIG,
    root: fileURLToPath(new URL('.', import.meta.url)),
    logLevel: 'warn',
    build: { ...PAGE_CONFIG.build, write: false },
  });
  const files = new Map((built as Rolldown.RolldownOutput).output.map((file) => [`/${file.fileName}`, file]));
  return (path) => {
    const file = files.get(path === '/' ? '/index.html' : path);
    if (!file) return null;
    return { type: typeOf(file.fileName), body: file.type === 'chunk' ? file.code : file.source };
  };
}

function typeOf(name: string): string {
  if (name.endsWith('.js')) return 'text/javascript';
  return name.endsWith('.css') ? 'text/css' : 'text/html';
}
