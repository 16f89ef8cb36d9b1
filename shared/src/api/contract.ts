// Every request channel with what it takes and answers, and every pushed event with its payload.
// The compiler checks the bridge script, the page and the main process against this one table. Some answers have fields
// that no screen shows today.
import type { LocaleState } from '../app/active-locale.ts';
import type {
  AppInfo,
  CaptureInterface,
  CapturePreflight,
  CaptureStartRequest,
  CaptureStatus,
  CatalogInfo,
  CatalogPackStatus,
  DiagnosticsSnapshot,
  DriftStatus,
  ImportCancelled,
  ImportResult,
  MatchesChange,
  Settings,
  SettingsPatch,
  UpdaterStatus,
} from './application.ts';
import type { BattleLogResult } from './battle-log.ts';
import type {
  CosmoAttemptDetail,
  CosmoAttemptsPage,
  CosmoAttemptsRequest,
  CosmoBossSummary,
  CosmoChange,
  CosmoEraseAnswer,
  CosmoEraseRequest,
  CosmoHealth,
  CosmoSettings,
  CosmoSettingsPatch,
  RenderErrorReport,
} from './cosmo.ts';
import type {
  BuildComparison,
  CompareBuildRequest,
  MatchDetailView,
  MatchesListRequest,
  MatchesPage,
  OpponentDetail,
  OpponentNote,
  OpponentNoteRequest,
  OpponentSummary,
  RatingTimeline,
} from './matches.ts';
import type { BuildsReport, StatsReport, StatsRequest } from './reports.ts';
import type {
  ExportCancelled,
  ExportResult,
  ShareExportRequest,
  ShareLog,
  SharePreview,
  UploadStatus,
} from './sharing.ts';

/** `undefined` as a request means that the channel takes no argument at all. */
interface RequestContract {
  'app.info': { request: undefined; answer: AppInfo };
  'app.rendererReady': { request: undefined; answer: undefined };
  'locale.get': { request: undefined; answer: LocaleState };
  'matches.list': { request: MatchesListRequest | undefined; answer: MatchesPage };
  'matches.get': { request: { matchId: string }; answer: MatchDetailView | null };
  'matches.battleLog': { request: { matchId: string }; answer: BattleLogResult };
  'matches.ratingTimeline': { request: undefined; answer: RatingTimeline };
  'matches.compareBuild': { request: CompareBuildRequest; answer: BuildComparison };
  'opponents.list': { request: undefined; answer: { opponents: OpponentSummary[]; total: number } };
  'opponents.get': { request: { pseudonym: string }; answer: OpponentDetail | null };
  'opponents.setNote': { request: OpponentNoteRequest; answer: OpponentNote | null };
  'catalog.info': { request: undefined; answer: CatalogInfo };
  'stats.get': { request: StatsRequest | undefined; answer: StatsReport };
  'builds.get': { request: undefined; answer: BuildsReport };
  'share.preview': { request: undefined; answer: SharePreview };
  'share.export': { request: ShareExportRequest | undefined; answer: ExportResult | ExportCancelled };
  'share.log': { request: undefined; answer: ShareLog };
  'updater.status': { request: undefined; answer: UpdaterStatus };
  'updater.check': { request: undefined; answer: UpdaterStatus };
  'updater.download': { request: undefined; answer: UpdaterStatus };
  'updater.install': { request: undefined; answer: UpdaterStatus };
  'catalogPack.status': { request: undefined; answer: CatalogPackStatus };
  'catalogPack.check': { request: undefined; answer: CatalogPackStatus };
  'upload.status': { request: undefined; answer: UploadStatus };
  'upload.now': { request: undefined; answer: UploadStatus };
  'capture.status': { request: undefined; answer: CaptureStatus };
  'capture.interfaces': { request: undefined; answer: CaptureInterface[] };
  'capture.start': { request: CaptureStartRequest | undefined; answer: CaptureStatus };
  'capture.stop': { request: undefined; answer: CaptureStatus };
  'capture.preflight': { request: undefined; answer: CapturePreflight };
  'import.pcapng': { request: undefined; answer: ImportResult | ImportCancelled };
  'diagnostics.get': { request: undefined; answer: DiagnosticsSnapshot };
  'diagnostics.copy': { request: undefined; answer: { copied: true; bytes: number } };
  'settings.get': { request: undefined; answer: Settings };
  'settings.set': { request: SettingsPatch; answer: Settings };
  'cosmo.bosses': { request: undefined; answer: CosmoBossSummary[] };
  'cosmo.attempts': { request: CosmoAttemptsRequest | undefined; answer: CosmoAttemptsPage };
  'cosmo.attempt': { request: { battleUid: string }; answer: CosmoAttemptDetail | null };
  'cosmo.battleLog': { request: { battleUid: string }; answer: BattleLogResult };
  'cosmo.health': { request: undefined; answer: CosmoHealth };
  'cosmo.settings.get': { request: undefined; answer: CosmoSettings };
  'cosmo.settings.set': { request: CosmoSettingsPatch; answer: CosmoSettings };
  'cosmo.erase': { request: CosmoEraseRequest; answer: CosmoEraseAnswer };
  'cosmo.renderError': { request: RenderErrorReport; answer: undefined };
}

export type Channel = keyof RequestContract;
export type RequestOf<C extends Channel> = RequestContract[C]['request'];
export type AnswerOf<C extends Channel> = RequestContract[C]['answer'];

export interface EventContract {
  'capture:status': CaptureStatus;
  'matches:changed': MatchesChange;
  drift: DriftStatus;
  'updater:status': UpdaterStatus;
  'catalogPack:status': CatalogPackStatus;
  'upload:status': UploadStatus;
  'app:locale': LocaleState;
  'cosmo:changed': CosmoChange;
}
