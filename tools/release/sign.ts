// Signs what the application downloads: a data pack's manifest, or the update feed.
import { sha256Hex } from '@orvane/base';
import {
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
