// Texts that the store keeps by key.
import type { StoreContext } from './context.ts';

/**
 * Null means that the key has no row; a stored empty text comes back as it is.
 */
export function getSetting({ driver }: Pick<StoreContext, 'driver'>, key: string): string | null {
  return (
    driver.prepare<{ value: string }>('SELECT value FROM settings WHERE key = ?').get(key)?.value ?? null
  );
}

/**
 * Overwrites the value of an existing key, so callers need not delete it first.
 */
export function setSetting({ driver }: Pick<StoreContext, 'driver'>, key: string, value: string): void {
  driver
    .prepare(
      'INSERT INTO settings (key, value) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value',
    )
    .run(key, value);
}
