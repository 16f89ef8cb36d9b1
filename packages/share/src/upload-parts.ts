// Prepares what is uploaded: bundles that the intake service takes, each made when it is asked for.
import { basename } from 'node:path';
import { type EncodedBundle, encodeBundle, MAX_BUNDLE_CONTRIBUTIONS } from './bundle.ts';
import type { Candidate, ContributionChooser } from './choose.ts';
import type { ShareKeypair } from './keypair.ts';
import { ShareError } from './share-error.ts';
import { bundlePartPaths, DEFAULT_BUNDLE_BYTES, splitContributions } from './split.ts';

/** The most that the intake service takes in one bundle. */
export interface IntakeLimits {
  maxMatches: number;
  maxManifestBytes: number;
  maxBundleBytes: number;
}

export const INTAKE_LIMITS: IntakeLimits = {
  maxMatches: 3000,
  maxManifestBytes: 1024 * 1024,
  maxBundleBytes: 16 * 1024 * 1024,
};

const FILE_NAME = /^[A-Za-z0-9][A-Za-z0-9 ._()-]{0,122}\.json$/;

export interface PreparedPart extends EncodedBundle {
  fileName: string;
}

/** A match that fits into no bundle. */
export interface OversizeMatch {
  matchId: string;
  digest: string;
  /** The bound that it breaks. */
  error: string;
}

export interface UploadPartsOptions {
  /** What a single part is called. */
  fileName: string;
  appVersion: string;
  keypair: ShareKeypair;
  now: () => Date;
  limits?: IntakeLimits | undefined;
  maxBytes?: number | undefined;
  signal?: AbortSignal | undefined;
  /** Is told of each match that is given up. */
  onOversize: (match: OversizeMatch) => void;
}

export function isIntakeFileName(name: string): boolean {
  return FILE_NAME.test(name) && !/\.evidence\.json$/i.test(name);
}

/** The bounds that a bundle breaks, as English sentences. */
export function intakeBoundsErrors(
  {
    file,
    bundleBytes,
    matches,
    manifestBytes = 0,
  }: { file: string; bundleBytes: number; matches: number; manifestBytes?: number },
  { maxBundleBytes, maxMatches, maxManifestBytes }: IntakeLimits = INTAKE_LIMITS,
): string[] {
  const more = "more than the intake's";
  return [
    ...(isIntakeFileName(file) ? [] : [`the file name ${JSON.stringify(file)} is not one the intake takes`]),
    ...(bundleBytes > maxBundleBytes
      ? [`the bundle is ${bundleBytes} bytes, ${more} ${maxBundleBytes}`]
      : []),
    ...(matches > maxMatches ? [`the bundle carries ${matches} matches, ${more} ${maxMatches}`] : []),
    ...(manifestBytes > maxManifestBytes
      ? [`the evidence manifest is ${manifestBytes} bytes, ${more} ${maxManifestBytes}`]
      : []),
  ];
}

/** The name of a part, counted from 1. */
export function partName(base: string, index: number, total: number): string {
  return basename(bundlePartPaths(base, total)[index - 1] ?? base);
}

/**
 * Gives the bundles for the queued matches one by one. A caller that cannot use one, because the list of its evidence is
 * too long, answers "cut", and gets its matches in two halves.
 */
export async function* uploadParts(
  chooser: ContributionChooser,
  queued: readonly Candidate[],
  options: UploadPartsOptions,
): AsyncGenerator<PreparedPart, void, 'cut' | undefined> {
  const { fileName, limits = INTAKE_LIMITS, maxBytes = DEFAULT_BUNDLE_BYTES, now, onOversize } = options;
  if (!isIntakeFileName(fileName)) {
    throw new ShareError(`${JSON.stringify(fileName)} is not a bundle file name the intake takes`);
  }
  const pending = splitContributions(queued, {
    maxBytes: Math.min(maxBytes, limits.maxBundleBytes),
    maxContributions: Math.min(limits.maxMatches, MAX_BUNDLE_CONTRIBUTIONS),
  });
  let made = 0;
  for (let group = pending.shift(); group; group = pending.shift()) {
    const createdAt = now().toISOString();
    const bundle = await encodeBundle(chooser.contributions(group), { ...options, createdAt });
    if (bundle === null) continue;
    const name = partName(fileName, made + 1, made + 1 + pending.length);
    const { bytes, digests } = bundle;
    let [broken = null] = intakeBoundsErrors(
      { file: name, bundleBytes: bytes.length, matches: digests.size },
      limits,
    );
    if (broken === null) {
      const verdict = yield { ...bundle, fileName: name };
      if (verdict === 'cut') broken = 'its evidence manifest is larger than the intake takes';
      else made++;
    }
    if (broken === null) continue;
    const [{ matchId, digest }] = group as [Candidate];
    if (group.length === 1) onOversize({ matchId, digest, error: broken });
    else {
      const half = Math.ceil(group.length / 2);
      pending.unshift(group.slice(0, half), group.slice(half));
    }
  }
}
