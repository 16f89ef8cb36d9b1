/*
 * Generates the whole set of game data twice, into two temporary folders at once, and compares the
 * results byte for byte. The first set is then held against the repository: data files by their
 * bytes, icons by what the manifests record of their drawings. Both folders are removed at the
 * end.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { afterAll, expect, it } from 'vitest';
import { writeGameData } from './generate.ts';

const committed = resolve(import.meta.dirname, '../..');
const folders = [0, 1].map(() => mkdtempSync(join(tmpdir(), 'orvane-gamedata-')));
afterAll(() => {
  for (const folder of folders) rmSync(folder, { recursive: true });
});

const filesOf = (folder: string): readonly string[] =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((file) => statSync(join(folder, file)).isFile())
    .sort();

/** The digests of the drawings; the encoded bytes may differ from one computer's encoder to another's. */
const drawingsOf = (folder: string): unknown => {
  const { entries } = JSON.parse(readFileSync(join(folder, 'packages/catalog/icons/manifest.json'), 'utf8'));
  return Object.entries<{ file: string; sourceSha256: string }>(entries).map(
    ([name, { file, sourceSha256 }]) => [name, file, sourceSha256],
  );
};

it('writes the same files every time, and those are the committed ones', async () => {
  const [first = '', second = ''] = folders;
  await Promise.all(folders.map(writeGameData));
  const files = filesOf(first);
  // Without a lower bound, two runs that wrote next to nothing would still agree with each other.
  expect(files.length).toBeGreaterThan(500);
  expect(filesOf(second)).toEqual(files);

  const differs = (file: string, other: string) =>
    !readFileSync(join(first, file)).equals(readFileSync(join(other, file)));
  expect(files.filter((file) => differs(file, second))).toEqual([]);

  // The icons and their manifest, which holds byte counts, are left out, since their bytes depend
  // on the encoder that made them.
  const data = files.filter((file) => !file.includes('icons'));
  expect(data.filter((file) => differs(file, committed))).toEqual([]);
  expect(drawingsOf(first)).toEqual(drawingsOf(committed));
});
