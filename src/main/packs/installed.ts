// The data packs in the data directory: each in a folder of its number, and a pointer to the one to use from the next start.

import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { errorMessage, writeFileAtomic } from '@orvane/base';
import { PACK_MANIFEST_FILE, packDirSources, packIncompatibility, readPackPointer } from '@orvane/catalog';
import { useStatCatalog } from '@orvane/stats';
import { builtInGameData, type GameData } from './game-data.ts';
import { trustedManifest } from './manifest.ts';
import { packFault } from './self-check.ts';

const POINTER_FILE = 'current.json';
export const SIGNATURE_FILE = `${PACK_MANIFEST_FILE}.sig`;
/** What lies in the folder of a pack, also of one whose download was cut off. */
const PACK_PARTS = ['catalog', 'stats', 'protocol', PACK_MANIFEST_FILE, SIGNATURE_FILE];

export function packsFolder(dataDir: string): string {
  return join(dataDir, 'catalog-packs');
}

export function usePackFromNextStart(packs: string, sequence: number): void {
  writeFileAtomic(join(packs, POINTER_FILE), Buffer.from(`${JSON.stringify({ sequence })}\n`));
}

interface GameDataLaunch {
  dataDir: string;
  version: string;
  trustedKeys: readonly string[];
}

interface ActiveGameData extends GameData {
  /** Why the installed pack is not used, or what else went wrong with it. */
  problem: string | null;
}

/** Puts the installed pack in force, or else the built-in data: no pack keeps the application from starting. */
export function activateGameData({ dataDir, version, trustedKeys }: GameDataLaunch): ActiveGameData {
  const builtIn = builtInGameData();
  const packs = packsFolder(dataDir);
  const pointerFile = join(packs, POINTER_FILE);
  if (!existsSync(pointerFile)) return { ...builtIn, problem: null };
  try {
    const pointer = readPackPointer(readFileSync(pointerFile));
    if (pointer === null) throw new Error(`${POINTER_FILE} names no pack`);
    const { sequence } = pointer;
    const isNewer = sequence > builtIn.inUse.sequence;
    const folder = join(packs, String(sequence));
    const data = isNewer ? openPack(folder, sequence, { version, trustedKeys }) : builtIn;
    return { ...data, problem: removeOthers(packs, sequence) };
  } catch (error) {
    return { ...builtIn, problem: errorMessage(error) };
  }
}

function openPack(
  folder: string,
  sequence: number,
  { version, trustedKeys }: Omit<GameDataLaunch, 'dataDir'>,
): GameData {
  const read = (name: string) => readFileSync(join(folder, name));
  const signed = { manifest: read(PACK_MANIFEST_FILE), signature: read(SIGNATURE_FILE) };
  const manifest = trustedManifest(signed, sequence, trustedKeys);
  const problem = packIncompatibility(manifest, version) ?? packFault(folder, manifest)?.text;
  if (problem !== undefined) throw new Error(problem);
  const sources = packDirSources(folder);
  useStatCatalog(JSON.parse(readFileSync(sources.statsFile, 'utf8')));
  return { inUse: { source: 'pack', sequence, build: manifest.catalogBuild }, sources };
}

/**
 * Removes packs that a newer one has replaced, and what a cut-off download left. The pack in use stays even when the
 * built-in data is newer, as an older Orvane may be started again. Returns what went wrong.
 */
function removeOthers(packs: string, sequence: number): string | null {
  try {
    for (const name of readdirSync(packs)) {
      const folder = join(packs, name);
      const isPack = /^[0-9]+$/.test(name) && holdsOnlyPack(folder);
      if (isPack && name !== String(sequence)) rmSync(folder, { recursive: true });
    }
    return null;
  } catch (error) {
    return errorMessage(error);
  }
}

/**
 * Whether the folder can be deleted. The packs' folder may be a link to a folder of the player's, where "2026" holds
 * photos.
 */
function holdsOnlyPack(folder: string): boolean {
  return readdirSync(folder).every((name) => PACK_PARTS.includes(name));
}
