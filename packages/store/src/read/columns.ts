// Reads a table column by column, for passes over all of its rows.
import type { SqliteDriver, SqlValue } from '../driver.ts';

/** Rows turned sideways: each column is the list of its values. */
export type Columns<Row> = { [Name in keyof Row]: Row[Name][] };

/** The SQL expression of each column. */
export type Expressions<Row> = Record<keyof Row & string, string>;

/** Small enough for the lists to stay in the processor's cache. */
const BLOCK_ROWS = 5000;

/**
 * SQLite writes a column as one JSON list in a fraction of the time that the driver needs to make a record of each
 * row. Integers beyond 2^53 lose digits on the way, so no column may hold ids of matches or players.
 */
export function readColumns<Row>(
  driver: SqliteDriver,
  expressions: Expressions<Row>,
  from: string,
  ...params: SqlValue[]
): Columns<Row> {
  const names = Object.keys(expressions) as (keyof Row & string)[];
  const lists = names.map((name) => `json_group_array(${expressions[name]}) AS ${name}`);
  const texts = driver.prepare<Record<string, string>>(`SELECT ${lists.join(', ')} ${from}`).get(...params)!;
  return Object.fromEntries(names.map((name) => [name, JSON.parse(texts[name]!)])) as Columns<Row>;
}

/** Reads the rows of a table, joined to others, as they lie in it: a block at a time. */
export function* readBlocks<Row>(
  driver: SqliteDriver,
  expressions: Expressions<Row>,
  table: string,
  join: string,
): Generator<Columns<Row>> {
  const { last } = driver.prepare<{ last: number }>(`SELECT max(rowid) AS last FROM ${table}`).get()!;
  for (let row = 0; row <= last; row += BLOCK_ROWS) {
    const from = `FROM ${table} ${join} WHERE ${table}.rowid BETWEEN ? AND ?`;
    yield readColumns(driver, expressions, from, row, row + BLOCK_ROWS - 1);
  }
}
