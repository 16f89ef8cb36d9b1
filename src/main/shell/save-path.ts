// Leads the player from folder to folder until they name a place to save, and asks before a file is replaced.
import { existsSync, statSync } from 'node:fs';
import { mkdir, readdir } from 'node:fs/promises';
import { dirname, extname, join, resolve } from 'node:path';
import type { Question, SaveChoice, SaveStep } from '../../window/boxes.ts';
import type { SaveOptions } from './shell.ts';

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
      problem: problem ?? look.problem,
      words: { name: words.name, save: words.save, cancel: words.cancel },
    });
    problem = null;
    if (choice === null) return null;
    if ('folder' in choice) {
      folder = resolve(folder, choice.folder);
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
    try {
      await mkdir(dirname(file), { recursive: true });
    } catch (error) {
      problem = (error as Error).message;
      continue;
    }
    if (!existsSync(file) || (await mayReplace(box, options, file))) return file;
  }
}

async function mayReplace(box: SaveBox, { title, words }: SaveOptions, file: string): Promise<boolean> {
  const question = { title, message: words.exists(file), buttons: [words.replace, words.cancel] };
  return (await box.ask({ ...question, default: 1, cancel: 1 })) === 0;
}

/** Also for a link to a folder; not for one that leads nowhere. */
function isFolder(path: string): boolean {
  return existsSync(path) && statSync(path).isDirectory();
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
    const entries = (await readdir(folder, { withFileTypes: true }))
      .filter(({ name }) => !name.startsWith('.'))
      .sort((a, b) => a.name.localeCompare(b.name));
    const folders = entries.filter(
      (entry) => entry.isDirectory() || (entry.isSymbolicLink() && isFolder(join(folder, entry.name))),
    );
    const files = entries.filter(
      (entry) => entry.isFile() && extname(entry.name).toLowerCase() === extension,
    );
    return { folders: folders.map(({ name }) => name), files: files.map(({ name }) => name), problem: null };
  } catch (error) {
    return { folders: [], files: [], problem: (error as Error).message };
  }
}
