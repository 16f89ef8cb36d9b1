// Bundles one TypeScript file with all that it imports, as the body of a function that finds its free names around it.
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
