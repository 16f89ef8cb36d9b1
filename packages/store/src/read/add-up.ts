// Adds up tables of rows by key, such as what each unit did in several weeks.

export interface Named {
  name: string | null;
}

/** Adds up the rows that share a key. `addRest` adds the fields that are neither numbers nor names. */
export function addedUp<Key, Row extends object>(
  tables: Iterable<ReadonlyMap<Key, Row>>,
  addRest: (sum: Row, row: Row) => void = () => {},
): Map<Key, Row> {
  const sums = new Map<Key, Row>();
  for (const table of tables) {
    for (const [key, row] of table) {
      const sum = sums.get(key);
      if (sum) {
        addNumbers(sum, row);
        if ('name' in row) addName(sum as Row & Named, row.name as string | null);
        addRest(sum, row);
      } else sums.set(key, { ...row });
    }
  }
  return sums;
}

export function addNumbers<Row extends object>(sum: Row, row: Row): void {
  for (const field in row) {
    const value = row[field];
    if (typeof value === 'number') (sum[field] as number) += value;
  }
}

/** Older matches may name a unit differently. The name that comes last in the alphabet is kept. */
export function addName(sum: Named, name: string | null): void {
  if (name !== null && (sum.name === null || name > sum.name)) sum.name = name;
}
