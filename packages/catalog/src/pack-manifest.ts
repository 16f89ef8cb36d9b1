// Reads a data pack's manifest and the pointer to the newest pack, and tells what is wrong with a manifest.
import { errorMessage, isCalendarInstant, isPlainObject } from '@orvane/base';
import { isPackPath, REQUIRED_PACK_PATHS } from './pack-paths.ts';
import type { JsonObject } from './types.ts';
import { isVersionText } from './versions.ts';

/** The one manifest format that this code reads. */
export const PACK_FORMAT = 1;
export const PACK_MANIFEST_FILE = 'manifest.json';

const MAX_PACK_FILES = 5000;
/**
 * That is 33,554,432 bytes; four files of this size fill a whole pack.
 */
const MAX_PACK_FILE_BYTES = 32 * 1024 * 1024;
const MAX_PACK_BYTES = 128 * 1024 * 1024;

/** A single error refuses a pack. Up to about this many are listed, to help whoever publishes it. */
const ENOUGH_ERRORS = 50;
const SHORT_TEXT = 64;

/**
 * A build compares each member for equality with its own, so a higher number is as foreign as a
 * lower one.
 */
export interface PackFormats {
  catalog: number;
  icons: number;
  stats: number;
  units: string;
}

export interface PackFile {
  path: string;
  /**
   * In lowercase hex. The published file's address is built from it, not from `path`.
   */
  sha256: string;
  bytes: number;
}

export interface PackManifest {
  packFormat: typeof PACK_FORMAT;
  /** The pack's number. A newer pack has a higher one. */
  sequence: number;
  createdAt: string;
  minAppVersion: string;
  commit: string | null;
  catalogBuild: string | null;
  patchDate: string | null;
  formats: PackFormats;
  /** Sorted by path. */
  files: PackFile[];
}

/**
 * Each key must be present, even where its value may be null, and any other key is an error.
 * Missing keys are reported in this order.
 */
export const MANIFEST_KEYS: readonly (keyof PackManifest)[] = [
  'packFormat',
  'sequence',
  'createdAt',
  'minAppVersion',
  'commit',
  'catalogBuild',
  'patchDate',
  'formats',
  'files',
];

type ManifestReading = { ok: true; manifest: PackManifest } | { ok: false; errors: string[] };

/**
 * The cast rests on `packManifestErrors` alone: a rule dropped there would let a value through
 * under a type that it does not have. Input that does not parse comes back as an error in the
 * result, not as an exception.
 */
export function readPackManifest(input: string | Uint8Array): ManifestReading {
  let value: unknown;
  try {
    value = parseJson(input);
  } catch (error) {
    return { ok: false, errors: [`$: not valid JSON (${errorMessage(error)})`] };
  }
  const errors = packManifestErrors(value);
  return errors.length > 0 ? { ok: false, errors } : { ok: true, manifest: value as PackManifest };
}

/** Null for anything but an object with a pack's number alone. With more members, it is of a form not known here. */
export function readPackPointer(input: string | Uint8Array): { sequence: number } | null {
  let value: unknown;
  try {
    value = parseJson(input);
  } catch {
    return null;
  }
  if (!isPlainObject(value) || Object.keys(value).length !== 1) return null;
  const { sequence } = value;
  return isWhole(sequence, 1) ? { sequence } : null;
}

/**
 * Without `fatal`, damaged bytes would turn into replacement characters and could still parse as
 * JSON.
 */
function parseJson(input: string | Uint8Array): unknown {
  return JSON.parse(
    typeof input === 'string' ? input : new TextDecoder('utf-8', { fatal: true }).decode(input),
  );
}

/** What keeps a parsed JSON value from being a manifest; nothing when it is one. */
export function packManifestErrors(value: unknown): string[] {
  if (!isPlainObject(value)) return ['$: must be an object'];
  const { packFormat, sequence, createdAt, minAppVersion, commit, catalogBuild, patchDate } = value;
  const errors = keyErrors('$', value, MANIFEST_KEYS);
  const check = (condition: boolean, error: string) => {
    if (!condition) errors.push(error);
  };
  check(
    packFormat === PACK_FORMAT,
    `$.packFormat: unknown format ${JSON.stringify(packFormat)}; this reader knows ${PACK_FORMAT}`,
  );
  check(isWhole(sequence, 1), '$.sequence: must be a positive integer');
  check(typeof createdAt === 'string' && isCalendarInstant(createdAt), '$.createdAt: is not a valid instant');
  check(isVersionText(minAppVersion), '$.minAppVersion: must be major.minor.patch');
  check(commit === null || isHex(commit, 40), '$.commit: must be a 40-character commit or null');
  for (const [key, text] of Object.entries({ catalogBuild, patchDate })) {
    check(text === null || isShortText(text), `$.${key}: must be a short string or null`);
  }
  errors.push(...formatErrors(value.formats));
  if (!Array.isArray(value.files)) return [...errors, '$.files: must be an array'];
  addFileErrors(value.files, errors);
  return errors;
}

/**
 * Unexpected keys come from the input and may be countless, so they are cut at the limit. Missing
 * ones cannot outnumber `keys`.
 */
function keyErrors(path: string, value: JsonObject, keys: readonly string[]): string[] {
  return [
    ...Object.keys(value)
      .filter((key) => !keys.includes(key))
      .slice(0, ENOUGH_ERRORS)
      .map((key) => `${path}: unexpected key ${JSON.stringify(key)}`),
    ...keys
      .filter((key) => !Object.hasOwn(value, key))
      .map((key) => `${path}: missing ${JSON.stringify(key)}`),
  ];
}

/**
 * Looks at the form only. Whether this build reads these formats is decided in
 * `packIncompatibilityCode`.
 */
function formatErrors(formats: unknown): string[] {
  if (!isPlainObject(formats)) return ['$.formats: must be an object'];
  const numbered = ['catalog', 'icons', 'stats'];
  return [
    ...keyErrors('$.formats', formats, [...numbered, 'units']),
    ...numbered
      .filter((key) => !isWhole(formats[key], 1))
      .map((key) => `$.formats.${key}: must be a positive integer`),
    ...(isShortText(formats.units) ? [] : ['$.formats.units: must be a short string']),
  ];
}

/**
 * Appends to the caller's list, and what that already holds counts towards the limit. The limit is
 * tested between entries, so it can be passed: with 49 errors listed, an entry `{}` still adds
 * six, three for missing keys and three for values.
 */
function addFileErrors(files: readonly unknown[], errors: string[]): void {
  if (files.length === 0 || files.length > MAX_PACK_FILES) {
    errors.push(`$.files: must list 1 to ${MAX_PACK_FILES} files`);
  }
  const present = new Set<string>();
  // Sorts before any path, so the first entry passes the check of the order.
  let last = '';
  let total = 0;
  for (const [index, file] of files.entries()) {
    if (errors.length >= ENOUGH_ERRORS) break;
    const at = `$.files[${index}]`;
    if (!isPlainObject(file)) {
      errors.push(`${at}: must be an object`);
      continue;
    }
    const { path, sha256, bytes } = file;
    errors.push(...keyErrors(at, file, ['path', 'sha256', 'bytes']));
    if (typeof path !== 'string' || !isPackPath(path)) {
      errors.push(`${at}.path: not a path a pack may carry`);
    } else {
      // One strict comparison finds both unsorted and repeated paths, in the order that `sort`
      // gives without a comparer. In b, a, b only the a is reported, as `last` moves back to it,
      // but that one error already refuses the manifest.
      if (path <= last) errors.push(`${at}.path: ${path} is out of order or repeated`);
      last = path;
      present.add(path);
    }
    if (!isHex(sha256, 64)) errors.push(`${at}.sha256: must be 64 lowercase hex characters`);
    // A refused size is left out of the sum, so `total` stays a number whatever the entry held.
    if (isWhole(bytes, 0) && bytes <= MAX_PACK_FILE_BYTES) total += bytes;
    else errors.push(`${at}.bytes: must be an integer from 0 to ${MAX_PACK_FILE_BYTES}`);
  }
  if (total > MAX_PACK_BYTES) errors.push(`$.files: ${total} bytes in all, more than ${MAX_PACK_BYTES}`);
  // When the loop above stopped early, paths further down were not seen and would be reported as
  // missing by mistake. The same limit ends this loop at once in that case.
  for (const path of REQUIRED_PACK_PATHS) {
    if (errors.length >= ENOUGH_ERRORS) break;
    if (!present.has(path)) errors.push(`$.files: missing ${path}`);
  }
}

/**
 * Above the safe range neighbouring whole numbers can no longer be told apart, so they are
 * refused. A text such as "1" is not converted.
 */
export function isWhole(value: unknown, lowest: number): value is number {
  return Number.isSafeInteger(value) && (value as number) >= lowest;
}

/**
 * Capital digits are refused, so that a hash has only one spelling.
 */
export function isHex(value: unknown, length: number): value is string {
  return typeof value === 'string' && value.length === length && /^[0-9a-f]+$/.test(value);
}

/**
 * The length counts UTF-16 units, and a text of blanks alone passes.
 */
export function isShortText(value: unknown): value is string {
  return typeof value === 'string' && value.length > 0 && value.length <= SHORT_TEXT;
}
