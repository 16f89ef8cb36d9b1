// Makes a stand-in for dumpcap, with which an application under test captures only what this process plays.
import { mkdirSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { PLAYED_HERE } from './live.ts';

/** Starts the real dumpcap, which is the next one on PATH. If dumpcap gets several filters, it uses the last. */
const SCRIPT = `#!/bin/sh
PATH=\${PATH#*:}
exec dumpcap "$@" -f "${PLAYED_HERE}"
`;

/** Puts the stand-in into a new folder, and gives a PATH on which an application finds it first. */
export function hearingOnlyThis(folder: string): string {
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'dumpcap'), SCRIPT, { mode: 0o755 });
  return [folder, process.env.PATH].join(delimiter);
}
