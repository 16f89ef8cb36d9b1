// The install's secret identity key, and the pseudonyms that stand for player uids.

import { createHmac, randomBytes } from 'node:crypto';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { errorCode, sha256Hex, syncFolder } from '@orvane/base';
import type { SqliteDriver } from './driver.ts';
import { StoreError } from './errors.ts';
import { getSetting, setSetting } from './settings.ts';

export const IDENTITY_KEY_FILE = 'identity.key';
const IDENTITY_KEY_BYTES = 32;
export const PSEUDONYM_NAMESPACE = 'player';
/** The setting under which a database keeps the digest of the key that its pseudonyms were made with. */
export const IDENTITY_DIGEST_SETTING = 'identity_key_sha256';

/** Reads the key file, and creates it for a new database. For an existing database, a missing key is an error. */
export function loadIdentityKey(path: string, { databaseExists }: { databaseExists: boolean }): Uint8Array {
  if (databaseExists && !existsSync(path)) {
    throw new StoreError(
      'Existing database has no identity key; restore its original key from your private backup',
      'identity-key-missing',
    );
  }
  if (!databaseExists) {
    const isNew = createKey(path);
    // An empty file is left behind if Orvane was stopped while it created the key.
    if (!isNew && readFileSync(path).length === 0) {
      rmSync(path);
      createKey(path);
    }
  }
  const key = readFileSync(path);
  if (key.length === IDENTITY_KEY_BYTES) return key;
  if (databaseExists) {
    throw new StoreError(
      'Invalid local identity key; restore it from your private backup',
      'identity-key-invalid',
    );
  }
  throw new StoreError(
    `Invalid local identity key (${key.length} bytes, expected ${IDENTITY_KEY_BYTES}) and no database uses it yet; delete ${IDENTITY_KEY_FILE} from the data directory to create a new one`,
    'identity-key-unused',
    { bytes: key.length, expected: IDENTITY_KEY_BYTES, file: IDENTITY_KEY_FILE },
  );
}

/** Creates the key file; false when there is one already. */
function createKey(path: string): boolean {
  try {
    writeFileSync(path, randomBytes(IDENTITY_KEY_BYTES), { flag: 'wx', mode: 0o600, flush: true });
  } catch (error) {
    if (errorCode(error) === 'EEXIST') return false;
    throw error;
  }
  syncFolder(dirname(path));
  return true;
}

export function identityKeyDigest(key: Uint8Array): string {
  return sha256Hex(key);
}

/** Refuses a database whose pseudonyms were made with another key. A new database has no digest yet. */
export function checkIdentityDigest(driver: SqliteDriver, digest: string, database = 'the database'): void {
  const settings = driver.prepare("SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = 'settings'");
  if (!settings.get()) return;
  const stored = getSetting({ driver }, IDENTITY_DIGEST_SETTING);
  if (stored !== null && stored !== digest) {
    throw new StoreError(
      `Identity key does not match ${database}; restore the matching private backup`,
      'identity-key-mismatch',
    );
  }
}

/** Migrates a database after checking that it was written with this key. A new database is tied to the key. */
export function migrateOwned<Outcome>(
  driver: SqliteDriver,
  key: Uint8Array,
  migrate: () => Outcome,
  database?: string,
): Outcome {
  const digest = identityKeyDigest(key);
  checkIdentityDigest(driver, digest, database);
  const outcome = migrate();
  // A program that opened the store without a lock on the data folder may have made the database in the meantime.
  checkIdentityDigest(driver, digest, database);
  if (getSetting({ driver }, IDENTITY_DIGEST_SETTING) === null) {
    setSetting({ driver }, IDENTITY_DIGEST_SETTING, digest);
  }
  return outcome;
}

/**
 * HMAC-SHA256 of "<namespace>:<value>" in hex; null when there is no value, as for a player whom a match does not name.
 * Only players have pseudonyms so far: the namespace keeps them apart from whatever else gets one.
 */
export function hmacPseudonym(key: Uint8Array, namespace: string, value: string | null): string | null {
  return value ? createHmac('sha256', key).update(`${namespace}:${value}`).digest('hex') : null;
}

/** The pseudonym of a player whose uid is known. */
export function pseudonym(key: Uint8Array, uid: number | bigint | string): string {
  if (uid === '') throw new StoreError('A pseudonym needs a non-empty uid');
  return hmacPseudonym(key, PSEUDONYM_NAMESPACE, uid.toString())!;
}
