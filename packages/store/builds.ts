// The reading of builds by itself, for threads that do nothing else and should start soon.
export { openExisting, type SqliteDriver } from './src/driver.ts';
export { newestBuilds, unknownPotentials } from './src/read/newest-builds.ts';
export { countStandings } from './src/read/qualifying-matches.ts';
