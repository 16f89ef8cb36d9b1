// What answers the page's requests for data, whether from the player's own record or from sample data.
import type { PveSink } from '@orvane/engine';
import type {
  AnswerOf,
  AppInfo,
  BattleLogResult,
  BuildComparison,
  BuildsReport,
  CaptureInterface,
  CapturePreflight,
  CaptureStatus,
  CatalogInfo,
  CompareBuildRequest,
  DiagnosticsSnapshot,
  EventContract,
  ExportResult,
  ImportResult,
  LocaleState,
  MatchDetailView,
  MatchesListRequest,
  MatchesPage,
  OpponentDetail,
  OpponentNote,
  RatingTimeline,
  Settings,
  SettingsPatch,
  ShareExportRequest,
  ShareLog,
  SharePreview,
  StatsReport,
  StatsRequest,
} from '@orvane/shared';

type Awaitable<T> = T | Promise<T>;

/** Requests reach it checked. A failure with words for the player is a `CodedError`. */
export interface DataSource {
  readonly kind: AppInfo['dataSource'];
  localeState(): LocaleState;

  listMatches(request: MatchesListRequest): Awaitable<MatchesPage>;
  getMatch(matchId: string): Awaitable<MatchDetailView | null>;
  battleLog(matchId: string): Awaitable<BattleLogResult>;
  ratingTimeline(): Awaitable<RatingTimeline>;
  compareBuild(request: CompareBuildRequest): Awaitable<BuildComparison>;
  listOpponents(): Awaitable<AnswerOf<'opponents.list'>>;
  getOpponent(pseudonym: string): Awaitable<OpponentDetail | null>;
  setOpponentNote(pseudonym: string, text: string, tags: readonly string[]): Awaitable<OpponentNote | null>;
  catalogInfo(): Awaitable<CatalogInfo>;
  stats(request: StatsRequest): Awaitable<StatsReport>;
  builds(): Awaitable<BuildsReport>;

  sharePreview(): Awaitable<SharePreview>;
  /** Writes to a path that the player chose. */
  shareExport(path: string, request: ShareExportRequest): Awaitable<ExportResult>;
  shareLog(): Awaitable<ShareLog>;

  captureStatus(): CaptureStatus;
  captureInterfaces(): Awaitable<CaptureInterface[]>;
  /** Null for the adapter of the settings, or else the one that carries the game. */
  captureStart(interfaceId: string | null): Awaitable<CaptureStatus>;
  captureStop(): Awaitable<CaptureStatus>;
  capturePreflight(): Awaitable<CapturePreflight>;
  importPcapng(path: string, options?: ImportPcapngOptions): Awaitable<ImportResult>;

  diagnostics(): Awaitable<DataDiagnostics>;
  /** The report that the player can copy, in English; `extraLines` tell of what the source does not know. */
  diagnosticsReport(extraLines: readonly string[]): Awaitable<string>;

  getSettings(): Settings;
  /** Saves at once, without a question, and answers the stored settings. */
  setSettings(patch: SettingsPatch): Awaitable<Settings>;
  /** Whether sharing would be in effect after the patch. Saves nothing. */
  sharingAfter(patch: SettingsPatch): boolean;

  /** Answers what ends the subscription. */
  subscribe(listener: DataListener): () => void;
  close(): Awaitable<void>;
}

export interface ImportPcapngOptions {
  /** Takes the boss attempts of this file. */
  cosmoSink?: PveSink;
}

/** The diagnostics without the parts that the controllers add. */
export type DataDiagnostics = Omit<DiagnosticsSnapshot, 'updater' | 'catalogPack' | 'upload'>;

export type DataEvent = 'capture:status' | 'matches:changed' | 'drift' | 'app:locale';

export type DataListener = <E extends DataEvent>(event: E, payload: EventContract[E]) => void;

/** The listeners of a data source. */
export class DataSourceEmitter {
  readonly #listeners = new Set<DataListener>();

  subscribe(listener: DataListener): () => void {
    this.#listeners.add(listener);
    return () => {
      this.#listeners.delete(listener);
    };
  }

  emit<E extends DataEvent>(event: E, payload: EventContract[E]): void {
    for (const listener of this.#listeners) listener(event, payload);
  }

  clear(): void {
    this.#listeners.clear();
  }
}
