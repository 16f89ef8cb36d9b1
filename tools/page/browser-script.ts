// Bundles a TypeScript file and everything that it imports into one script. The script is used as the body of a
// function, whose surroundings give it the names that it does not define.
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
