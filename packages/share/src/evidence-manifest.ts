// The signed list beside each bundle: which capture stands behind each of its matches, or why there is none.

import { rmSync, writeFileSync } from 'node:fs';
import { basename } from 'node:path';
import { isPlainObject, renameRetrying, sha256Hex } from '@orvane/base';
import { canonicalBytes } from './canonical-json.ts';
import {
  fileFindings,
  fileNameFindings,
  instantFindings,
  memberFindings,
  publicKeyFindings,
  readJson,
  signatureFindings,
  versionFindings,
} from './findings.ts';
import { type ShareKeypair, signBytes, verifyBytes } from './keypair.ts';
import { ShareError } from './share-error.ts';
import { temporaryPath } from './split-bundles.ts';

const EVIDENCE_MANIFEST_VERSION = 1;
const EVIDENCE_MANIFEST_SUFFIX = '.evidence.json';

/** Why there is no slice: none was stored, its file is missing, was changed since, or cannot be read. */
const EVIDENCE_ABSENCES = ['no-slice', 'missing', 'changed', 'unreadable'] as const;

export type EvidenceAbsence = (typeof EVIDENCE_ABSENCES)[number];

export interface FileDigest {
  sha256: string;
  bytes: number;
}

/**
 * Exactly one of `slice` and `absent` is null. `matchesFindings` enforces this both before signing
 * and when reading.
 */
export interface EvidenceEntry {
  matchId: string;
  slice: FileDigest | null;
  /** Null when there is a slice. */
  absent: EvidenceAbsence | null;
}

/**
 * `signature` covers the canonical bytes of all the other members, so a change to any of their
 * values breaks it.
 */
export interface EvidenceManifest {
  manifestVersion: typeof EVIDENCE_MANIFEST_VERSION;
  createdAt: string;
  publicKey: string;
  bundle: FileDigest & { file: string };
  matches: EvidenceEntry[];
  signature: string;
}

interface ManifestOptions {
  keypair: ShareKeypair;
  createdAt: string;
  bundle: FileDigest & { path: string };
  matches: readonly EvidenceEntry[];
}

type ManifestValidation =
  { ok: true; manifest: EvidenceManifest; errors: [] } | { ok: false; errors: string[] };

/**
 * Each id has one spelling: '0' passes, '007' does not. The search for duplicates relies on this,
 * because it compares texts. At most 19 digits are allowed.
 */
export const MATCH_ID = /^(?:0|[1-9][0-9]{0,18})$/;
/**
 * `signature` is left out because it does not exist yet when a new manifest is checked. Validation
 * adds it to this list.
 */
const SIGNED_MEMBERS = ['manifestVersion', 'createdAt', 'publicKey', 'bundle', 'matches'];

/**
 * Runs the same shape checks as validation before it signs, and throws a `ShareError` with the
 * findings if there are any.
 */
export function createEvidenceManifest({
  keypair,
  createdAt,
  bundle: { path, sha256, bytes },
  matches,
}: ManifestOptions): EvidenceManifest {
  // Only the file name of the bundle is kept, so the folders in its path do not end up in the
  // manifest.
  const unsigned = {
    manifestVersion: EVIDENCE_MANIFEST_VERSION,
    createdAt,
    publicKey: keypair.publicKey,
    bundle: { file: basename(path), sha256, bytes },
    // Whatever else the entries may carry is not signed.
    matches: matches.map(({ matchId, slice, absent }) => ({
      matchId,
      slice: slice && { sha256: slice.sha256, bytes: slice.bytes },
      absent,
    })),
  } as const;
  const findings = shapeFindings(unsigned, SIGNED_MEMBERS);
  if (findings.length > 0) throw new ShareError('Refusing to sign an invalid evidence manifest', findings);
  // These must be the same bytes that `validateEvidenceManifest` rebuilds after taking the
  // signature off. A member added after signing would make verification fail.
  return { ...unsigned, signature: signBytes(keypair, canonicalBytes(unsigned)) };
}

export function sliceDigest(bytes: Uint8Array): FileDigest {
  return { sha256: sha256Hex(bytes), bytes: bytes.length };
}

/**
 * The ending is matched in any case: `a.JSON` gives `a.evidence.json`. A path without it just gets
 * the suffix.
 */
export function evidenceManifestPath(bundlePath: string): string {
  return bundlePath.replace(/\.json$/i, '') + EVIDENCE_MANIFEST_SUFFIX;
}

/**
 * The indentation has no bearing on the signature, which is checked against canonical bytes made
 * from the parsed value.
 */
export function serializeEvidenceManifest(manifest: EvidenceManifest): string {
  return `${JSON.stringify(manifest, null, 2)}\n`;
}

/** Written with the same permissions as its bundle: whoever may read one may read the other. */
export function writeEvidenceManifest(path: string, manifest: EvidenceManifest): void {
  // The text goes to a temporary file first, and is flushed to disk before the rename, so `path`
  // does not name a half-written manifest.
  const temporary = temporaryPath(path);
  try {
    writeFileSync(temporary, serializeEvidenceManifest(manifest), { flush: true });
    renameRetrying(temporary, path);
  } finally {
    // After a successful rename nothing is left to remove, and `force` keeps that from being an
    // error. After a failure this clears the leftover, and the error still reaches the caller.
    rmSync(temporary, { force: true });
  }
}

/**
 * Works in stages and stops at the first that fails: parsing, shape, signature. The key comes from
 * the manifest itself, so `ok` says that the content matches that key, not whose key it is.
 */
export function validateEvidenceManifest(input: string | Uint8Array): ManifestValidation {
  const read = readJson(input);
  if ('fault' in read) return { ok: false, errors: [read.fault] };
  const findings = shapeFindings(read.value, [...SIGNED_MEMBERS, 'signature']);
  if (findings.length > 0) return { ok: false, errors: findings };
  // The cast relies on the empty findings above, so the shape check has to stay before it.
  const manifest = read.value as EvidenceManifest;
  const { signature, ...signed } = manifest;
  if (!verifyBytes(manifest.publicKey, canonicalBytes(signed), signature)) {
    return { ok: false, errors: ['$.signature: does not verify under $.publicKey'] };
  }
  return { ok: true, manifest, errors: [] };
}

/**
 * Gathers the findings of all members instead of stopping at the first. Only a value that is no
 * object ends the check early, as it has no members to read.
 */
function shapeFindings(value: unknown, members: readonly string[]): string[] {
  if (!isPlainObject(value)) return ['$: must be an object'];
  return [
    ...memberFindings('$', value, members),
    ...versionFindings('$.manifestVersion', value.manifestVersion, EVIDENCE_MANIFEST_VERSION),
    ...instantFindings('$.createdAt', value.createdAt),
    ...publicKeyFindings('$.publicKey', value.publicKey),
    ...bundleFindings(value.bundle),
    ...matchesFindings(value.matches),
    ...(members.includes('signature') ? signatureFindings('$.signature', value.signature) : []),
  ];
}

function bundleFindings(bundle: unknown): string[] {
  if (!isPlainObject(bundle)) return ['$.bundle: must be an object'];
  return [
    ...memberFindings('$.bundle', bundle, ['file', 'sha256', 'bytes']),
    ...fileNameFindings('$.bundle.file', bundle.file, basename),
    ...fileFindings('$.bundle', bundle),
  ];
}

/**
 * A faulty entry does not stop the check of those after it. If entries 0 and 2 share an id, the
 * finding names `$.matches[2]`, the later one.
 */
function matchesFindings(matches: unknown): string[] {
  if (!Array.isArray(matches)) return ['$.matches: must be an array'];
  const seen = new Set<string>();
  return matches.flatMap((entry: unknown, index) => {
    const at = `$.matches[${index}]`;
    if (!isPlainObject(entry)) return [`${at}: must be an object`];
    const findings = memberFindings(at, entry, ['matchId', 'slice', 'absent']);
    const { matchId, slice, absent } = entry;
    if (typeof matchId !== 'string' || !MATCH_ID.test(matchId)) {
      findings.push(`${at}.matchId: must be a decimal id`);
    } else {
      if (seen.has(matchId)) findings.push(`${at}.matchId: ${matchId} appears more than once`);
      // Only well-formed ids are remembered, so two malformed ones are reported for their form and
      // not as duplicates.
      seen.add(matchId);
    }
    // A missing `slice` is undefined, not null, so it takes this branch and is reported as not
    // being an object.
    if (slice !== null) {
      findings.push(...sliceFindings(`${at}.slice`, slice));
      if (absent !== null) findings.push(`${at}.absent: must be null beside a slice`);
    } else if (!EVIDENCE_ABSENCES.some((reason) => reason === absent)) {
      const reasons = EVIDENCE_ABSENCES.join(', ');
      findings.push(`${at}.absent: a match without a slice must say why (${reasons})`);
    }
    return findings;
  });
}

function sliceFindings(at: string, slice: unknown): string[] {
  if (!isPlainObject(slice)) return [`${at}: must be an object`];
  return [...memberFindings(at, slice, ['sha256', 'bytes']), ...fileFindings(at, slice)];
}
