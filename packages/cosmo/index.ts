export type { CosmoStore, CosmoStoreOptions } from './src/store.ts';
export type * from './src/types.ts';
