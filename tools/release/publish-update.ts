// Puts an installer into the folder of an update feed, and names it there as the newest release, signed.
import { createHash } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { installerFileName, parseLatestYml, type ShareKeypair, UPDATE_FEED_FILE } from '@orvane/share';
import { readReleaseKey, signRelease } from './sign.ts';

interface UpdateRelease {
  version: string;
  installer: string;
  keypair: ShareKeypair;
}

export function publishUpdate(folder: string, { version, installer, keypair }: UpdateRelease): void {
  const program = readFileSync(installer);
  const file = installerFileName(version);
  const sha512 = createHash('sha512').update(program).digest('base64');
  // The form of a feed names the file and its hash twice, and the application refuses any other form.
  const feed = [
    `version: ${version}`,
    'files:',
    `  - url: ${file}`,
    `    sha512: ${sha512}`,
    `    size: ${program.length}`,
    `path: ${file}`,
    `sha512: ${sha512}`,
    `releaseDate: '${new Date().toISOString()}'`,
    '',
  ].join('\n');
  if (parseLatestYml(feed) === null) throw new Error(`This is no release: ${feed}`);
  const bytes = Buffer.from(feed);
  const signature = signRelease({ purpose: 'update-feed', file: UPDATE_FEED_FILE, bytes }, keypair);
  mkdirSync(folder, { recursive: true });
  // The feed comes last: whoever reads the new one finds its installer and its signature.
  writeFileSync(join(folder, file), program);
  writeFileSync(join(folder, `${UPDATE_FEED_FILE}.sig`), JSON.stringify(signature));
  writeFileSync(join(folder, UPDATE_FEED_FILE), bytes);
}

if (import.meta.main) {
  const [folder, version, installer, keyFile] = process.argv.slice(2);
  if (!folder || !version || !installer || !keyFile) {
    console.error('Usage: publish-update.ts FOLDER VERSION INSTALLER KEY_FILE');
    process.exit(2);
  }
  const keypair = readReleaseKey(keyFile);
  publishUpdate(folder, { version, installer, keypair });
  console.log(`${folder}: version ${version}, signed with ${keypair.publicKey}`);
}
