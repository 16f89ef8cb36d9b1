// A capture program for a whole application under test, which hears only what this process plays.
import { mkdirSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { PLAYED_HERE } from './live.ts';

/** Starts the real program, which is the next one on PATH. Of several filters it takes the last. */
const SCRIPT = `#!/bin/sh
PATH=\${PATH#*:}
exec dumpcap "$@" -f "${PLAYED_HERE}"
`;

/** Puts the program into a new folder; the answer is the PATH on which an application finds it first. */
export function hearingOnlyThis(folder: string): string {
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'dumpcap'), SCRIPT, { mode: 0o755 });
  return [folder, process.env.PATH].join(delimiter);
}
