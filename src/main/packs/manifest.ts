// Reads a data pack's manifest, which counts only with the signature of a release key.
import { PACK_MANIFEST_FILE, type PackManifest, readPackManifest } from '@orvane/catalog';
import { verifyRelease } from '@orvane/share';
import { CodedError, coded } from '@orvane/shared';

/**
 * Holds the bytes exactly as they were downloaded or stored. The signature is checked against
 * these bytes, so writing the manifest anew from its parsed form could break it.
 */
export interface SignedManifest {
  manifest: Uint8Array;
  signature: Uint8Array;
}

/** Fails with the reason for the player. */
export function trustedManifest(
  { manifest: bytes, signature }: SignedManifest,
  wanted: number,
  trustedKeys: readonly string[],
): PackManifest {
  const sequence = String(wanted);
  const expected = { purpose: 'catalog-pack', file: PACK_MANIFEST_FILE, trustedKeys } as const;
  // The signature comes first, so unsigned bytes do not reach the parser.
  const verified = verifyRelease(signature, bytes, expected);
  if (!verified.ok) throw new CodedError(coded('pack.untrusted', { sequence, detail: verified.errors[0]! }));
  const reading = readPackManifest(bytes);
  if (!reading.ok)
    throw new CodedError(coded('pack.manifest.invalid', { sequence, detail: reading.errors[0]! }));
  const { manifest } = reading;
  // A valid signature does not tell which pack was asked for: with 3 wanted, the signed manifest
  // of pack 2 is refused here.
  if (manifest.sequence !== wanted) {
    const named = String(manifest.sequence);
    throw new CodedError(coded('pack.manifest.otherPack', { sequence, named }));
  }
  return manifest;
}
