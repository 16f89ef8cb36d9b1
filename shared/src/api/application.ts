// Capture, imports, the game data in use, settings, updates and diagnostics as the page sees them.
import type { CodedMessage } from '../app/coded-message.ts';
import type { PlayRegion } from '../app/constants.ts';
import type { Locale } from '../app/locales.ts';
import type { SheetStat } from './matches.ts';
import type { UploadStatus } from './sharing.ts';

export interface CaptureCounters {
  bytes: number;
  packets: number;
  frames: number;
  matchesOpen: number;
  matchesImported: number;
  restarts: number;
  /** Closed matches that the store refused to write. */
  matchesNotStored: number;
  /** The part of `matchesNotStored` whose evidence slice is lost too. */
  matchesNotKept: number;
  /** Closed matches that wait in memory until the disk takes them. No other counter includes them. */
  matchesWaiting: number;
  matchesUnidentified: number;
}

export type CaptureState =
  'idle' | 'starting' | 'capturing' | 'restarting' | 'stopping' | 'failed' | 'unavailable';

export interface CaptureStatus {
  state: CaptureState;
  interfaceId: string | null;
  /** The adapter's name for the player, as its id on Windows is a device path. Null until an adapter is chosen. */
  interfaceName: string | null;
  startedAt: string | null;
  /** When the newest packet of the game came; null before the first. */
  heardAt: string | null;
  counters: CaptureCounters;
  lastError: CodedMessage | null;
}

export interface DriftStatus {
  active: boolean;
  since: string | null;
  reasons: string[];
  kinds: string[];
  heldMatches: number;
  /** Absent in sample data. */
  unidentifiedMatches?: number;
}

export interface EvidenceUsage {
  /** All finished slices: the sum of `named`, `listed` (to be decoded again) and `unnamed`. */
  slices: FileTotal;
  named: FileTotal;
  listed: FileTotal;
  unnamed: FileTotal;
  temporary: FileTotal;
  /** Slices that a stored match names, but whose files are gone. */
  missing: number;
}

export interface FileTotal {
  files: number;
  bytes: number;
}

export type IngestStatus = 'imported' | 'duplicate' | 'updated' | 'conflict';

export interface CosmoImportTally {
  read: number;
  added: number;
  notKept: number;
  failed: number;
}

export interface ImportResult {
  cancelled: false;
  path: string;
  matches: { matchId: string; status: IngestStatus }[];
  /**
   * All there is to tell, as the import command prints it: first `fatal`, and last, if there were too many warnings, that
   * the log has the others.
   */
  warnings: CodedMessage[];
  /** Why the import ended early or read nothing usable. */
  fatal?: CodedMessage;
  warningsCapped?: true;
  cosmo?: CosmoImportTally;
}

/** The answer when the player chose no file. It has the fields of an import that found no match. */
export interface ImportCancelled {
  cancelled: true;
  path: null;
  matches: [];
  warnings: [];
}

export interface MatchesChange {
  reason: 'imported' | 'updated' | 'conflict' | 'reset';
  matchIds: string[];
}

export interface CaptureInterface {
  id: string;
  name: string;
  description: string | null;
  isDefaultRoute: boolean;
  suggested: boolean;
}

export interface CaptureStartRequest {
  interfaceId?: string;
}

export interface PreflightCheck {
  id: string;
  label: string;
  ok: boolean;
  detail: string;
  advice: CodedMessage | null;
}

export interface CapturePreflight {
  ok: boolean;
  checks: PreflightCheck[];
  dumpcap: { path: string | null; version: string | null };
  checkedAt: string;
}

export interface BuildStamp {
  version: string;
  commit: string | null;
  dirty: boolean;
  builtAt: string;
  source: 'ci' | 'local';
  run: { number: number; id: string | null } | null;
}

/** What Orvane runs on. */
export interface PlatformVersions {
  /** The name of the browser that shows the window. */
  shell: string;
  /** The version of Node. */
  runtime: string;
  /** The version of the browser. */
  engine: string;
}

export interface AppInfo {
  appName: string;
  version: string;
  build: BuildStamp | null;
  versions: PlatformVersions;
  platform: string;
  /** Whether this launch only tests that the page opens. */
  smoke: boolean;
  dataSource: 'pipeline' | 'fixture';
}

/** Addresses of the pictures that all units share, such as those of stats and classes. */
export interface CatalogArt {
  limitBreakStarOn: string | null;
  limitBreakStarOff: string | null;
  sigilBadge: string | null;
  stats: Record<SheetStat, string | null>;
  classes: Record<string, string | null>;
  elements: Record<string, string | null>;
  squares: Record<string, string | null>;
}

export interface CatalogInfo {
  present: boolean;
  locale: Locale;
  locales: readonly Locale[];
  build: string | null;
  patchDate: string | null;
  iconBaseUrl: string;
  files: { name: string; entries: number; build: string | null }[];
  icons: { fileCount: number; totalBytes: number; budgetBytes: number } | null;
  /** The commits of the tools that extracted these files from the game. */
  ripper: { head: string | null; bridgesCommit: string; bridgesDirty: boolean } | null;
  art: CatalogArt;
}

export interface RetentionPolicy {
  mode: 'keep-all' | 'keep-days' | 'keep-count';
  days: number;
  count: number;
}

export interface Settings {
  dataDir: string;
  evidenceRetention: RetentionPolicy;
  launchCaptureOnStart: boolean;
  interfaceOverride: string | null;
  locale: Locale;
  updateFeedUrl: string | null;
  checkUpdatesOnLaunch: boolean;
  checkCatalogOnLaunch: boolean;
  shareMatches: boolean;
  playRegion: PlayRegion | null;
  ageConfirmed: boolean;
  uiDrafts: boolean;
}

export type SettingsPatch = Partial<Omit<Settings, 'dataDir'>>;

export interface UpdaterStatus {
  state:
    | 'disabled'
    | 'no-feed'
    | 'idle'
    | 'checking'
    | 'up-to-date'
    | 'available'
    | 'downloading'
    | 'downloaded'
    | 'error';
  reason: CodedMessage | null;
  feedUrl: string | null;
  feedSource: 'settings' | 'build' | null;
  /** The feed that is built in. The last check may have used another one, from the settings. */
  buildFeedUrl: string | null;
  currentVersion: string;
  available: { version: string; releaseDate: string | null; notes: string | null } | null;
  progress: { percent: number; transferred: number; total: number } | null;
  lastCheckedAt: string | null;
  error: CodedMessage | null;
}

export interface CatalogPackStatus {
  state: 'unavailable' | 'idle' | 'checking' | 'up-to-date' | 'installed' | 'waiting' | 'error';
  inUse: { source: 'pack' | 'bundled'; sequence: number; build: string | null };
  installed: { sequence: number; build: string | null } | null;
  message: CodedMessage | null;
  lastCheckedAt: string | null;
}

export interface DiagnosticsSnapshot {
  appVersion: string;
  build: BuildStamp | null;
  versions: PlatformVersions;
  platform: string;
  arch: string;
  schemaVersion: string;
  dataDir: string;
  logTail: string[];
  drift: DriftStatus;
  counts: { matches: number; players: number; orphans: number };
  evidence: EvidenceUsage | null;
  capture: CaptureStatus;
  catalog: CatalogInfo;
  updater: UpdaterStatus;
  catalogPack: CatalogPackStatus;
  upload: UploadStatus;
}
