// Decides whether this build may use a data pack.
import type { PackFormats, PackManifest } from './pack-manifest.ts';
import { compareAppVersions } from './versions.ts';

/** The content formats that this build reads. */
export const PACK_CONTENT_FORMATS: Readonly<PackFormats> = {
  catalog: 1,
  icons: 1,
  stats: 1,
  units: 'dadadureva-unit-lookups-v0.3',
};

export type PackIncompatibility =
  | { code: 'format'; part: keyof PackFormats; found: number | string; wanted: number | string }
  | { code: 'incomparable'; version: string; minimum: string }
  | { code: 'needs-newer'; minimum: string; version: string };

/** Null when the build may use the pack. */
export function packIncompatibilityCode(
  { formats, minAppVersion: minimum }: PackManifest,
  version: string,
): PackIncompatibility | null {
  for (const part of ['catalog', 'icons', 'stats', 'units'] as const) {
    const [found, wanted] = [formats[part], PACK_CONTENT_FORMATS[part]];
    if (found !== wanted) return { code: 'format', part, found, wanted };
  }
  const order = compareAppVersions(version, minimum);
  if (order === null) return { code: 'incomparable', version, minimum };
  return order < 0 ? { code: 'needs-newer', minimum, version } : null;
}

/** In English, for the log. The page has its own text for each code. */
export function packIncompatibilityText(why: PackIncompatibility): string {
  switch (why.code) {
    case 'format':
      return `its ${why.part} format is ${JSON.stringify(why.found)}; this build reads ${JSON.stringify(why.wanted)}`;
    case 'incomparable':
      return `this build's version ${JSON.stringify(why.version)} cannot be compared with ${why.minimum}`;
    case 'needs-newer':
      return `it needs Orvane ${why.minimum} or newer; this is ${why.version}`;
  }
}

export function packIncompatibility(manifest: PackManifest, appVersion: string): string | null {
  const why = packIncompatibilityCode(manifest, appVersion);
  return why && packIncompatibilityText(why);
}
