// Texts that the store keeps by key.
import type { StoreContext } from './context.ts';

export function getSetting({ driver }: StoreContext, key: string): string | null {
  return (
    driver.prepare<{ value: string }>('SELECT value FROM settings WHERE key = ?').get(key)?.value ?? null
  );
}

export function setSetting({ driver }: StoreContext, key: string, value: string): void {
  driver
    .prepare(
      'INSERT INTO settings (key, value) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value',
    )
    .run(key, value);
}

const KEPT_PAST = `key GLOB 'week_*' OR key GLOB 'past_*' OR key IN ('last_fight_week', 'record_reading')`;

/** Earlier versions kept here what past weeks came to, and would go on believing it if the player went back to them. */
export function forgetKeptPast({ driver }: StoreContext): void {
  const isKept = driver.prepare(`SELECT 1 FROM settings WHERE ${KEPT_PAST}`).get() !== undefined;
  // A deletion waits for other programs, also when there is nothing to delete.
  if (!isKept) return;
  try {
    driver.exec(`DELETE FROM settings WHERE ${KEPT_PAST}`);
  } catch {
    // A full disk or a locked database keeps no player from their record: the next start tries again.
  }
}
