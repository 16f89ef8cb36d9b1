// A program of its own, because a bundler would stay in the main process's memory: prints the bundle of one file.
import { statSync } from 'node:fs';
import { build, type Rolldown } from 'vite';
import type { Bundle } from './browser-scripts.ts';

const built = await build({
  configFile: false,
  logLevel: 'silent',
  build: {
    write: false,
    minify: false,
    target: 'esnext',
    rolldownOptions: { input: process.argv[2]!, output: { format: 'iife' } },
  },
});
const [chunk] = (built as Rolldown.RolldownOutput).output;
const bundle: Bundle = {
  code: chunk.code,
  inputs: chunk.moduleIds.filter((id) => !id.startsWith('\0')).map((id) => [id, statSync(id).mtimeMs]),
};
process.stdout.write(JSON.stringify(bundle));
