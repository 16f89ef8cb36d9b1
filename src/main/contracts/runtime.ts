// What runs: the application's version, the build that it comes from, and what it stands on.
import { existsSync, readFileSync } from 'node:fs';
import { type BuildStamp, type PlatformVersions, shortCommit } from '@orvane/shared';

const ROOT = new URL('../../../', import.meta.url);
/** Written by whoever packages Orvane, with the version that the build is released as. */
const BUILD_STAMP = new URL('build-stamp.json', ROOT);

export interface RuntimeFacts {
  readonly version: string;
  /** Null for a clone, which nobody has packaged. */
  readonly build: BuildStamp | null;
  /** The browser's name and version are empty texts until the window is open. */
  readonly versions: PlatformVersions;
  readonly platform: string;
  readonly arch: string;
}

/** The browser that shows the window. */
interface Browser {
  name: string;
  version: string;
}

export function isPackaged(): boolean {
  return existsSync(BUILD_STAMP);
}

export function runtimeFacts(browser: () => Browser | null): RuntimeFacts {
  const { version } = JSON.parse(readFileSync(new URL('package.json', ROOT), 'utf8')) as { version: string };
  const build = isPackaged() ? (JSON.parse(readFileSync(BUILD_STAMP, 'utf8')) as BuildStamp) : null;
  return {
    version: build?.version ?? version,
    build,
    platform: process.platform,
    arch: process.arch,
    get versions() {
      const { name = '', version = '' } = browser() ?? {};
      return { shell: name, runtime: process.versions.node, engine: version };
    },
  };
}

/** The version with the commit that it was built from, and marks for what no release has. */
export function versionWithBuild(version: string, stamp: BuildStamp | null): string {
  if (stamp === null || stamp.commit === null) return version;
  const marks = [stamp.source === 'local' ? 'local' : '', stamp.dirty ? 'modified' : ''];
  return `${version}+${[shortCommit(stamp.commit), ...marks].filter(Boolean).join('.')}`;
}
