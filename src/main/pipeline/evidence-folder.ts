// Keeps the evidence folder in step with the store: writes the slices of closed matches, and removes those that no
// stored match names any longer.

import { existsSync, statSync } from 'node:fs';
import { basename, join } from 'node:path';
import { makeFolder, sha256Hex, writeFileAtomic } from '@orvane/base';
import type { EvidenceSliceWrite, SessionMatch } from '@orvane/engine';
import { EVIDENCE_DIR, type IngestResult, readSlice, type Store } from '@orvane/store';
import type { Log } from '../log/json-lines.ts';
import { mayBeNamed, removeSlice, removeUnnamed } from './slice-removal.ts';

export class EvidenceFolder {
  readonly #dataDir: string;
  readonly #store: Store;
  readonly #log: Log;
  /** Slices that were there before their match closed. `tidy` leaves them: an import deletes only what it wrote. */
  readonly #reusedSlices = new Set<string>();

  constructor(dataDir: string, store: Store, log: Log) {
    this.#dataDir = dataDir;
    this.#store = store;
    this.#log = log;
  }

  /** Writes a match's slice and gives its path. A file that holds the very same bytes is used as it is. */
  write({ matchId, bytes, packets, missingPackets, interfaces }: EvidenceSliceWrite): string {
    // An id comes from the network: only a plain number may name a file.
    const stem =
      matchId !== null && /^[0-9]{1,20}$/.test(matchId)
        ? matchId
        : `unidentified-${sha256Hex(bytes).slice(0, 16)}`;
    let path = this.#pathOf(stem);
    for (let n = 2; existsSync(path); n++) {
      if (holdsExactly(path, bytes)) {
        this.#reusedSlices.add(path);
        this.#log('info', 'evidence.reused', { file: basename(path), bytes: bytes.length });
        return path;
      }
      path = this.#pathOf(`${stem}-${n}`);
    }
    // An earlier slice of this name may have been reused and then deleted. The new one is not a reused one.
    this.#reusedSlices.delete(path);
    // The player may have deleted the folder to make room. Without a database, the data directory itself is away, and an
    // empty folder may stand in its place, as where a disk was unplugged: a slice in there would be lost.
    if (existsSync(this.#store.databasePath)) makeFolder(join(this.#dataDir, EVIDENCE_DIR));
    writeFileAtomic(path, bytes, process.platform, this.#log);
    this.#log('info', 'evidence.written', {
      file: basename(path),
      bytes: bytes.length,
      packets,
      missingPackets,
      interfaces: interfaces.length,
    });
    return path;
  }

  #pathOf(stem: string): string {
    return join(this.#dataDir, EVIDENCE_DIR, `${stem}.pcapng`);
  }

  /** Removes the slice that the store's answer made superfluous: this one, or the match's `previous` one. */
  tidy({ evidence }: SessionMatch, { status }: IngestResult, previous: string | null): void {
    const { path } = evidence;
    const reused = path !== null && this.#reusedSlices.delete(path);
    if (status === 'duplicate' || status === 'conflict') {
      if (path === null) return;
      const file = basename(path);
      if (reused || mayBeNamed(this.#store, path)) {
        if (status === 'conflict') this.#log('warn', 'evidence.kept', { file, reason: status });
      } else if (removeSlice(this.#store, path, this.#log)) {
        this.#log('info', 'evidence.discarded', { file, reason: status });
      }
    } else if (previous !== null && previous !== path && existsSync(previous)) {
      if (!removeUnnamed(this.#store, previous, this.#log)) return;
      this.#log('info', 'evidence.replaced', { file: basename(previous), by: path && basename(path) });
    }
  }
}

function holdsExactly(path: string, bytes: Uint8Array): boolean {
  try {
    return statSync(path).size === bytes.length && readSlice(path).equals(bytes);
  } catch {
    // A file that cannot be read is not known to be the same.
    return false;
  }
}
