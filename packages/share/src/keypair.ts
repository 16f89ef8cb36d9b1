// The key with which this install signs what it shares. It is made when it is first needed, and never changed.

import {
  createPrivateKey,
  createPublicKey,
  generateKeyPairSync,
  type KeyObject,
  sign,
  verify,
} from 'node:crypto';
import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { unlessMissing, writeFileAtomic } from '@orvane/base';
import { ShareError } from './share-error.ts';

export interface ShareKeypair {
  /** The 32 bytes of the public key in base64. */
  publicKey: string;
  privateKey: KeyObject;
  /** Null for a key that only lives in memory. */
  path: string | null;
}

export const SHARE_KEY_FILE = 'share.key';

const PUBLIC_KEY = /^[A-Za-z0-9+/]{43}=$/;
const SIGNATURE = /^[A-Za-z0-9+/]{86}==$/;
/** What the DER form of an Ed25519 public key begins with; the key's own bytes follow. */
const ED25519_SPKI_PREFIX = Buffer.from('302a300506032b6570032100', 'hex');
/** An empty key file as young as this may still be written by another process. */
const EMPTY_KEY_GRACE_MS = 10_000;

// ---- The key file. ----

export function loadShareKeypair(dataDir: string): ShareKeypair {
  const path = join(dataDir, SHARE_KEY_FILE);
  if (isWithoutKey(path)) {
    const { privateKey } = generateKeyPairSync('ed25519');
    writeFileAtomic(path, Buffer.from(privateKey.export({ type: 'pkcs8', format: 'pem' })));
  }
  return keypairOf(parsePrivateKey(readFileSync(path, 'utf8'), path), path);
}

/** An empty file is what a process left behind that ended before it had written the key. */
function isWithoutKey(path: string): boolean {
  const text = unlessMissing(() => readFileSync(path, 'utf8'));
  if (text === null) return true;
  if (text.trim() !== '') return false;
  if (Math.abs(Date.now() - statSync(path).mtimeMs) < EMPTY_KEY_GRACE_MS) {
    throw new ShareError(
      `${path} is empty and was created moments ago, perhaps by another Orvane still writing it; try again in a few seconds`,
      [],
      { code: 'key-being-created', params: { path } },
    );
  }
  return true;
}

function parsePrivateKey(text: string, path: string): KeyObject {
  try {
    return createPrivateKey(text);
  } catch (error) {
    const reason = (error as Error).message;
    throw new ShareError(
      `${path} is not a readable private key (${reason}); move it aside to generate a new one`,
      [],
      { code: 'key-unreadable', params: { path, reason } },
    );
  }
}

// ---- Keys. ----

/** A key that is never written to a file. */
export function generateShareKeypair(): ShareKeypair {
  return keypairOf(generateKeyPairSync('ed25519').privateKey, null);
}

export function keypairOf(privateKey: KeyObject, path: string | null): ShareKeypair {
  if (privateKey.asymmetricKeyType !== 'ed25519') {
    const file = path ?? SHARE_KEY_FILE;
    throw new ShareError(`${file} is not an Ed25519 private key; move it aside to generate a new one`, [], {
      code: 'key-not-ed25519',
      params: { path: file },
    });
  }
  const der = createPublicKey(privateKey).export({ type: 'spki', format: 'der' });
  const publicKey = der.subarray(ED25519_SPKI_PREFIX.length).toString('base64');
  return { publicKey, privateKey, path };
}

/** Null for anything but the text of a public key. */
export function decodePublicKey(text: unknown): KeyObject | null {
  if (typeof text !== 'string' || !PUBLIC_KEY.test(text)) return null;
  const key = Buffer.concat([ED25519_SPKI_PREFIX, Buffer.from(text, 'base64')]);
  try {
    return createPublicKey({ key, type: 'spki', format: 'der' });
  } catch {
    return null;
  }
}

// ---- Signatures. ----

/** In base64. */
export function signBytes({ privateKey }: Pick<ShareKeypair, 'privateKey'>, bytes: Uint8Array): string {
  return sign(null, bytes, privateKey).toString('base64');
}

export function verifyBytes(publicKey: unknown, bytes: Uint8Array, signature: unknown): boolean {
  const key = decodePublicKey(publicKey);
  if (key === null || typeof signature !== 'string' || !SIGNATURE.test(signature)) return false;
  try {
    return verify(null, bytes, key, Buffer.from(signature, 'base64'));
  } catch {
    return false;
  }
}
