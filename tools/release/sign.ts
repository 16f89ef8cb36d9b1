// Signs what the application downloads: a data pack's manifest, or the update feed.
import { createPrivateKey } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { sha256Hex } from '@orvane/base';
import {
  canonicalBytes,
  keypairOf,
  type ReleasePurpose,
  type ReleaseSignature,
  type ShareKeypair,
  signBytes,
} from '@orvane/share';

interface SignedFile {
  purpose: ReleasePurpose;
  file: string;
  bytes: Uint8Array;
}

export function readReleaseKey(file: string): ShareKeypair {
  const key = createPrivateKey(readFileSync(file));
  // `keypairOf` would refuse it too, but with the advice for a player's own key: to let a new one be made.
  if (key.asymmetricKeyType !== 'ed25519') {
    throw new Error(`${file} is not an Ed25519 private key, and releases are signed with no other`);
  }
  return keypairOf(key, file);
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
  return { ...statement, signature: signBytes(keypair, canonicalBytes(statement)) };
}
