// Writes the small capture that ships with the project, for a first look at it with something to see.
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { writeCapture } from './capture.ts';
import { playScenario } from './scenarios.ts';

export const SAMPLE_FILE = 'tools/sample/evening.pcapng';

/** The same bytes at every run. */
export function writeSample(root: string): void {
  mkdirSync(join(root, 'tools/sample'), { recursive: true });
  writeCapture(playScenario('evening', { seed: 7 }), join(root, SAMPLE_FILE));
}
