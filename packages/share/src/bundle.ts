// Makes the file in which contributions leave: all of them in one signed envelope.
import { createHash } from 'node:crypto';
import { closeSync, openSync, readSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { canonicalJson } from './canonical-json.ts';
import { CONTRIBUTION_SCHEMA_VERSION, type RankedMatchContribution } from './contribution.ts';
import { digestOfText } from './digest.ts';
import { bundleSchema, validateAgainstSchema } from './json-schema.ts';
import { type ShareKeypair, signBytes } from './keypair.ts';
import { ShareError } from './share-error.ts';

export const BUNDLE_VERSION = 1;
export const MAX_BUNDLE_CONTRIBUTIONS = 10_000;
/** What a bundle takes beside its contributions. */
export const ENVELOPE_BYTES = 1024;
/** Few enough that whatever else is waiting soon gets its turn. */
const CONTRIBUTIONS_AT_ONCE = 4;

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
  keypair: Pick<ShareKeypair, 'publicKey' | 'privateKey'>;
  appVersion: string;
  createdAt: string;
  signal?: AbortSignal | undefined;
}

export interface WrittenBundle {
  path: string;
  bytes: number;
  sha256: string;
  installation: Installation;
  /** The digest of each contribution by match, in the order of the bundle. */
  digests: ReadonlyMap<string, string>;
}

/**
 * Takes contributions that are checked already, and writes them one by one: together they are megabytes. Whoever asked
 * for the file removes it after a failure. Null when there is no contribution.
 */
export async function writeBundle(
  path: string,
  contributions: Iterable<RankedMatchContribution>,
  { keypair, appVersion, createdAt, signal }: BundleOptions,
): Promise<WrittenBundle | null> {
  const { publicKey } = keypair;
  const installation: Installation = { publicKey, appVersion, schemaVersion: CONTRIBUTION_SCHEMA_VERSION };
  const findings = envelopeFindings(createdAt, installation);
  if (findings.length > 0) throw new ShareError('Refusing to write an invalid bundle', findings);

  await using file = await open(path, 'w');
  const sha256 = createHash('sha256');
  let bytes = 0;
  let unwritten: Uint8Array[] = [];
  const write = (text: string) => {
    const part = Buffer.from(text);
    sha256.update(part);
    bytes += part.length;
    unwritten.push(part);
  };
  const flush = async () => {
    await file.writeFile(Buffer.concat(unwritten));
    unwritten = [];
  };
  const version = `"bundleVersion":${BUNDLE_VERSION}`;
  const made = `"createdAt":${JSON.stringify(createdAt)}`;
  write(`{${version},${made},"installation":${JSON.stringify(installation)},"contributions":[`);
  /** The canonical text of all members but the signature. */
  const signed: Uint8Array[] = [Buffer.from(`{${version},"contributions":[`)];
  const digests = new Map<string, string>();
  for (const contribution of contributions) {
    signal?.throwIfAborted();
    const separator = digests.size === 0 ? '' : ',';
    const text = canonicalJson(contribution);
    signed.push(Buffer.from(separator + text));
    digests.set(contribution.matchId, digestOfText(text, contribution));
    write(separator + JSON.stringify(contribution));
    if (digests.size % CONTRIBUTIONS_AT_ONCE === 0) await flush();
  }
  if (digests.size === 0) return null;
  signed.push(Buffer.from(`],${made},"installation":${canonicalJson(installation)}}`));
  write(`],"signature":"${signBytes(keypair, Buffer.concat(signed))}"}\n`);
  await flush();
  await file.sync();
  return { path, bytes, sha256: sha256.digest('hex'), installation, digests };
}

/** Who made a bundle, as the start of its file tells, though its end may be missing; null for any other file. */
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

/** What is wrong with a bundle apart from its contributions and its signature. */
function envelopeFindings(createdAt: string, installation: Installation): string[] {
  const { properties, ...schema } = bundleSchema();
  const { contributions: _, signature: __, ...own } = properties as Record<string, unknown>;
  const envelope = { bundleVersion: BUNDLE_VERSION, createdAt, installation };
  return validateAgainstSchema({ ...schema, properties: own, required: Object.keys(own) }, envelope);
}
