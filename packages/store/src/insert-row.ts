// Writes a row from a record that names its columns, so that no value can land in its neighbour's.
import type { SqliteDriver, SqlValue } from './driver.ts';

export type Columns = Readonly<Record<string, SqlValue>>;

export function insertRow(driver: SqliteDriver, table: string, columns: Columns): void {
  const names = Object.keys(columns);
  const values = names.map(() => '?').join(', ');
  driver
    .prepare(`INSERT INTO ${table} (${names.join(', ')}) VALUES (${values})`)
    .run(...Object.values(columns));
}
