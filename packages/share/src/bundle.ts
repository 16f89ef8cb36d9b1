// Makes the file in which contributions leave: all of them in one signed envelope.
import { createHash } from 'node:crypto';
import { inSteps } from '@orvane/store';
import { canonicalBytes, canonicalJson } from './canonical.ts';
import { CONTRIBUTION_SCHEMA_VERSION, type RankedMatchContribution } from './contribution.ts';
import { listed, validateContribution } from './contribution-policy.ts';
import { contributionDigest } from './digest.ts';
import { type ShareKeypair, signManyBytes } from './keypair.ts';
import { bundleSchema, MAX_FINDINGS, validateAgainstSchema } from './schema.ts';
import { ShareError } from './share-error.ts';

export const BUNDLE_VERSION = 1;
export const MAX_BUNDLE_CONTRIBUTIONS = 10_000;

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

export interface EncodedBundle {
  bytes: Uint8Array;
  sha256: string;
  createdAt: string;
  installation: Installation;
  /** The digest of each contribution by match, in the order of the bundle. */
  digests: ReadonlyMap<string, string>;
}

/**
 * A bundle holds megabytes, so it is made contribution by contribution, and no copy of it as a whole is ever parsed or
 * written. What a receiver would refuse is refused here. Null when there is no contribution.
 */
export async function encodeBundle(
  contributions: Iterable<RankedMatchContribution>,
  { keypair, appVersion, createdAt, signal }: BundleOptions,
): Promise<EncodedBundle | null> {
  const { publicKey } = keypair;
  const installation: Installation = { publicKey, appVersion, schemaVersion: CONTRIBUTION_SCHEMA_VERSION };
  const made = JSON.stringify(createdAt);
  const versioned = `"bundleVersion":${BUNDLE_VERSION}`;
  const file = [
    Buffer.from(
      `{${versioned},"createdAt":${made},"installation":${JSON.stringify(installation)},"contributions":[`,
    ),
  ];
  const signed: Uint8Array[] = [Buffer.from(`{${versioned},"contributions":[`)];
  const sha256 = createHash('sha256').update(file[0]!);
  const digests = new Map<string, string>();
  const findings: string[] = [];

  function* addAll(): Generator<void, void> {
    for (const contribution of contributions) {
      const { matchId } = contribution;
      const at = `$.contributions[${digests.size}]`;
      if (digests.has(matchId)) findings.push(`$.contributions: match ${matchId} appears more than once`);
      if (findings.length <= MAX_FINDINGS) findings.push(...validateContribution(contribution, at));
      const separator = digests.size === 0 ? '' : ',';
      const text = Buffer.from(separator + JSON.stringify(contribution));
      sha256.update(text);
      file.push(text);
      signed.push(Buffer.from(separator), canonicalBytes(contribution));
      digests.set(matchId, contributionDigest(contribution));
      yield;
    }
  }
  await inSteps(addAll(), signal);
  if (digests.size > MAX_BUNDLE_CONTRIBUTIONS) {
    throw new ShareError(
      `A bundle holds at most ${MAX_BUNDLE_CONTRIBUTIONS} contributions, got ${digests.size}`,
    );
  }
  if (digests.size === 0) return null;
  findings.unshift(...envelopeFindings(createdAt, installation));
  if (findings.length > 0) {
    throw new ShareError('Refusing to write an invalid bundle', listed('$', findings));
  }

  signed.push(Buffer.from(`],"createdAt":${made},"installation":${canonicalJson(installation)}}`));
  const signature = await signManyBytes(keypair, Buffer.concat(signed));
  const end = Buffer.from(`],"signature":"${signature}"}\n`);
  file.push(end);
  return {
    bytes: Buffer.concat(file),
    sha256: sha256.update(end).digest('hex'),
    createdAt,
    installation,
    digests,
  };
}

/** Who made a bundle, from the first bytes of its file; null when they are not those of a bundle. */
export function installationIn(start: Uint8Array): Installation | null {
  const [head = ''] = new TextDecoder().decode(start).split(',"contributions":[', 1);
  try {
    return (JSON.parse(`${head}}`) as ContributionBundle).installation ?? null;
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
