import { cpSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { loadProtocol, PROTOCOL_FOLDER } from './protocol.ts';
import { openPipeline, SAMPLE } from './test-pipeline.ts';

test.each<[damage: string, harm: (file: string) => void, problem: string]>([
  ['is missing', (file) => rmSync(file), 'ENOENT'],
  ['is broken', (file) => writeFileSync(file, '{"1": {'), 'JSON'],
])('matches are stored without names when the file of names %s', async (_, harm, problem) => {
  const folder = mkdtempSync(join(tmpdir(), 'names-'));
  cpSync(PROTOCOL_FOLDER, folder, { recursive: true });
  harm(join(folder, 'lookups/units.json'));
  const { lookups, namesProblem, unitName } = loadProtocol(folder);
  rmSync(folder, { recursive: true });
  expect([namesProblem, unitName(1)]).toEqual([expect.stringContaining(problem), null]);

  await using at = openPipeline({ lookups });
  const { matches } = await at.pipeline.runFile(SAMPLE);
  expect(matches.map(({ status }) => status)).toEqual(Array(5).fill('imported'));
});
