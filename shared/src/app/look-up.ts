// Reads a record or a cache by a key that it may not have.

/** The record's own value for a key, or null. A key from outside, such as "constructor", finds nothing inherited. */
export function lookUp<T>(record: Readonly<Record<string, T>>, key: string): T | null {
  return Object.hasOwn(record, key) ? (record[key] ?? null) : null;
}

/** The cached value, made at the first call. `Map` has such a method, but not in every browser that shows the page. */
export function remember<K, T>(cache: Map<K, T>, key: K, make: () => T): T {
  let value = cache.get(key);
  if (value === undefined) {
    value = make();
    cache.set(key, value);
  }
  return value;
}
