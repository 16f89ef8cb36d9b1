import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { MESSAGES, NAMESPACES } from '@orvane/shared';
import { expect, test } from 'vitest';

const ROOT = join(import.meta.dirname, '..');

/** Finds quoted texts that begin with a namespace. A part that a template fills in may be anything. */
const ASKED = new RegExp(`(['"\`])((?:${NAMESPACES.join('|')})\\.(?:\\$\\{[^}]*\\}|[^'"\`\\s$])+)\\1`, 'g');
/** Finds endings that a template adds to a key, as in `${key}.title`. */
const ENDING = /`\$\{\w+\}(\.[\w.-]+)`/g;
/** Finds the groups of coded values: a group is asked for as a whole. */
const ENUM_GROUP = /\benum(?:Word|Value)\('([\w-]+)'/g;
const HOLE = /\$\{.*?\}/;

/** The English messages that nothing in the sources asks for. */
function unusedMessages(): string[] {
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

/**
 * Texts that nothing shows today, each with the reason. They stay translated, since another way to import or to update
 * would need them.
 */
const KEPT: Readonly<Record<string, string>> = {
  'import.missing': 'the player chooses among files that exist; one that has gone since is unreadable',
  'updater.check.noResult': 'a check always ends with an answer or a failure',
  'updater.disabled.unguarded': 'the updater itself refuses every address that is not https',
  'updater.download.noResult': 'a download always ends with a file or a failure',
};

test('every message is asked for somewhere', () => {
  expect(unusedMessages()).toEqual(Object.keys(KEPT));
});
