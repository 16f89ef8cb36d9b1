// Signed contributions of ranked matches, and the signatures that vouch for downloads.
export { BUNDLE_VERSION, installationOf } from './src/bundle.ts';
export { canonicalBytes } from './src/canonical-json.ts';
export { CONTRIBUTION_SCHEMA_VERSION } from './src/contribution.ts';
export * from './src/contribution-chooser.ts';
export { CONTRIBUTION_KEY_ALLOWLIST } from './src/contribution-policy.ts';
export * from './src/evidence-manifest.ts';
export * from './src/export.ts';
export { DIGEST } from './src/findings.ts';
export * from './src/intake-limits.ts';
export * from './src/keypair.ts';
export * from './src/latest-release.ts';
export * from './src/share-error.ts';
export { bundlePartPaths, DEFAULT_BUNDLE_BYTES, splitContributions } from './src/split-bundles.ts';
export * from './src/validate-bundle.ts';
export * from './src/verify-release.ts';
export type { ShareableMatch, Skip } from './src/which-matches.ts';
