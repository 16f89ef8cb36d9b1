// Leads the player from folder to folder until they name a place to save, and asks before a file is replaced. The
// browser's own dialog for saving would not tell the path, and an export writes further files beside the chosen one.
import { existsSync, type Stats, statSync } from 'node:fs';
import { access, mkdir, readdir } from 'node:fs/promises';
import { dirname, extname, join, parse, resolve } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { errorMessage } from '@orvane/base';
import type { Question, SaveChoice, SaveStep } from '../../window/window-calls.ts';
import type { SaveOptions, SaveWords } from './shell.ts';

const IS_WINDOWS = process.platform === 'win32';
/** The characters that Windows allows in no name. What follows a colon would be written where no folder shows it. */
const FORBIDDEN = '< > : " | ? *';
const DRIVES = Array.from('ABCDEFGHIJKLMNOPQRSTUVWXYZ', (letter) => `${letter}:`);
/** A drive that takes longer, as one of a network that is gone, is not offered. */
const DRIVE_ANSWERS_MS = 300;

export interface SaveBox {
  show(step: SaveStep): Promise<SaveChoice>;
  ask(question: Question): Promise<number>;
}

export async function chooseSavePath(
  box: SaveBox,
  options: SaveOptions,
  start: string,
): Promise<string | null> {
  const { title, words } = options;
  const extension = extname(options.name).toLowerCase();
  let folder = nearestFolder(start);
  let name = options.name;
  let problem: string | null = null;
  for (;;) {
    const look = await lookInto(folder, extension);
    const choice = await box.show({
      title,
      folder,
      ...look,
      name,
      kind: `${options.kind} (${extension})`,
      problem: problem ?? look.problem,
      words: { name: words.name, save: words.save, cancel: words.cancel },
    });
    problem = null;
    if (choice === null) return null;
    if (choice.folder !== undefined) {
      name = choice.name;
      // With the slash, "D:" means the top folder of that drive.
      folder = resolve(folder, `${choice.folder}/`);
      continue;
    }
    // A name may also be a path, into this folder or from the root.
    const path = resolve(folder, choice.name.trim());
    if (isFolder(path)) {
      folder = path;
      continue;
    }
    name = choice.name.trim();
    const file = extname(path).toLowerCase() === extension ? path : path + extension;
    problem = await makeFolderFor(file, words);
    if (problem === null && (!existsSync(file) || (await mayReplace(box, options, file)))) return file;
  }
}

/** Makes the folder for a file. Answers why no file can have this path; null when the folder is there. */
async function makeFolderFor(file: string, words: SaveWords): Promise<string | null> {
  const names = file.slice(parse(file).root.length);
  if (IS_WINDOWS && FORBIDDEN.split(' ').some((sign) => names.includes(sign)))
    return words.characters(FORBIDDEN);
  try {
    await mkdir(dirname(file), { recursive: true });
    return null;
  } catch (error) {
    return errorMessage(error);
  }
}

async function mayReplace(box: SaveBox, { title, words }: SaveOptions, file: string): Promise<boolean> {
  const question = { title, message: words.exists(file), buttons: [words.replace, words.cancel] };
  return (await box.ask({ ...question, default: 1, cancel: 1 })) === 0;
}

/** What lies there, or where a link leads; null for one that leads nowhere. */
function followed(path: string): Stats | null {
  return existsSync(path) ? statSync(path) : null;
}

function isFolder(path: string): boolean {
  return followed(path)?.isDirectory() ?? false;
}

/** The folder itself, or the first one above it that is there. */
export function nearestFolder(folder: string): string {
  return isFolder(folder) || dirname(folder) === folder ? folder : nearestFolder(dirname(folder));
}

async function lookInto(
  folder: string,
  extension: string,
): Promise<Pick<SaveStep, 'folders' | 'files' | 'problem'>> {
  try {
    const drives = await otherDrives(folder);
    const entries = (await readdir(folder, { withFileTypes: true }))
      .filter(({ name }) => !name.startsWith('.'))
      .sort((a, b) => a.name.localeCompare(b.name));
    // Windows calls what lies in a synced folder a link.
    const namesOf = (kind: 'isDirectory' | 'isFile') =>
      entries
        .filter((entry) => (entry.isSymbolicLink() ? followed(join(folder, entry.name)) : entry)?.[kind]())
        .map(({ name }) => name);
    return {
      folders: [...drives, ...namesOf('isDirectory')],
      files: namesOf('isFile').filter((name) => extname(name).toLowerCase() === extension),
      problem: null,
    };
  } catch (error) {
    return { folders: [], files: [], problem: errorMessage(error) };
  }
}

/** The drives of Windows, except the one that the folder is on. */
async function otherDrives(folder: string): Promise<string[]> {
  if (!IS_WINDOWS) return [];
  const isThere = await Promise.all(
    DRIVES.map((drive) => {
      const answer = access(`${drive}/`).then(
        () => true,
        () => false,
      );
      return Promise.race([answer, wait(DRIVE_ANSWERS_MS, false, { ref: false })]);
    }),
  );
  return DRIVES.filter((drive, index) => isThere[index] && !folder.toUpperCase().startsWith(drive));
}
