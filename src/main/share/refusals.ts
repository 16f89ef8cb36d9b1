// Remembers which matches the intake service refused, so that no later bundle carries them again.

import { readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { isPlainObject, makeFolder, unlessMissing, writeFileAtomic } from '@orvane/base';
import { DIGEST, MATCH_ID } from '@orvane/share';
import type { Log } from '../log/json-lines.ts';
import { parseRecord } from './staged-files.ts';
import { scrubbedError } from './upload-texts.ts';

interface Refusal {
  /**
   * The version whose upload was refused. Another version may write the same matches differently, and offers them
   * again.
   */
  appVersion: string;
  /** The refused matches, each as it was then: a match that changes is offered again. */
  digests: Record<string, string>;
  /** What the intake called it, or "too-large". */
  error: string;
  /** Only people read these two. */
  findings: readonly string[];
  at: string;
}

const VERSION = 1;

export class Refusals {
  readonly #path: string;
  readonly #appVersion: string;
  readonly #log: Log;
  /** Null until the file has been read. Holds also what the disk did not take. */
  #entries: Refusal[] | null = null;

  constructor(path: string, appVersion: string, log: Log) {
    this.#path = path;
    this.#appVersion = appVersion;
    this.#log = log;
  }

  /** The refused matches of this version, each with its digest. Fails while the file cannot be read. */
  digests(): Map<string, string> {
    return new Map(this.#known().flatMap(({ digests }) => Object.entries(digests)));
  }

  add(refusal: Omit<Refusal, 'appVersion'>): void {
    const added: Refusal = { appVersion: this.#appVersion, ...refusal };
    try {
      const entries = this.#known();
      // Listed once: a bundle that could not be removed after its refusal is sent again, and refused again.
      if (!entries.some((entry) => subjectOf(entry) === subjectOf(added))) entries.push(added);
      makeFolder(dirname(this.#path));
      const text = `${JSON.stringify({ refusalVersion: VERSION, entries }, null, 2)}\n`;
      writeFileAtomic(this.#path, Buffer.from(text));
    } catch (error) {
      this.#log('warn', 'upload.refusal-not-kept', { error: scrubbedError(error) });
    }
  }

  #known(): Refusal[] {
    this.#entries ??= this.#read();
    return this.#entries;
  }

  #read(): Refusal[] {
    const text = unlessMissing(() => readFileSync(this.#path, 'utf8'));
    const entries = text === null ? [] : parseRefusals(text);
    if (entries === null) this.#log('warn', 'upload.refusals-unreadable');
    return (entries ?? []).filter(({ appVersion }) => appVersion === this.#appVersion);
  }
}

/** The same matches as they were, refused for the same reason. */
function subjectOf({ digests, error }: Refusal): string {
  return JSON.stringify([error, Object.entries(digests).sort()]);
}

/** Null for a file that is no list of refusals. */
function parseRefusals(text: string): Refusal[] | null {
  const value = parseRecord(text);
  if (value?.refusalVersion !== VERSION || !Array.isArray(value.entries)) return null;
  return value.entries.flatMap((entry: unknown) => {
    if (!isPlainObject(entry) || !isPlainObject(entry.digests)) return [];
    const { appVersion, error, at, findings } = entry;
    if (typeof appVersion !== 'string' || typeof error !== 'string' || typeof at !== 'string') return [];
    const digests = Object.entries(entry.digests).filter(
      (pair): pair is [string, string] => MATCH_ID.test(pair[0]) && DIGEST.test(String(pair[1])),
    );
    const texts = Array.isArray(findings) ? findings.filter((item) => typeof item === 'string') : [];
    return [{ appVersion, digests: Object.fromEntries(digests), error, findings: texts, at }];
  });
}
