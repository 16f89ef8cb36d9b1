// Signed contributions of ranked matches, and the signatures that vouch for downloads.
export { canonicalBytes, canonicalJson } from './src/canonical.ts';
export * from './src/keypair.ts';
export * from './src/latest-release.ts';
export * from './src/release.ts';
export * from './src/share-error.ts';
