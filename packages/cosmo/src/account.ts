// Pseudonyms of game accounts: they tell the accounts of one install apart, and nobody can link them to a player.
import { createHmac } from 'node:crypto';

const COSMO_KEY_LABEL = 'orvane/cosmo/v1';

export function cosmoAccountKey(identityKey: Uint8Array): Uint8Array {
  return createHmac('sha256', identityKey).update(COSMO_KEY_LABEL).digest();
}

export function cosmoAccount(accountKey: Uint8Array, uid: string): string {
  return createHmac('sha256', accountKey).update(uid).digest('hex');
}
