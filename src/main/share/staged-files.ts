// The small files of a staged upload: what it holds, and how far it has come.
import { isPlainObject } from '@orvane/base';
import { DIGEST, type FileDigest, isIntakeFileName, MATCH_ID } from '@orvane/share';

export interface StagedUpload {
  uploadVersion: typeof UPLOAD_VERSION;
  bundleSha256: string;
  /** The bundle's name. */
  file: string;
  bytes: number;
  preparedAt: string;
  /** The digest of each contribution by match. */
  digests: Record<string, string>;
  /** The captures that the manifest vouches for, by match. Only people read this: no capture leaves this computer. */
  slices: Record<string, FileDigest & { path: string }>;
}

export interface UploadProgress {
  /** The store lists the upload as confirmed. */
  recorded: boolean;
  /** How many attempts have failed, and how the last one did: only people read this. */
  attempts: number;
  lastError: string | null;
  refused: boolean;
  /** From here on, the bundle may have left this computer. */
  bundleAttempted: boolean;
}

export const UPLOAD_VERSION = 1;

/** Null for anything but the record of the upload with this SHA-256. */
export function parseUploadFile(text: string, sha256: string): StagedUpload | null {
  const value = parseRecord(text);
  if (value === null) return null;
  const { uploadVersion, bundleSha256, file, bytes, preparedAt, digests, slices } = value;
  const isSound =
    uploadVersion === UPLOAD_VERSION &&
    bundleSha256 === sha256 &&
    typeof file === 'string' &&
    isIntakeFileName(file) &&
    isSize(bytes, 1) &&
    typeof preparedAt === 'string' &&
    !Number.isNaN(Date.parse(preparedAt)) &&
    isPlainObject(digests) &&
    Object.keys(digests).length > 0 &&
    Object.entries(digests).every(([matchId, digest]) => MATCH_ID.test(matchId) && isDigest(digest)) &&
    isPlainObject(slices) &&
    Object.entries(slices).every(([matchId, slice]) => Object.hasOwn(digests, matchId) && isSlice(slice));
  return isSound ? (value as unknown as StagedUpload) : null;
}

function isSlice(value: unknown): boolean {
  if (!isPlainObject(value)) return false;
  const { path, sha256, bytes } = value;
  return typeof path === 'string' && path !== '' && isDigest(sha256) && isSize(bytes, 0);
}

function isDigest(value: unknown): boolean {
  return typeof value === 'string' && DIGEST.test(value);
}

function isSize(value: unknown, least: number): boolean {
  return Number.isSafeInteger(value) && (value as number) >= least;
}

/** Without a file, nothing has begun. A damaged file does not tell whether the bundle was sent, so it may have been. */
export function parseProgress(text: string | null): UploadProgress {
  const record = text === null ? {} : parseRecord(text);
  const { recorded, attempts, lastError, refused, bundleAttempted } = record ?? { bundleAttempted: true };
  return {
    recorded: recorded === true,
    attempts: isSize(attempts, 0) ? (attempts as number) : 0,
    lastError: typeof lastError === 'string' ? lastError : null,
    refused: refused === true,
    bundleAttempted: bundleAttempted === true,
  };
}

/** Null for anything but a JSON object. */
export function parseRecord(text: string): Record<string, unknown> | null {
  try {
    const value: unknown = JSON.parse(text);
    return isPlainObject(value) ? value : null;
  } catch {
    return null;
  }
}
