// Exports and uploads of contributions as the page sees them.
import type { CodedMessage } from '../app/coded-message.ts';

export interface SkipCount {
  reason:
    | 'unfinished'
    | 'held'
    | 'conflict'
    | 'not-ranked'
    | 'no-play-time'
    | 'clock-skew'
    | 'before-since'
    | 'unplaced'
    | 'not-found'
    | 'invalid';
  count: number;
  /** What is wrong with the first of them, when they are invalid. */
  error?: CodedMessage;
}

export interface SharePreview {
  /** Many matches are being read for the first time: the counts are not to be told. The next answer waits for them. */
  preliminary?: true;
  qualifying: number;
  matchIds: string[];
  newOrChanged: number;
  /** How many of these left in a file before, without a record that would tell if they have changed since. */
  unrecorded?: number;
  skipped: SkipCount[];
  publicKey: string;
  keyFile: string | null;
  schemaVersion: number;
  bundleVersion: number;
  contents: string[];
  appVersion: string;
  clientBuild: string | null;
}

/** The file beside an export that vouches for its matches' slices, and how many it could not take in. */
export interface ManifestOutcome {
  path: string | null;
  committed: number;
  absent: { noSlice: number; missing: number; changed: number; unreadable: number };
  error?: CodedMessage;
}

export interface ExportedFile {
  path: string;
  contributions: number;
  bytes: number;
  sha256: string;
  /** Absent where nothing is known of a manifest. */
  evidence?: ManifestOutcome;
}

/** Why an export wrote only some of its files. */
export interface ExportStop {
  /** The file at which it stopped, and whether that one was still written. */
  path: string;
  written: boolean;
  error: CodedMessage;
}

export interface ExportResult {
  cancelled: false;
  /** The first file's. */
  path: string | null;
  contributions: number;
  matchIds: string[];
  bytes: number;
  /** Null for several files, which have one each. */
  sha256: string | null;
  skipped: SkipCount[];
  files: ExportedFile[];
  /** How many stayed because the same had left before. */
  unchanged?: number;
  stopped?: ExportStop;
}

/** The player chose no file. It reads like an export of nothing. */
export interface ExportCancelled {
  cancelled: true;
  path: null;
  contributions: 0;
  matchIds: [];
  bytes: 0;
  sha256: null;
  skipped: [];
}

export interface ShareExportRequest {
  everything?: boolean;
}

export interface ShareLogEntry {
  id: string;
  kind: 'upload' | 'upload-unconfirmed' | 'file';
  exportedAt: string;
  destination: string | null;
  contributions: number;
  bytes: number | null;
  sha256: string | null;
  appVersion: string | null;
  publicKey: string;
}

export interface ShareLog {
  entries: ShareLogEntry[];
  total: number;
}

export interface UploadStatus {
  state:
    | 'idle'
    | 'off'
    | 'uploading'
    | 'up-to-date'
    | 'waiting-for-batch'
    | 'paused'
    | 'error'
    | 'unavailable';
  sharing: boolean;
  queued: number | null;
  sent: { bundles: number; matches: number };
  lastUploadedAt: string | null;
  staged: number;
  progress: { matchesSent: number; matchesQueued: number } | null;
  refused: number;
  message: CodedMessage | null;
}
