// Exports nothing but the reading of builds, so that a thread that does nothing else starts quickly.
export { openExisting, type SqliteDriver } from './src/driver.ts';
export { newestBuilds, unknownPotentials } from './src/read/newest-builds.ts';
export { countStandings } from './src/read/qualifying-matches.ts';
