// Inserts a row from a record of column names and values, so that no value can land in the wrong column.
import type { RunResult, SqliteDriver, SqlValue } from './driver.ts';

export type Columns = Readonly<Record<string, SqlValue>>;

export function insertRow(driver: SqliteDriver, table: string, columns: Columns): RunResult {
  const names = Object.keys(columns);
  const values = names.map(() => '?').join(', ');
  return driver
    .prepare(`INSERT INTO ${table} (${names.join(', ')}) VALUES (${values})`)
    .run(...Object.values(columns));
}
