// The player's four settings for the Cosmo Gate records.
import type { FrameRetention } from '@orvane/shared';
import { StoreError, setSetting } from '@orvane/store';
import type { CosmoContext } from './context.ts';
import type { CosmoStoreSettings } from './types.ts';

export const DEFAULT_COSMO_SETTINGS: CosmoStoreSettings = {
  sectionEnabled: false,
  recording: false,
  retention: { kind: 'keep-all' },
  secureDelete: true,
};

const KEYS = {
  sectionEnabled: 'section_enabled',
  recording: 'recording',
  retention: 'frame_retention',
  secureDelete: 'secure_delete',
} as const satisfies Record<keyof CosmoStoreSettings, string>;

export function readSettings({ driver, defaults }: CosmoContext): CosmoStoreSettings {
  const rows = driver.prepare<{ key: string; value: string }>('SELECT key, value FROM settings').all();
  const stored = new Map(rows.map(({ key, value }) => [key, value]));
  const flag = (name: 'sectionEnabled' | 'recording' | 'secureDelete') => {
    const value = stored.get(KEYS[name]);
    return value === undefined ? defaults[name] : value === '1';
  };
  const retention = stored.get(KEYS.retention);
  return {
    sectionEnabled: flag('sectionEnabled'),
    recording: flag('recording'),
    retention: retention === undefined ? defaults.retention : storedRetention(retention),
    secureDelete: flag('secureDelete'),
  };
}

export function saveSettings(context: CosmoContext, change: Partial<CosmoStoreSettings>): CosmoStoreSettings {
  const { retention } = change;
  if (retention !== undefined && !isRetention(retention)) {
    throw new StoreError(`Not a frame retention: ${JSON.stringify(retention)}`);
  }
  context.driver.transaction(() => {
    for (const name of Object.keys(KEYS) as (keyof CosmoStoreSettings)[]) {
      const value = change[name];
      if (value === undefined) continue;
      const text = typeof value === 'boolean' ? (value ? '1' : '0') : JSON.stringify(value);
      setSetting(context, KEYS[name], text);
    }
  });
  const saved = readSettings(context);
  applySecureDelete(context, saved.secureDelete);
  return saved;
}

/** A damaged setting must neither keep the store from opening nor delete any frames. */
function storedRetention(text: string): FrameRetention {
  try {
    const retention: FrameRetention = JSON.parse(text);
    if (isRetention(retention)) return retention;
  } catch {
    // Damaged: this store only writes JSON.
  }
  return { kind: 'keep-all' };
}

function isRetention(retention: FrameRetention): boolean {
  const isCount = (value: number) => Number.isSafeInteger(value) && value > 0;
  switch (retention?.kind) {
    case 'keep-all':
      return true;
    case 'keep-days':
      return isCount(retention.days);
    case 'keep-count':
      return isCount(retention.count);
    default:
      return false;
  }
}

/** Sets whether deleted rows are overwritten. SQLite forgets this when the connection is closed. */
export function applySecureDelete({ driver }: CosmoContext, on: boolean): void {
  driver.exec(`PRAGMA secure_delete = ${on ? 'ON' : 'OFF'}`);
}
