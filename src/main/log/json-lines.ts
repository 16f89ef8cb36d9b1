// The application's log: one JSON object a line in a file that rotates, and the newest entries in memory.
// A write that fails never reaches the caller: it is counted, retried and reported once the file works again.

import { appendFileSync, closeSync, fstatSync, openSync, readSync, renameSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { errorMessage, makeFolder } from '@orvane/base';

export type LogLevel = 'info' | 'warn' | 'error';
type LogScalar = string | number | boolean | null;
type LogValue = LogScalar | readonly LogScalar[];
/** A field that is undefined is left out. */
export type LogFields = Readonly<Record<string, LogValue | undefined>>;
/** What every part of the main process logs through. */
export type Log = (level: LogLevel, event: string, fields?: LogFields) => void;

interface LogEntry {
  ts: string;
  level: LogLevel;
  event: string;
  fields: Record<string, LogValue>;
}

/** How the file fares. The copied report tells a part of it. */
interface LogFileStatus {
  path: string;
  failingSince: string | null;
  error: string | null;
  dropped: number;
  failures: number;
  rotateError: string | null;
}

interface JsonLinesLoggerOptions {
  dir: string;

  // The application sets none of the others: they are for tests.

  file?: string;
  maxBytes?: number;
  now?: () => Date;
  /** Receives the text form of every entry that reaches the tail. */
  echo?: (line: string) => void;
  keepLines?: number;
}

const DEFAULT_MAX_BYTES = 4 * 1024 * 1024;
const DEFAULT_KEEP_LINES = 200;
const LOG_RETRY_MS = 5_000;
/** Entries between two looks at the file's size: it may grow a little beyond its limit. */
const ROTATE_CHECK_EVERY = 64;
const RESERVED_KEYS = new Set(['ts', 'level', 'event']);
const LINE_FEED = 0x0a;

/** The fields as they are kept: absent ones left out, lists copied, reserved names moved aside. */
export function cleanFields(fields: LogFields): Record<string, LogValue> {
  const clean: Record<string, LogValue> = {};
  for (const [name, value] of Object.entries(fields)) {
    if (value === undefined) continue;
    clean[RESERVED_KEYS.has(name) ? `field.${name}` : name] = Array.isArray(value) ? [...value] : value;
  }
  return clean;
}

/** The entry as it stands in the file. */
export function fileLine({ ts, level, event, fields }: LogEntry): string {
  return `${JSON.stringify({ ts, level, event, ...fields })}\n`;
}

function renderValue(value: LogValue): string {
  if (Array.isArray(value)) return `[${value.map(renderValue).join(',')}]`;
  return typeof value === 'string' && /[\s="]/.test(value) ? JSON.stringify(value) : String(value);
}

/** The entry as a person reads it. */
export function renderEntry({ ts, level, event, fields }: LogEntry): string {
  const words = Object.entries(fields).map(([name, value]) => `${name}=${renderValue(value)}`);
  return [ts, level, event, ...words].join(' ');
}

/** Not done to the whole line: all that stands before a capture file's name would be taken for a part of the name. */
function redactValue(value: LogValue, redact: (text: string) => string): LogValue {
  if (typeof value === 'string') return redact(value);
  if (!Array.isArray(value)) return value;
  return value.map((item: LogScalar) => (typeof item === 'string' ? redact(item) : item));
}

/** The newest entries, oldest first. */
class Tail {
  readonly #entries: LogEntry[] = [];
  readonly #keep: number;

  constructor(keep: number) {
    this.#keep = keep;
  }

  add(entry: LogEntry): void {
    this.#entries.push(entry);
    if (this.#entries.length > this.#keep) this.#entries.shift();
  }

  render(redact: (text: string) => string): string[] {
    return this.#entries.map(({ fields, ...entry }) => {
      const redacted = Object.entries(fields).map(([name, value]) => [name, redactValue(value, redact)]);
      return renderEntry({ ...entry, fields: Object.fromEntries(redacted) });
    });
  }
}

interface WriteFailure {
  since: string;
  error: string;
  retryAt: number;
  dropped: number;
}

/** Whether the file ends in the middle of a line, as a disk that ran full or a killed process leaves it. */
export function endsMidLine(path: string): boolean {
  let file: number;
  try {
    file = openSync(path, 'r');
  } catch {
    return false;
  }
  try {
    const { size } = fstatSync(file);
    const last = Buffer.alloc(1);
    return size > 0 && readSync(file, last, 0, 1, size - 1) === 1 && last[0] !== LINE_FEED;
  } finally {
    closeSync(file);
  }
}

/** The size of a file, 0 when there is none or it cannot be looked at. */
function sizeOf(path: string): number {
  try {
    return statSync(path).size;
  } catch {
    return 0;
  }
}

export class JsonLinesLogger {
  readonly path: string;
  readonly #dir: string;
  readonly #maxBytes: number;
  readonly #now: () => Date;
  readonly #echo: ((line: string) => void) | null;
  readonly #tail: Tail;
  #writes = 0;
  #closed = false;
  #failure: WriteFailure | null = null;
  #dropped = 0;
  #failures = 0;
  #rotateError: string | null = null;

  constructor(options: JsonLinesLoggerOptions) {
    this.#dir = options.dir;
    this.path = join(options.dir, options.file ?? 'pipeline.jsonl');
    this.#maxBytes = options.maxBytes ?? DEFAULT_MAX_BYTES;
    this.#now = options.now ?? (() => new Date());
    this.#echo = options.echo ?? null;
    this.#tail = new Tail(options.keepLines ?? DEFAULT_KEEP_LINES);
    try {
      makeFolder(this.#dir);
    } catch (error) {
      // Nothing is lost yet, and the first entry tries again.
      this.#failed(this.#now(), errorMessage(error), 0, 0);
    }
  }

  /** Logs one event. Never throws for the file system. */
  readonly log: Log = (level, event, fields = {}) => {
    const at = this.#now();
    const entry = { ts: at.toISOString(), level, event, fields: cleanFields(fields) };
    this.#write(at, entry);
    this.#show(entry);
  };

  tail(redact = (text: string) => text): string[] {
    return this.#tail.render(redact);
  }

  file(): LogFileStatus {
    return {
      path: this.path,
      failingSince: this.#failure?.since ?? null,
      error: this.#failure?.error ?? null,
      dropped: this.#dropped,
      failures: this.#failures,
      rotateError: this.#rotateError,
    };
  }

  /** Ends the writing; entries still reach the tail. */
  close(): void {
    this.#closed = true;
  }

  #show(entry: LogEntry): void {
    this.#tail.add(entry);
    this.#echo?.(renderEntry(entry));
  }

  #write(at: Date, entry: LogEntry): void {
    if (this.#closed) return;
    const failure = this.#failure;
    let text = fileLine(entry);
    let resumed: LogEntry | null = null;
    if (failure) {
      const wait = failure.retryAt - at.getTime();
      // A longer wait comes from a clock that was put back.
      if (wait > 0 && wait <= LOG_RETRY_MS) {
        failure.dropped += 1;
        this.#dropped += 1;
        return;
      }
      const { since, dropped } = failure;
      resumed = { ts: entry.ts, level: 'info', event: 'log.resumed', fields: { since, dropped } };
      text = fileLine(resumed) + text;
    }
    this.#rotateIfNeeded(at);
    try {
      if (resumed) makeFolder(this.#dir);
      if ((resumed || this.#writes === 0) && endsMidLine(this.path)) text = `\n${text}`;
      appendFileSync(this.path, text, { mode: 0o600 });
      this.#writes += 1;
    } catch (error) {
      this.#failed(at, errorMessage(error), 1);
      return;
    }
    if (resumed) {
      this.#failure = null;
      this.#show(resumed);
    }
  }

  #failed(at: Date, error: string, lost: number, retryInMs = LOG_RETRY_MS): void {
    this.#dropped += lost;
    const retryAt = at.getTime() + retryInMs;
    if (this.#failure) {
      this.#failure.error = error;
      this.#failure.retryAt = retryAt;
      this.#failure.dropped += lost;
      return;
    }
    this.#failures += 1;
    const since = at.toISOString();
    this.#failure = { since, error, retryAt, dropped: lost };
    const fields = { path: this.path, error, retryInMs };
    this.#show({ ts: since, level: 'error', event: 'log.write-failed', fields });
  }

  #rotateIfNeeded(at: Date): void {
    if (this.#writes % ROTATE_CHECK_EVERY !== 0) return;
    if (sizeOf(this.path) < this.#maxBytes) return;
    const rotated = `${this.path.replace(/\.jsonl$/, '')}.1.jsonl`;
    try {
      renameSync(this.path, rotated);
      this.#rotateError = null;
    } catch (error) {
      const first = this.#rotateError === null;
      this.#rotateError = errorMessage(error);
      if (!first) return;
      const fields = { path: rotated, error: this.#rotateError };
      this.#show({ ts: at.toISOString(), level: 'warn', event: 'log.rotate-failed', fields });
    }
  }
}
