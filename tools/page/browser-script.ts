// Bundles a TypeScript file and everything that it imports into one script. The script may use names that are defined
// only where it runs, as `channel` is in the page's frame.
import { fileURLToPath } from 'node:url';
import { build, type Rolldown } from 'vite';

export async function browserScript(entry: URL): Promise<string> {
  const built = await build({
    configFile: false,
    logLevel: 'silent',
    build: {
      write: false,
      minify: false,
      target: 'esnext',
      rolldownOptions: { input: fileURLToPath(entry), output: { format: 'iife' } },
    },
  });
  return (built as Rolldown.RolldownOutput).output[0].code;
}
