// The key with which this install signs what it shares. It is made when it is first needed, and never changed.
//
// The data folder's lock keeps a second Orvane out, except in network folders that hide locks from other computers.
// There two may make the key at once: only one can create the file, while a rename would replace the other's key. Hard
// links, which replace nothing either, do not work in many network folders.

import {
  createPrivateKey,
  createPublicKey,
  generateKeyPairSync,
  type KeyObject,
  randomBytes,
  sign,
  verify,
} from 'node:crypto';
import { closeSync, mkdirSync, openSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { errorCode, errorMessage, renameRetrying, syncFolder } from '@orvane/base';
import { ShareError } from './share-error.ts';

export interface ShareKeypair {
  /** The 32 bytes of the public key in base64. */
  publicKey: string;
  privateKey: KeyObject;
  /** Null for a key that only lives in memory. */
  path: string | null;
}

export const SHARE_KEY_FILE = 'share.key';

const PUBLIC_KEY_BYTES = 32;
const PUBLIC_KEY = /^[A-Za-z0-9+/]{43}=$/;
const SIGNATURE = /^[A-Za-z0-9+/]{86}==$/;
/** What the DER form of an Ed25519 public key begins with; the key's own bytes follow. */
const ED25519_SPKI_PREFIX = Buffer.from('302a300506032b6570032100', 'hex');
/** Another process may still be writing a key file that is empty and no older than this. */
const EMPTY_KEY_GRACE_MS = 10_000;

// ---- The key file. ----

/** Also makes the folder, for callers without a store. With a store open, first check that it was not moved away. */
export function loadShareKeypair(dataDir: string): ShareKeypair {
  mkdirSync(dataDir, { recursive: true, mode: 0o700 });
  const path = join(dataDir, SHARE_KEY_FILE);
  if (createKeyFile(path)) syncFolder(dataDir);
  let text = readFileSync(path, 'utf8');
  if (text.trim() === '') {
    replaceEmptyKey(path);
    syncFolder(dataDir);
    text = readFileSync(path, 'utf8');
  }
  return keypairOf(parsePrivateKey(text, path), path);
}

/** False when the file exists: a key is never overwritten. After a failure, no half-written key is left. */
function createKeyFile(path: string): boolean {
  let file: number;
  try {
    file = openSync(path, 'wx', 0o600);
  } catch (error) {
    if (errorCode(error) === 'EEXIST') return false;
    throw error;
  }
  try {
    try {
      const { privateKey } = generateKeyPairSync('ed25519');
      writeFileSync(file, privateKey.export({ type: 'pkcs8', format: 'pem' }), { flush: true });
    } finally {
      closeSync(file);
    }
  } catch (error) {
    // The file must be closed by now, because Windows cannot remove an open one.
    rmSync(path, { force: true });
    throw error;
  }
  return true;
}

/** Replaces the empty file of a process that ended before it had written its key. */
function replaceEmptyKey(path: string): void {
  // The file's time may lie ahead of this computer's clock, when another computer wrote it.
  if (Math.abs(Date.now() - statSync(path).mtimeMs) < EMPTY_KEY_GRACE_MS) {
    throw new ShareError(
      `${path} is empty and was created moments ago, perhaps by another Orvane still writing it; try again in a few seconds`,
      [],
      { code: 'key-being-created', params: { path } },
    );
  }
  // Processes of two computers that share the folder may have the same number.
  const temporary = `${path}.${process.pid}.${randomBytes(4).toString('hex')}.tmp`;
  try {
    createKeyFile(temporary);
    renameRetrying(temporary, path);
  } finally {
    rmSync(temporary, { force: true });
  }
}

function parsePrivateKey(text: string, path: string): KeyObject {
  try {
    return createPrivateKey(text);
  } catch (error) {
    const reason = errorMessage(error);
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
  if (privateKey.type !== 'private' || privateKey.asymmetricKeyType !== 'ed25519') {
    const file = path ?? SHARE_KEY_FILE;
    throw new ShareError(`${file} is not an Ed25519 private key; move it aside to generate a new one`, [], {
      code: 'key-not-ed25519',
      params: { path: file },
    });
  }
  return { publicKey: encodePublicKey(createPublicKey(privateKey)), privateKey, path };
}

function encodePublicKey(publicKey: KeyObject): string {
  const der = publicKey.export({ type: 'spki', format: 'der' });
  return der.subarray(-PUBLIC_KEY_BYTES).toString('base64');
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
export function signBytes({ privateKey }: ShareKeypair, bytes: Uint8Array): string {
  return sign(null, bytes, privateKey).toString('base64');
}

/** Never throws: a key or signature that OpenSSL refuses counts as a wrong signature. */
export function verifyBytes(publicKey: unknown, bytes: Uint8Array, signature: unknown): boolean {
  const key = decodePublicKey(publicKey);
  if (key === null || typeof signature !== 'string' || !SIGNATURE.test(signature)) return false;
  try {
    return verify(null, bytes, key, Buffer.from(signature, 'base64'));
  } catch {
    return false;
  }
}
