// Finds the English messages that nothing in the sources asks for. Run it with a namespace to see only its keys.
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { MESSAGES, NAMESPACES } from '@orvane/shared';

const ROOT = join(import.meta.dirname, '../..');

/** Finds quoted texts that begin with a namespace. A part that a template fills in may be anything. */
const ASKED = new RegExp(`(['"\`])((?:${NAMESPACES.join('|')})\\.(?:\\$\\{[^}]*\\}|[^'"\`\\s$])+)\\1`, 'g');
/** Finds endings that a template adds to a key, as in `${key}.title`. */
const ENDING = /`\$\{\w+\}(\.[\w.-]+)`/g;
/** Finds the groups of coded values: a group is asked for as a whole. */
const ENUM_GROUP = /\benum(?:Word|Value)\('([\w-]+)'/g;
const HOLE = /\$\{.*?\}/;

export function unusedMessages(): string[] {
  const sources = globSync('{src,shared/src,packages}/**/*.{ts,tsx}', {
    cwd: ROOT,
    exclude: ['**/node_modules', '**/*.test.{ts,tsx}'],
  });
  const literals = new Set<string>();
  const patterns = new Set<string>();
  const endings = new Set<string>();
  for (const path of sources) {
    const text = readFileSync(join(ROOT, path), 'utf8');
    for (const [, , key = ''] of text.matchAll(ASKED)) (key.includes('${') ? patterns : literals).add(key);
    for (const [, ending = ''] of text.matchAll(ENDING)) endings.add(ending);
    for (const [, group] of text.matchAll(ENUM_GROUP)) patterns.add(`enum.${group}.\${code}`);
  }
  const asked = [...patterns].map((key) => new RegExp(`^${key.split(HOLE).map(RegExp.escape).join('.*')}$`));
  for (const key of [...literals]) for (const ending of endings) literals.add(key + ending);
  return NAMESPACES.filter((namespace) => namespace !== 'term')
    .flatMap((namespace) => Object.keys(MESSAGES.en[namespace] ?? {}).map((key) => `${namespace}.${key}`))
    .filter((key) => !literals.has(key) && !asked.some((pattern) => pattern.test(key)));
}

if (import.meta.main) {
  const [namespace = ''] = process.argv.slice(2);
  for (const key of unusedMessages().filter((key) => key.startsWith(namespace))) console.log(key);
}
