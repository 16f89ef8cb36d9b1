// Reads all rows of a table, a block at a time.
import type { SqliteDriver } from '../driver.ts';

/** Rows turned sideways: each column is the list of its values. */
type Columns<Row> = { [Name in keyof Row]: Row[Name][] };

/** Few enough for what is made of them to stay in the processor's cache. */
const BLOCK_ROWS = 5000;

/** The blocks of a table, in the order in which it lies in the file. */
function* rowBlocks(driver: SqliteDriver, table: string): Generator<[first: number, last: number]> {
  const { end } = driver.prepare<{ end: number | null }>(`SELECT max(rowid) AS end FROM ${table}`).get()!;
  for (let first = 0; first <= (end ?? -1); first += BLOCK_ROWS) yield [first, first + BLOCK_ROWS - 1];
}

/**
 * Reads the blocks of a table whose rows belong to matches, joined to the teams' numbers. For a few columns, and for
 * texts, a JSON list of each column is the fastest way out of SQLite. Integers beyond 2^53 lose digits on it, so no
 * column may hold ids of matches or players.
 */
export function* readBlocks<Row>(
  driver: SqliteDriver,
  table: string,
  expressions: Record<keyof Row & string, string>,
): Generator<Columns<Row>> {
  const names = Object.keys(expressions) as (keyof Row & string)[];
  const lists = names.map((name) => `json_group_array(${expressions[name]}) AS ${name}`);
  const block = driver.prepare<Record<string, string>>(
    `SELECT ${lists.join(', ')} FROM ${table} JOIN counted USING (match_id) WHERE ${table}.rowid BETWEEN ? AND ?`,
  );
  for (const range of rowBlocks(driver, table)) {
    const texts = block.get(...range)!;
    yield Object.fromEntries(names.map((name) => [name, JSON.parse(texts[name]!)])) as Columns<Row>;
  }
}
