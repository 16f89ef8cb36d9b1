// Makes the file in which contributions leave: all of them in one signed envelope.
import { closeSync, openSync, readSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { setImmediate } from 'node:timers/promises';
import { sha256Hex } from '@orvane/base';
import { canonicalJson } from './canonical-json.ts';
import { CONTRIBUTION_SCHEMA_VERSION, type RankedMatchContribution } from './contribution.ts';
import { digestOfText } from './digest.ts';
import type { JsonObject } from './findings.ts';
import { bundleSchema, validateAgainstSchema } from './json-schema.ts';
import { type ShareKeypair, signBytes } from './keypair.ts';
import { ShareError } from './share-error.ts';

export const BUNDLE_VERSION = 1;
export const MAX_BUNDLE_CONTRIBUTIONS = 10_000;
/** More than the file of a bundle needs for everything but its contributions. */
export const ENVELOPE_BYTES = 1024;

export interface ContributionBundle {
  bundleVersion: typeof BUNDLE_VERSION;
  createdAt: string;
  installation: Installation;
  contributions: RankedMatchContribution[];
  /** Over the canonical JSON of all other members. */
  signature: string;
}

export interface Installation {
  publicKey: string;
  appVersion: string;
  schemaVersion: typeof CONTRIBUTION_SCHEMA_VERSION;
}

export interface BundleOptions {
  keypair: ShareKeypair;
  appVersion: string;
  createdAt: string;
  signal?: AbortSignal | undefined;
}

export interface WrittenBundle {
  path: string;
  bytes: number;
  sha256: string;
  /** The digest of each contribution by match, in the order of the bundle. */
  digests: ReadonlyMap<string, string>;
}

/**
 * The contributions must have been checked already. After a failure, the caller removes the file. Null when there is no
 * contribution.
 */
export async function writeBundle(
  path: string,
  contributions: Iterable<RankedMatchContribution>,
  { keypair, appVersion, createdAt, signal }: BundleOptions,
): Promise<WrittenBundle | null> {
  const { publicKey } = keypair;
  const installation: Installation = { publicKey, appVersion, schemaVersion: CONTRIBUTION_SCHEMA_VERSION };
  // The caller's `appVersion` may be too long for the schema.
  const { installation: form } = bundleSchema().properties as Record<string, JsonObject>;
  const findings = validateAgainstSchema(form!, installation, { path: '$.installation' });
  if (findings.length > 0) throw new ShareError('Refusing to write an invalid bundle', findings);

  // Contributions are megabytes of text, so there is a pause after each. Each is written twice: the canonical text is
  // signed, and the file gets a text with its members in an order that people can read.
  const texts: string[] = [];
  const canonicalTexts: string[] = [];
  const digests = new Map<string, string>();
  for (const contribution of contributions) {
    signal?.throwIfAborted();
    const text = canonicalJson(contribution);
    canonicalTexts.push(text);
    texts.push(JSON.stringify(contribution));
    digests.set(contribution.matchId, digestOfText(text, contribution));
    await setImmediate();
  }
  if (digests.size === 0) return null;
  const envelope = { bundleVersion: BUNDLE_VERSION, createdAt, installation, contributions: [] };
  const signature = signBytes(keypair, Buffer.from(filled(canonicalJson(envelope), canonicalTexts)));
  const file = Buffer.from(`${filled(JSON.stringify({ ...envelope, signature }), texts)}\n`);
  await writeFile(path, file, { flush: true });
  return { path, bytes: file.length, sha256: sha256Hex(file), digests };
}

/** Puts the texts of contributions into the text of a bundle without any. */
function filled(envelope: string, contributions: readonly string[]): string {
  return envelope.replace('"contributions":[]', () => `"contributions":[${contributions}]`);
}

/** Who made a bundle; null for any other file. Only the start is read, so the file may be cut off in the middle. */
export function installationOf(path: string): Installation | null {
  try {
    const file = openSync(path, 'r');
    try {
      const start = Buffer.alloc(ENVELOPE_BYTES);
      const [head] = start.toString('utf8', 0, readSync(file, start)).split(',"contributions":[', 1);
      return (JSON.parse(`${head}}`) as ContributionBundle).installation ?? null;
    } finally {
      closeSync(file);
    }
  } catch {
    return null;
  }
}
