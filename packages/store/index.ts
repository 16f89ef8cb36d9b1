export * from './src/driver.ts';
export type { EquipmentTable } from './src/equipment-repair.ts';
export { StoreError } from './src/errors.ts';
export * from './src/evidence-paths.ts';
export { refuseForeignFiles } from './src/foreign-files.ts';
export { listForeignLogs, setForeignLogAside } from './src/foreign-log.ts';
export { classifyHold, classifySessionWarning } from './src/hold-texts.ts';
export { migrateOwned } from './src/identity.ts';
export { idOf } from './src/ids.ts';
export type { IngestResult } from './src/ingest/ingest.ts';
export { insertRow } from './src/insert-row.ts';
export { utcNow } from './src/instants.ts';
export type { MatchForSharing } from './src/matches-to-share.ts';
export { migrateFile } from './src/migrated-file.ts';
export { applyMigrations, type MigrationOutcome } from './src/migration-runner.ts';
export type { Migration } from './src/migrations.ts';
export { normalizeTags } from './src/notes.ts';
export { keepPreMigrationCopy, listPreMigrationCopies } from './src/pre-migration-copies.ts';
export { aggregateFights, type FightUnitOf } from './src/read/fight-tallies.ts';
export { openingForSelf } from './src/read/fights.ts';
export { populationOf } from './src/read/population.ts';
export type { CommittedSlice } from './src/read/slices.ts';
export { winRecord } from './src/read/win-rate.ts';
export { getSetting, setSetting } from './src/settings.ts';
export type {
  SharedContributionsInput,
  ShareRecord,
  ShareRecordInput,
} from './src/shares.ts';
export { loadSlice, matchOfSliceName, readSlice } from './src/slice-files.ts';
export { DATABASE_FILE, Store } from './src/store.ts';
export { QUALITY_ISSUES, RANKED_TYPES, REASON_CONFLICTING_IMPORTS } from './src/stored-record.ts';
export { catalogUnitNames } from './src/unit-names.ts';
export type {
  MatchWithSlice,
  PendingSlice,
  PendingSliceInput,
  PendingSliceKind,
} from './src/upkeep.ts';
export { containingWeek } from './src/weeks.ts';
export type * from './types.ts';
