// Keeps the write-ahead log of a lost database away from the copy that a player put in its place.
import { closeSync, openSync, readdirSync, readSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { renameRetrying, unlessMissing } from '@orvane/base';

/** Where a database's header says how the file is written: 1 for a rollback journal, 2 for a write-ahead log. */
const MODES = { at: 18, rollbackJournal: 1, log: 2 };
/**
 * Where the header holds the name of the database's state, and the previous name. `WriteAheadLog` gives these names.
 */
const NAME_AT = 60;
const NAME_BEFORE_AT = 68;
const DATABASE_HEADER_BYTES = 100;
const FIRST_PAGE = 1;

/** SQLite's format of a log: a header, then one frame for each written page. A frame is a header and the page. */
const LOG_HEADER_BYTES = 32;
const LOG_MAGIC = 0x377f0682;
const FRAME_HEADER_BYTES = 24;
const MIN_PAGE_BYTES = 512;
const MAX_PAGE_BYTES = 65_536;

/**
 * Moves a log aside that belongs to another database. A killed process leaves its log behind, and SQLite would write it
 * into whatever database lies there next. A log belongs to a database if it holds the name of the database's state
 * (`WriteAheadLog`). A log of an earlier version holds no name, and stays.
 *
 * To be called before this process opens the database: closing the file here would lift the locks that SQLite has on it.
 * Returns the new path of the log, or null when it stayed.
 */
export function setForeignLogAside(databasePath: string): string | null {
  const log = `${databasePath}-wal`;
  if (isOwn(log, databasePath)) return null;
  const taken = new Set(listForeignLogs(databasePath));
  let place = 1;
  while (taken.has(foreignName(log, place))) place += 1;
  const aside = foreignName(log, place);
  renameRetrying(log, aside);
  return aside;
}

/** The logs that were set aside beside a database. */
export function listForeignLogs(databasePath: string): string[] {
  const folder = dirname(databasePath);
  const prefix = `${basename(databasePath)}-wal.foreign`;
  return readdirSync(folder)
    .filter((name) => name.startsWith(prefix))
    .map((name) => join(folder, name));
}

function foreignName(log: string, place: number): string {
  return place === 1 ? `${log}.foreign` : `${log}.foreign-${place}`;
}

function isOwn(log: string, databasePath: string): boolean {
  // The log is read before the database, because another process may be creating a new database and its log right now.
  const header = startOf(log, LOG_HEADER_BYTES);
  if (header.length === 0) return true;
  const database = startOf(databasePath, DATABASE_HEADER_BYTES);
  // The database is missing or empty. SQLite would now delete the log.
  if (database.length === 0) return false;
  const modes = database.subarray(MODES.at, MODES.at + 2);
  // No log was ever begun for a database in this mode, such as a copy made by `VACUUM INTO`.
  if (modes.every((mode) => mode === MODES.rollbackJournal)) return false;
  // SQLite itself refuses a database of any other mode.
  if (!modes.every((mode) => mode === MODES.log)) return true;
  const name = database.readUInt32BE(NAME_AT);
  let isNamed = false;
  for (const state of namesIn(log, header)) {
    if (state === name) return true;
    isNamed = true;
  }
  // If another process has changed both files while they were read, nothing is certain, and the log stays.
  const unchanged =
    startOf(databasePath, DATABASE_HEADER_BYTES).equals(database) &&
    startOf(log, LOG_HEADER_BYTES).equals(header);
  return !isNamed || !unchanged;
}

/** The names in a log. Each copy of the database's first page holds the name at that time, and the previous one. */
function* namesIn(path: string, header: Buffer): Generator<number, void> {
  if (header.length < LOG_HEADER_BYTES || header.readUInt32BE(0) !== LOG_MAGIC) return;
  const pageBytes = header.readUInt32BE(8);
  // The size of a page is a power of two, unless the header is damaged.
  if (pageBytes > MAX_PAGE_BYTES || pageBytes < MIN_PAGE_BYTES || (pageBytes & (pageBytes - 1)) !== 0) return;
  const frame = Buffer.alloc(FRAME_HEADER_BYTES + pageBytes);
  const page = frame.subarray(FRAME_HEADER_BYTES);
  const words = new Int32Array(frame.buffer);
  const sums: Sums = [header.readInt32BE(24), header.readInt32BE(28)];
  const file = openSync(path, 'r');
  try {
    for (
      let at = LOG_HEADER_BYTES;
      readSync(file, frame, 0, frame.length, at) === frame.length;
      at += frame.length
    ) {
      addWords(sums, words.subarray(0, 2));
      addWords(sums, words.subarray(FRAME_HEADER_BYTES / 4));
      // SQLite stops reading here, too. The rest is left over from an earlier log, or was cut off while it was written.
      // Only the checksum tells the latter: the frame's header can be new, and its page an earlier one with an old name.
      if (frame.readInt32BE(16) !== sums[0] || frame.readInt32BE(20) !== sums[1]) return;
      if (frame.readUInt32BE(0) !== FIRST_PAGE) continue;
      yield page.readUInt32BE(NAME_AT);
      yield page.readUInt32BE(NAME_BEFORE_AT);
    }
  } finally {
    closeSync(file);
  }
}

/** SQLite's checksum of a log, which goes on from frame to frame. */
type Sums = [number, number];

function addWords(sums: Sums, words: Int32Array): void {
  let [first, second] = sums;
  for (let index = 0; index < words.length; index += 2) {
    first = (first + words[index]! + second) | 0;
    second = (second + words[index + 1]! + first) | 0;
  }
  sums[0] = first;
  sums[1] = second;
}

/** The first bytes of a file: fewer when it is shorter, none when it is absent. */
function startOf(path: string, length: number): Buffer {
  // Another process removes its log when it closes the database, which can be right now.
  const file = unlessMissing(() => openSync(path, 'r'));
  if (file === null) return Buffer.alloc(0);
  try {
    const start = Buffer.alloc(length);
    return start.subarray(0, readSync(file, start, 0, length, 0));
  } finally {
    closeSync(file);
  }
}
