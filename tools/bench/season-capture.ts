// The large capture that benchmarks read: months of play, about 300 MB.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { writeCapture } from '../traffic/capture.ts';
import { playSeason } from '../traffic/scenarios.ts';

const MATCHES = 3300;
/** One generation of the protocol for the whole file, as the decoder picks one for each file. */
const GENERATION = 3;

let path: string | null = null;

/** Writes the capture at the first call; it goes when the process ends. */
export function seasonCapture(): string {
  if (path === null) {
    const folder = mkdtempSync(join(tmpdir(), 'orvane-bench-'));
    process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
    path = join(folder, 'season.pcapng');
    writeCapture(playSeason({ matches: MATCHES, generation: GENERATION }), path);
  }
  return path;
}
