/*
 * Writes the sample into a temporary directory and compares it byte for byte with the kept one, so
 * any change to the traffic of that evening requires the kept file to be written again.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { SAMPLE_FILE, writeSample } from './sample.ts';

test('the sample in the repository is what the traffic maker writes', () => {
  const root = mkdtempSync(join(tmpdir(), 'sample-'));
  writeSample(root);
  const written = readFileSync(join(root, SAMPLE_FILE));
  const kept = readFileSync(new URL(`../../${SAMPLE_FILE}`, import.meta.url));
  expect(Buffer.compare(written, kept)).toBe(0);
  expect(kept.length).toBeLessThan(1_500_000);
  rmSync(root, { recursive: true });
});
