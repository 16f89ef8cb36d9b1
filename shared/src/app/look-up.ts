// Reads a record or a cache by a key that it may not have.

/** What a record holds for a key that came from elsewhere, or null. */
export function lookUp<T>(record: Readonly<Record<string, T>>, key: string): T | null {
  return Object.hasOwn(record, key) ? (record[key] ?? null) : null;
}

/** What a cache holds, made when it is first asked for. Not every browser that shows the page has this built in. */
export function remember<K, T>(cache: Map<K, T>, key: K, make: () => T): T {
  let value = cache.get(key);
  if (value === undefined) {
    value = make();
    cache.set(key, value);
  }
  return value;
}
