// Writes a row from a record that names its columns, so that no value can land in its neighbour's.
import type { RunResult, SqliteDriver, SqlValue } from './driver.ts';

export type Columns = Readonly<Record<string, SqlValue>>;

export function insertRow(driver: SqliteDriver, table: string, columns: Columns): RunResult {
  const names = Object.keys(columns);
  const values = names.map(() => '?').join(', ');
  return driver
    .prepare(`INSERT INTO ${table} (${names.join(', ')}) VALUES (${values})`)
    .run(...Object.values(columns));
}
