// Lets a test start a program as if files of the application were damaged.

/** Arguments for Node that make every file with a matching path read as "{", like JSON that is cut off. */
export function damaged(files: RegExp): string[] {
  const script = `
    import fs from 'node:fs';
    import { syncBuiltinESMExports } from 'node:module';
    const { readFileSync } = fs;
    fs.readFileSync = (path, ...rest) => (${files}.test(path) ? '{' : readFileSync(path, ...rest));
    syncBuiltinESMExports();`;
  return ['--import', `data:text/javascript,${encodeURIComponent(script)}`];
}
