// Signs a file that the application downloads, a data pack's manifest or the update feed, and writes its ".sig" beside it.

import { createPrivateKey } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { basename } from 'node:path';
import { sha256Hex } from '@orvane/base';
import {
  keypairOf,
  RELEASE_PURPOSES,
  type ReleasePurpose,
  type ReleaseSignature,
  releaseSigningBytes,
  type ShareKeypair,
  signBytes,
} from '@orvane/share';

interface SignedFile {
  purpose: ReleasePurpose;
  file: string;
  bytes: Uint8Array;
}

export function signRelease({ purpose, file, bytes }: SignedFile, keypair: ShareKeypair): ReleaseSignature {
  const statement = {
    signatureVersion: 1,
    purpose,
    file,
    sha256: sha256Hex(bytes),
    bytes: bytes.length,
    publicKey: keypair.publicKey,
  } as const;
  return { ...statement, signature: signBytes(keypair, releaseSigningBytes(statement)) };
}

if (import.meta.main) {
  const [purpose, path, keyFile] = process.argv.slice(2);
  const known = RELEASE_PURPOSES.find((name) => name === purpose);
  if (!known || !path || !keyFile) {
    console.error(`Usage: sign.ts ${RELEASE_PURPOSES.join('|')} FILE KEY_FILE`);
    process.exit(2);
  }
  const keypair = keypairOf(createPrivateKey(readFileSync(keyFile)), keyFile);
  const signed = signRelease({ purpose: known, file: basename(path), bytes: readFileSync(path) }, keypair);
  writeFileSync(`${path}.sig`, `${JSON.stringify(signed, null, 2)}\n`);
  console.log(`${path}.sig: signed with ${keypair.publicKey}`);
}
