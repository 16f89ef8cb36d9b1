// What the service for uploads accepts: how much at once, and under which file names.

/** The most that the service accepts in one upload. */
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

/** Whether a bundle may have this name. The ending ".evidence.json" is that of the manifests beside the bundles. */
export function isIntakeFileName(name: string): boolean {
  return FILE_NAME.test(name) && !/\.evidence\.json$/i.test(name);
}

interface UploadSize {
  file: string;
  matches: number;
  bundleBytes: number;
  manifestBytes: number;
}

/** The bounds that an upload breaks, as English sentences. */
export function intakeBoundsErrors(
  { file, matches, bundleBytes, manifestBytes }: UploadSize,
  { maxBundleBytes, maxMatches, maxManifestBytes }: IntakeLimits = INTAKE_LIMITS,
): string[] {
  const errors: string[] = [];
  if (!isIntakeFileName(file)) {
    errors.push(`the file name ${JSON.stringify(file)} is not one the intake takes`);
  }
  if (bundleBytes > maxBundleBytes) {
    errors.push(`the bundle is ${bundleBytes} bytes, more than the intake's ${maxBundleBytes}`);
  }
  if (matches > maxMatches) {
    errors.push(`the bundle carries ${matches} matches, more than the intake's ${maxMatches}`);
  }
  if (manifestBytes > maxManifestBytes) {
    errors.push(
      `the evidence manifest is ${manifestBytes} bytes, more than the intake's ${maxManifestBytes}`,
    );
  }
  return errors;
}
