export { LOCAL_ONLY_DIR, removeLocalOnly } from './src/folder.ts';
export type { RederiveOptions } from './src/rederive.ts';
export { DEFAULT_COSMO_SETTINGS } from './src/settings.ts';
export { CosmoStore, type CosmoStoreOptions } from './src/store.ts';
export type * from './src/types.ts';
