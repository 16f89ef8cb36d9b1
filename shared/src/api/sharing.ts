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
  /** For the reason 'invalid': what is wrong with the first of these matches. */
  error?: CodedMessage;
}

export interface SharePreview {
  /** Set while many matches are read for the first time. The counts are not right before the next answer. */
  preliminary?: true;
  qualifying: number;
  matchIds: string[];
  newOrChanged: number;
  /** How many of `newOrChanged` were exported before, without a record that tells if they have changed since. */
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

/** The evidence manifest, a file that vouches for the slices of an export's matches. `absent` counts missing slices. */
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
  /** Absent when nothing is known of a manifest. */
  evidence?: ManifestOutcome;
}

/** Why an export wrote only some of its files. */
export interface ExportStop {
  /** The file at which the export stopped. `written` tells whether this file was still written. */
  path: string;
  written: boolean;
  error: CodedMessage;
}

export interface ExportResult {
  cancelled: false;
  /** The path of the first file. */
  path: string | null;
  contributions: number;
  matchIds: string[];
  bytes: number;
  /** The hash of a single file. For several files it is null, and `files` has a hash for each. */
  sha256: string | null;
  skipped: SkipCount[];
  files: ExportedFile[];
  /** How many matches were left out, as they were exported before and have not changed. */
  unchanged?: number;
  stopped?: ExportStop;
}

/** The answer when the player chose no file. It has the fields of an export without matches. */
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
