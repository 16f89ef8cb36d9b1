// Lets a test start a program as if files of the application were damaged.

/**
 * Arguments for Node that make every file with a matching path read as "{", like JSON that is cut off. Paths are compared
 * with "/" between their folders.
 */
export function damaged(files: RegExp): string[] {
  const script = `
    import fs from 'node:fs';
    import { syncBuiltinESMExports } from 'node:module';
    const { readFileSync } = fs;
    const isDamaged = (path) => ${files}.test(String(path).replaceAll('\\\\', '/'));
    fs.readFileSync = (path, ...rest) => (isDamaged(path) ? '{' : readFileSync(path, ...rest));
    syncBuiltinESMExports();`;
  return ['--import', `data:text/javascript,${encodeURIComponent(script)}`];
}
