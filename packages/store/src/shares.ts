// Records what left this computer: each bundle, and the digest of what was last shared of each match. Nothing could
// correct a wrong row later, so senseless values are refused, even those that the types rule out.
import { integer } from '@orvane/base';
import type { StoreContext } from './context.ts';
import type { SqlInteger } from './driver.ts';
import { StoreError } from './errors.ts';
import { idOf } from './ids.ts';
import { insertRow } from './insert-row.ts';
import { textList } from './json-columns.ts';

/** The notes of uploads in the share log. A row with any other note, or none, is a file export. */
const UPLOAD_NOTE = 'upload';
const UPLOAD_UNCONFIRMED_NOTE = 'upload-unconfirmed';
const DIGEST = /^[0-9a-f]{64}$/;

export interface ShareRecordInput {
  exportedAt?: string;
  destination?: string | null;
  bundleVersion: number;
  schemaVersion: number;
  matchIds: readonly (string | SqlInteger)[];
  /** How many matches the bundle carried. If left out, this is the number of `matchIds`; null means 0. */
  contributions?: number | null;
  bytes?: number | null;
  bundleSha256?: string | null;
  publicKey?: string | null;
  appVersion?: string | null;
  note?: string | null;
}

export interface ShareRecord {
  id: number;
  exportedAt: string;
  destination: string | null;
  bundleVersion: number;
  schemaVersion: number;
  contributions: number;
  matchIds: string[];
  bytes: number | null;
  bundleSha256: string | null;
  publicKey: string | null;
  appVersion: string | null;
  note: string | null;
}

export interface SharedContributionsInput {
  digests: ReadonlyMap<string | SqlInteger, string>;
  /** The id of the exported file's row in `share_log`. */
  shareId: number | null;
  sharedAt?: string;
}

export interface UploadRecordInput {
  bundleSha256: string;
  uploadedAt: string;
  digests: ReadonlyMap<string, string>;
  share: ShareRecordInput;
}

export interface UnconfirmedUploadInput {
  bundleSha256: string;
  at: string;
  share: ShareRecordInput;
}

export interface ShareTotals {
  exports: { files: number; matches: number };
  uploads: { bundles: number; matches: number; lastAt: string | null };
}

export function recordShare({ driver, now }: StoreContext, input: ShareRecordInput): ShareRecord {
  const bundleVersion = positiveInt(input.bundleVersion, 'ShareRecordInput.bundleVersion');
  const schemaVersion = positiveInt(input.schemaVersion, 'ShareRecordInput.schemaVersion');
  if (!Array.isArray(input.matchIds)) {
    throw new StoreError('ShareRecordInput.matchIds must be an array of decimal match ids');
  }
  const matchIds = input.matchIds.map((value: unknown) => {
    const id = idOf(value);
    if (id === null)
      throw new StoreError(`ShareRecordInput.matchIds contains a non-id value: ${quoted(value)}`);
    return id.toString();
  });
  const contributions =
    input.contributions === undefined
      ? matchIds.length
      : (countOrNull(input.contributions, 'ShareRecordInput.contributions') ?? 0);
  const bytes = countOrNull(input.bytes, 'ShareRecordInput.bytes');
  const { lastInsertRowid } = insertRow(driver, 'share_log', {
    exported_at: input.exportedAt || now(),
    destination: input.destination ?? null,
    bundle_version: bundleVersion,
    schema_version: schemaVersion,
    contributions,
    match_ids: JSON.stringify(matchIds),
    bytes,
    bundle_sha256: input.bundleSha256 ?? null,
    public_key: input.publicKey ?? null,
    app_version: input.appVersion ?? null,
    note: input.note ?? null,
  });
  // Read back, so that the answer is the very record that `listShares` gives.
  const row = driver.prepare<ShareRow>(`${SHARES} WHERE id = ?`).get(lastInsertRowid);
  if (!row) throw new StoreError('share_log row vanished after insert');
  return toRecord(row);
}

/** The bundles that left, newest first. */
export function listShares({ driver }: StoreContext, options: { limit?: number } = {}): ShareRecord[] {
  const limit = integer(options.limit, 1, Number.MAX_SAFE_INTEGER) ?? 100;
  return driver
    .prepare<ShareRow>(`${SHARES} ORDER BY exported_at DESC, id DESC LIMIT ?`)
    .all(limit)
    .map(toRecord);
}

type ShareRow = Omit<ShareRecord, 'matchIds'> & { matchIds: string };

const SHARES = `SELECT id, exported_at AS exportedAt, destination, bundle_version AS bundleVersion,
    schema_version AS schemaVersion, contributions, match_ids AS matchIds, bytes, bundle_sha256 AS bundleSha256,
    public_key AS publicKey, app_version AS appVersion, note
  FROM share_log`;

function toRecord(row: ShareRow): ShareRecord {
  return { ...row, matchIds: textList(row.matchIds) };
}

/** Remembers what an exported file contained of each match, and returns the number of matches. */
export function recordSharedContributions(
  { driver, now }: StoreContext,
  input: SharedContributionsInput,
): number {
  const shareId =
    input.shareId === null ? null : positiveInt(input.shareId, 'SharedContributionsInput.shareId');
  const digests = checkedDigests(input.digests, 'SharedContributionsInput');
  // In one statement, because a file may carry thousands of matches.
  driver
    .prepare(
      `INSERT OR REPLACE INTO shared_contributions (match_id, digest, share_id, shared_at)
       SELECT CAST(key AS INTEGER), value, ?, ? FROM json_each(?)`,
    )
    .run(shareId, input.sharedAt || now(), JSON.stringify(Object.fromEntries(digests)));
  return digests.length;
}

/** The digest of what was last exported in a file, by match id. */
export function sharedDigests(context: StoreContext): Map<string, string> {
  return digestsIn(context, 'SELECT match_id, digest FROM shared_contributions');
}

/** The digest of what was last uploaded, by match id. */
export function uploadedDigests(context: StoreContext): Map<string, string> {
  return digestsIn(context, 'SELECT match_id, digest FROM uploaded_contributions');
}

function digestsIn({ driver }: StoreContext, sql: string): Map<string, string> {
  const rows = driver.prepare<{ match_id: SqlInteger; digest: string }>(sql).all();
  return new Map(rows.map((row) => [row.match_id.toString(), row.digest]));
}

/** The ids of all matches in exported files. */
export function loggedShareMatchIds({ driver }: StoreContext): Set<string> {
  const rows = driver
    .prepare<{ match_ids: string }>(
      `SELECT match_ids FROM share_log
       WHERE note IS NULL OR note NOT IN ('${UPLOAD_NOTE}', '${UPLOAD_UNCONFIRMED_NOTE}')`,
    )
    .all();
  return new Set(rows.flatMap((row) => textList(row.match_ids)));
}

/**
 * Records a bundle that the intake service has confirmed. If this is called again for the same bundle, there is still
 * one row.
 */
export function recordUpload(context: StoreContext, input: UploadRecordInput): ShareRecord {
  const { bundleSha256, uploadedAt, share } = input;
  requireDigest(bundleSha256, 'UploadRecordInput.bundleSha256');
  requireInstant(uploadedAt, 'UploadRecordInput.uploadedAt');
  const digests = digestRows(input.digests, 'UploadRecordInput');
  return context.driver.transaction(() => {
    const record =
      rowOfBundle(context, bundleSha256, [UPLOAD_NOTE]) ??
      recordShare(context, {
        ...share,
        exportedAt: share.exportedAt || uploadedAt,
        bundleSha256,
        note: UPLOAD_NOTE,
      });
    context.driver
      .prepare(
        `INSERT OR REPLACE INTO uploaded_contributions (match_id, digest, bundle_sha256, uploaded_at)
         SELECT CAST(key AS INTEGER), value, ?, ? FROM json_each(?)`,
      )
      .run(bundleSha256, uploadedAt, JSON.stringify(Object.fromEntries(digests)));
    return record;
  });
}

/** Records a bundle whose upload was started and never confirmed. */
export function recordUnconfirmedUpload(context: StoreContext, input: UnconfirmedUploadInput): ShareRecord {
  const { bundleSha256, at, share } = input;
  requireDigest(bundleSha256, 'UnconfirmedUploadInput.bundleSha256');
  requireInstant(at, 'UnconfirmedUploadInput.at');
  return context.driver.transaction(
    () =>
      rowOfBundle(context, bundleSha256, [UPLOAD_NOTE, UPLOAD_UNCONFIRMED_NOTE]) ??
      recordShare(context, {
        ...share,
        exportedAt: share.exportedAt || at,
        bundleSha256,
        note: UPLOAD_UNCONFIRMED_NOTE,
      }),
  );
}

/** The first row that a bundle has with one of the notes. */
function rowOfBundle(
  { driver }: StoreContext,
  bundleSha256: string,
  notes: readonly string[],
): ShareRecord | null {
  const row = driver
    .prepare<ShareRow>(
      `${SHARES} WHERE bundle_sha256 = ? AND note IN ('${notes.join("', '")}') ORDER BY id LIMIT 1`,
    )
    .get(bundleSha256);
  return row ? toRecord(row) : null;
}

export function shareTotals({ driver }: StoreContext): ShareTotals {
  const rows = driver
    .prepare<{ kind: string; bundles: number; matches: number; last_at: string }>(
      `SELECT
         CASE WHEN note IN ('${UPLOAD_NOTE}', '${UPLOAD_UNCONFIRMED_NOTE}') THEN note ELSE 'file' END AS kind,
         count(*) AS bundles, sum(contributions) AS matches, max(exported_at) AS last_at
       FROM share_log GROUP BY kind`,
    )
    .all();
  const files = rows.find(({ kind }) => kind === 'file');
  const uploads = rows.find(({ kind }) => kind === UPLOAD_NOTE);
  return {
    exports: { files: files?.bundles ?? 0, matches: files?.matches ?? 0 },
    uploads: {
      bundles: uploads?.bundles ?? 0,
      matches: uploads?.matches ?? 0,
      lastAt: uploads?.last_at ?? null,
    },
  };
}

// ---- What is refused. ----

/**
 * The digests of an upload come from a JSON file, in which match ids are texts. So an id that is a number is refused.
 */
function digestRows(digests: ReadonlyMap<string, string>, what: string): [bigint, string][] {
  return checkedDigests(digests, what, (key) => (typeof key === 'string' ? idOf(key) : null));
}

function checkedDigests(
  digests: ReadonlyMap<string | SqlInteger, string>,
  what: string,
  idOfKey: (key: unknown) => bigint | null = idOf,
): [bigint, string][] {
  if (!(digests instanceof Map)) throw new StoreError(`${what}.digests must be a Map of match id to digest`);
  return [...digests].map(([key, digest]) => {
    const id = idOfKey(key);
    if (id === null) throw new StoreError(`${what}.digests has a non-id key: ${quoted(key)}`);
    requireDigest(digest, `${what}.digests[${id}]`);
    return [id, digest];
  });
}

function requireDigest(value: unknown, what: string): void {
  if (typeof value !== 'string' || !DIGEST.test(value)) {
    throw new StoreError(`${what} must be 64 lowercase hex digits`);
  }
}

/** Only refuses a missing time: all others come from Orvane's own clock. */
function requireInstant(value: unknown, what: string): void {
  if (typeof value !== 'string' || value === '') throw new StoreError(`${what} must be an ISO instant`);
}

function positiveInt(value: unknown, what: string): number {
  if (!Number.isSafeInteger(value) || (value as number) <= 0) {
    throw new StoreError(`${what} must be a positive integer`);
  }
  return value as number;
}

function countOrNull(value: unknown, what: string): number | null {
  if (value == null) return null;
  if (!Number.isSafeInteger(value) || (value as number) < 0) {
    throw new StoreError(`${what} must be a non-negative integer`);
  }
  return value as number;
}

/** A refused value for a message, as JSON where it has such a form. */
function quoted(value: unknown): string {
  return typeof value === 'bigint' ? value.toString() : (JSON.stringify(value) ?? String(value));
}
