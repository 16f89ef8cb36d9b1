// Keeps what was found out about each match beside the database, so that no start of the application reads them all again.
import { createReadStream } from 'node:fs';
import { appendFile, writeFile } from 'node:fs/promises';
import type { Verdict } from './which-matches.ts';

/**
 * Raise it with every change to what a contribution holds or to which matches can be shared, and with a migration that
 * changes stored matches: all of them are then looked at anew.
 */
const REVISION = 1;
/** So many are written together: all of a long history would take a while. */
const LINES_AT_ONCE = 500;

export class KeptVerdicts {
  readonly #path: string | null;
  readonly #heading: string;
  /**
   * What came of each match, behind the stamp for which it holds. As texts, a hundred thousand of them cost the garbage
   * collector no time.
   */
  readonly #verdicts = new Map<string, string>();
  #unsaved: string[] = [];
  #saving = Promise.resolve();
  #loading: Promise<void> | null = null;

  /** Without a path, they are only kept in memory. `clientBuild` names the program in every contribution. */
  constructor(path: string | null, clientBuild: string | null) {
    this.#path = path;
    this.#heading = JSON.stringify([REVISION, clientBuild]);
  }

  load(): Promise<void> {
    this.#loading ??= this.#load();
    return this.#loading;
  }

  async #load(): Promise<void> {
    if (this.#path === null) return;
    let lines = 0;
    /** What a piece of the file ends with: the beginning of a line. */
    let rest = '';
    const take = (line: string) => {
      const tab = line.indexOf('\t');
      if (lines++ > 0) this.#verdicts.set(line.slice(0, tab), line.slice(tab + 1));
      else if (line !== this.#heading) throw new Error('Written by another version');
    };
    try {
      for await (const piece of createReadStream(this.#path, { encoding: 'utf8' }) as AsyncIterable<string>) {
        const parts = (rest + piece).split('\n');
        rest = parts.pop()!;
        parts.forEach(take);
      }
      take(rest);
      // Else most of it is outdated, and would only grow.
      if (lines <= 2 * this.#verdicts.size + 1) return;
    } catch {
      // Without it, all matches are read anew.
    }
    this.#verdicts.clear();
    await writeFile(this.#path, this.#heading, { mode: 0o600 }).catch(() => {});
  }

  /** Null for a match that is new, or has changed since. */
  get(matchId: string, stamp: string): Verdict | null {
    const verdict = this.#verdicts.get(matchId);
    if (!verdict?.startsWith(`${stamp}\t`)) return null;
    try {
      return JSON.parse(verdict.slice(stamp.length));
    } catch {
      // The application ended while it wrote this line.
      return null;
    }
  }

  set(matchId: string, stamp: string, outcome: Verdict): void {
    const verdict = `${stamp}\t${JSON.stringify(outcome)}`;
    this.#verdicts.set(matchId, verdict);
    if (this.#path !== null) this.#unsaved.push(`\n${matchId}\t${verdict}`);
    if (this.#unsaved.length >= LINES_AT_ONCE) void this.save();
  }

  /** The match is read anew, and what comes of it replaces what the file tells. */
  forget(matchId: string): void {
    this.#verdicts.delete(matchId);
  }

  /** A disk that takes nothing only costs the next start its time. */
  save(): Promise<void> {
    const lines = this.#unsaved.splice(0).join('');
    const path = this.#path;
    if (path !== null && lines !== '') {
      this.#saving = this.#saving.then(() => appendFile(path, lines)).catch(() => {});
    }
    return this.#saving;
  }
}
