// Publishes game data as a signed data pack, in a folder that a web server can offer as it is. Later packs are added to
// the same folder.

import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { sha256Hex } from '@orvane/base';
import {
  listPackPaths,
  PACK_FORMAT,
  PACK_MANIFEST_FILE,
  PACK_REMOTE,
  type PackManifest,
  type PackSources,
  packSourceFile,
  readPackBuild,
  readPackFormats,
  readPackManifest,
} from '@orvane/catalog';
import type { ShareKeypair } from '@orvane/share';
import { builtInGameData } from '../../src/main/packs/game-data.ts';
import { readReleaseKey, signRelease } from './sign.ts';

interface PackRelease {
  sequence: number;
  minAppVersion: string;
  sources: PackSources;
  keypair: ShareKeypair;
}

/** The file that names the newest pack is written last. Until then, applications still get the earlier pack. */
export function publishPack(
  folder: string,
  { sequence, minAppVersion, sources, keypair }: PackRelease,
): void {
  const files = listPackPaths(sources).map((path) => {
    const bytes = readFileSync(packSourceFile(sources, path));
    const sha256 = sha256Hex(bytes);
    writeTo(join(folder, PACK_REMOTE.file(sha256)), bytes);
    return { path, sha256, bytes: bytes.length };
  });
  const manifest: PackManifest = {
    packFormat: PACK_FORMAT,
    sequence,
    createdAt: new Date().toISOString(),
    minAppVersion,
    // The commit of the repository that the data was taken from. Generated data has none.
    commit: null,
    ...readPackBuild(sources),
    formats: readPackFormats(sources),
    files,
  };
  const bytes = Buffer.from(`${JSON.stringify(manifest, null, 2)}\n`);
  const reading = readPackManifest(bytes);
  if (!reading.ok) throw new Error(`This is no pack: ${reading.errors.join('; ')}`);
  const signature = signRelease({ purpose: 'catalog-pack', file: PACK_MANIFEST_FILE, bytes }, keypair);
  writeTo(join(folder, PACK_REMOTE.manifest(sequence)), bytes);
  writeTo(join(folder, PACK_REMOTE.signature(sequence)), JSON.stringify(signature));
  writeTo(join(folder, PACK_REMOTE.latest), JSON.stringify({ sequence }));
}

function writeTo(target: string, content: string | Uint8Array): void {
  mkdirSync(dirname(target), { recursive: true });
  writeFileSync(target, content);
}

if (import.meta.main) {
  const [folder, sequence, minAppVersion, keyFile] = process.argv.slice(2);
  if (!folder || !sequence || !minAppVersion || !keyFile) {
    console.error('Usage: publish-pack.ts FOLDER SEQUENCE MIN_APP_VERSION KEY_FILE');
    process.exit(2);
  }
  const keypair = readReleaseKey(keyFile);
  const { sources } = builtInGameData();
  publishPack(folder, { sequence: Number(sequence), minAppVersion, sources, keypair });
  console.log(`${folder}: pack ${sequence}, signed with ${keypair.publicKey}`);
}
