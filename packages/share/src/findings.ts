// What is wrong with a file that was signed: each finding names the place, from "$" for the whole, and the fault.
import { errorMessage, isCalendarInstant } from '@orvane/base';
import { decodePublicKey } from './keypair.ts';

export const DIGEST = /^[0-9a-f]{64}$/;

export type JsonObject = Record<string, unknown>;

/** Fails on bytes that are no UTF-8, and drops a byte-order mark before them. */
export function decodeUtf8(bytes: Uint8Array): string {
  return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
}

/** The value of a JSON file, or why there is none. */
export function readJson(input: string | Uint8Array): { value: unknown } | { fault: string } {
  try {
    return { value: JSON.parse(typeof input === 'string' ? input : decodeUtf8(input)) };
  } catch (error) {
    return { fault: `$: not valid JSON (${errorMessage(error)})` };
  }
}

// ---- Members that several files have. ----

/** The object must have these members and no others. */
export function memberFindings(at: string, value: JsonObject, names: readonly string[]): string[] {
  const unexpected = Object.keys(value).filter((name) => !names.includes(name));
  const missing = names.filter((name) => !Object.hasOwn(value, name));
  return [
    ...unexpected.map((name) => `${at}: unexpected key ${JSON.stringify(name)}`),
    ...missing.map((name) => `${at}: missing ${JSON.stringify(name)}`),
  ];
}

export function versionFindings(at: string, value: unknown, known: number): string[] {
  return value === known
    ? []
    : [`${at}: unknown version ${JSON.stringify(value)}; this reader knows ${known}`];
}

export function instantFindings(at: string, value: unknown): string[] {
  return typeof value === 'string' && isCalendarInstant(value) ? [] : [`${at}: is not a valid instant`];
}

/**
 * `fileNameOf` cuts the folders off a path. For a download, it must know the separators of every system. For a bundle, it
 * knows those of this system: on Linux, the player may put a backslash into the file's name.
 */
export function fileNameFindings(at: string, value: unknown, fileNameOf: (path: string) => string): string[] {
  const isName = typeof value === 'string' && value !== '' && fileNameOf(value) === value;
  return isName ? [] : [`${at}: must be a file name without a directory`];
}

/** The SHA-256 and the size by which a file is known. */
export function fileFindings(at: string, { sha256, bytes }: JsonObject): string[] {
  const isDigest = typeof sha256 === 'string' && DIGEST.test(sha256);
  return [
    ...(isDigest ? [] : [`${at}.sha256: must be 64 lowercase hex characters`]),
    ...(isCount(bytes) ? [] : [`${at}.bytes: must be a non-negative integer`]),
  ];
}

function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0;
}

export function publicKeyFindings(at: string, value: unknown): string[] {
  return decodePublicKey(value) ? [] : [`${at}: is not an Ed25519 public key in standard base64`];
}

export function signatureFindings(at: string, value: unknown): string[] {
  return typeof value === 'string' && value !== '' ? [] : [`${at}: must be a string`];
}
