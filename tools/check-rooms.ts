// Checks the imports of every file against the table of rooms in ARCHITECTURE.md. A file may import from its own room
// and from the rooms that the table names, from some of those only types. Imports may not run in a circle: of two files
// or folders side by side, only one may need the other, even by way of a third.
import { globSync, readFileSync } from 'node:fs';
import { dirname, join, posix } from 'node:path';
import { fileURLToPath } from 'node:url';

/**
 * A row of the table. A folder stands for everything in it, or only for its own files when folders in it are rooms too.
 */
interface Room {
  folder: string;
  mayImport: readonly string[];
  mayImportTypes: readonly string[];
}

const ROOT = join(dirname(fileURLToPath(import.meta.url)), '..');
const HEAD = /^\| room \|.*\| may import \|$/m;
const NAMES = /`([^`]+\/)`/g;
/** Finds each import: whether it imports only types, and the name of what it imports. */
const IMPORT = /(?:^(?:import|export)\b( type\b)?[^;'"]*?\bfrom |^import |\bimport\()'([^']+)'/gm;

/** Reads the rooms from the first table whose head matches `HEAD`. */
export function readRooms(document: string): Room[] {
  const table = document.slice(document.search(HEAD)).split('\n\n', 1)[0]!;
  return table.split('\n').flatMap((row) => {
    const [, folders = '', , may = ''] = row.split('|');
    const [values = '', types = ''] = may.split('types of');
    const mayImport = namesIn(values);
    return namesIn(folders).map((folder) => ({ folder, mayImport, mayImportTypes: namesIn(types) }));
  });
}

function namesIn(cell: string): string[] {
  return [...cell.matchAll(NAMES)].map(([, name]) => name!);
}

/** Finds the wrong imports of one file, and describes each in a line of text. */
export function checkImports(rooms: readonly Room[], file: string, source: string): string[] {
  const room = roomOf(rooms, file);
  if (!room) return [`${file} stands in no room of the table in ARCHITECTURE.md`];
  return [...source.matchAll(IMPORT)].flatMap(([, type, name = '']) => {
    const target = targetOf(file, name);
    if (target === null || roomOf(rooms, target) === room) return [];
    const allowed = [...room.mayImport, ...(type ? room.mayImportTypes : [])];
    if (allowed.some((folder) => target.startsWith(folder))) return [];
    return [`${file}: ${room.folder} may not import ${type ? 'types of ' : ''}${name}`];
  });
}

/**
 * The innermost room that a path belongs to. A folder has no room if the table lacks it but names other folders beside
 * it.
 */
function roomOf(rooms: readonly Room[], path: string): Room | undefined {
  const around = rooms.filter(({ folder }) => path.startsWith(folder));
  const [room] = around.sort((a, b) => b.folder.length - a.folder.length);
  if (!room) return undefined;
  const isDivided = rooms.filter(({ folder }) => folder.startsWith(room.folder)).length > 1;
  return isDivided && path.includes('/', room.folder.length) ? undefined : room;
}

/**
 * Finds circles of imports among files or folders that stand side by side, and describes each in a line of text. The
 * linter only finds those of files.
 */
export function findCircles(sources: ReadonlyMap<string, string>): string[] {
  const needs = new Map<string, Set<string>>();
  for (const [file, source] of sources)
    for (const [, , name = ''] of source.matchAll(IMPORT)) {
      const target = targetOf(file, name);
      if (target === null || !sources.has(target)) continue;
      const [own, other] = sideBySide(file, target);
      if (own !== other) needs.getOrInsertComputed(own, () => new Set()).add(other);
    }
  const done = new Set<string>();
  const circles: string[] = [];
  const follow = (place: string, way: readonly string[]) => {
    const start = way.indexOf(place);
    if (start >= 0) circles.push(`Imports run in a circle: ${[...way.slice(start), place].join(' > ')}`);
    if (start >= 0 || done.has(place)) return;
    for (const next of needs.get(place) ?? []) follow(next, [...way, place]);
    done.add(place);
  };
  for (const place of needs.keys()) follow(place, []);
  return circles;
}

/** The first parts of two paths that differ: two files, or two folders that stand side by side. */
function sideBySide(a: string, b: string): [string, string] {
  const [names, others] = [a.split('/'), b.split('/')];
  const parting = names.findIndex((name, at) => name !== others[at]) + 1;
  return [names.slice(0, parting).join('/'), others.slice(0, parting).join('/')];
}

/** The path of an imported file or package, or null when it does not belong to this project. */
function targetOf(file: string, name: string): string | null {
  if (name.startsWith('.')) return posix.join(posix.dirname(file), name);
  const [scope, own, ...rest] = name.split('/');
  if (scope !== '@orvane') return null;
  return [own === 'shared' ? own : `packages/${own}`, ...rest, ''].join('/');
}

if (import.meta.main) {
  const rooms = readRooms(readFileSync(join(ROOT, 'ARCHITECTURE.md'), 'utf8'));
  const files = globSync('{shared,packages,src}/**/*.{ts,tsx}', {
    cwd: ROOT,
    exclude: ['**/node_modules', '**/*.test.{ts,tsx}', '**/test-*.ts'],
  });
  const sources = new Map(
    files.map((file) => [file.replaceAll('\\', '/'), readFileSync(join(ROOT, file), 'utf8')]),
  );
  const problems = [...sources].flatMap(([file, source]) => checkImports(rooms, file, source));
  problems.push(...findCircles(sources));
  for (const problem of problems) console.error(problem);
  if (problems.length > 0) {
    console.error('The table of rooms in ARCHITECTURE.md says what may import what.');
    process.exitCode = 1;
  }
}
