// The only channel between the page and the main process: one object with a method for every request channel
// and a subscription for the pushed events.
import {
  type AnswerOf,
  type Channel,
  COSMO_IPC,
  type CompareBuildRequest,
  type CosmoAttemptsRequest,
  type CosmoEraseRequest,
  type CosmoSettingsPatch,
  type EventContract,
  type EventName,
  IPC,
  IPC_EVENT_NAMES,
  type MatchesListRequest,
  type RenderErrorReport,
  type RequestOf,
  type SettingsPatch,
  type ShareExportRequest,
  type StatsRequest,
} from '@orvane/shared';

/** What a desktop shell gives the bridge to work with. */
export interface BridgePrimitives {
  /** Sends one request. */
  invoke(channel: string, request?: unknown): Promise<unknown>;
  /** Hears one event; the returned function ends the subscription. */
  listen(event: string, listener: (payload: unknown) => void): () => void;
}

/** Builds the object that the page knows as `orvane`. */
export function createBridge({ invoke, listen }: BridgePrimitives) {
  function ask<C extends Channel>(channel: C, request?: RequestOf<C>): Promise<AnswerOf<C>> {
    return invoke(channel, request) as Promise<AnswerOf<C>>;
  }

  return {
    app: {
      info: () => ask(IPC.appInfo),
      rendererReady: () => ask(IPC.appRendererReady),
    },
    locale: { get: () => ask(IPC.localeGet) },
    matches: {
      list: (request: MatchesListRequest = {}) => ask(IPC.matchesList, request),
      get: (matchId: string) => ask(IPC.matchesGet, { matchId }),
      battleLog: (matchId: string) => ask(IPC.matchesBattleLog, { matchId }),
      ratingTimeline: () => ask(IPC.matchesRatingTimeline),
      compareBuild: (request: CompareBuildRequest) => ask(IPC.matchesCompareBuild, request),
    },
    opponents: {
      list: () => ask(IPC.opponentsList),
      get: (pseudonym: string) => ask(IPC.opponentsGet, { pseudonym }),
      setNote: (pseudonym: string, text: string, tags: string[]) =>
        ask(IPC.opponentsSetNote, { pseudonym, text, tags }),
    },
    catalog: { info: () => ask(IPC.catalogInfo) },
    stats: { get: (request?: StatsRequest) => ask(IPC.statsGet, request) },
    builds: { get: () => ask(IPC.buildsGet) },
    share: {
      preview: () => ask(IPC.sharePreview),
      exportBundle: (request?: ShareExportRequest) => ask(IPC.shareExport, request),
      log: () => ask(IPC.shareLog),
    },
    updater: {
      status: () => ask(IPC.updaterStatus),
      check: () => ask(IPC.updaterCheck),
      download: () => ask(IPC.updaterDownload),
      install: () => ask(IPC.updaterInstall),
    },
    catalogPack: {
      status: () => ask(IPC.catalogPackStatus),
      check: () => ask(IPC.catalogPackCheck),
    },
    upload: {
      status: () => ask(IPC.uploadStatus),
      now: () => ask(IPC.uploadNow),
    },
    capture: {
      status: () => ask(IPC.captureStatus),
      interfaces: () => ask(IPC.captureInterfaces),
      start: (interfaceId?: string) =>
        ask(IPC.captureStart, interfaceId === undefined ? {} : { interfaceId }),
      stop: () => ask(IPC.captureStop),
      preflight: () => ask(IPC.capturePreflight),
    },
    import: { pcapng: () => ask(IPC.importPcapng) },
    diagnostics: {
      get: () => ask(IPC.diagnosticsGet),
      copy: () => ask(IPC.diagnosticsCopy),
    },
    settings: {
      get: () => ask(IPC.settingsGet),
      set: (patch: SettingsPatch) => ask(IPC.settingsSet, patch),
    },
    cosmo: {
      bosses: () => ask(COSMO_IPC.bosses),
      attempts: (request?: CosmoAttemptsRequest) => ask(COSMO_IPC.attempts, request),
      attempt: (battleUid: string) => ask(COSMO_IPC.attempt, { battleUid }),
      battleLog: (battleUid: string) => ask(COSMO_IPC.battleLog, { battleUid }),
      health: () => ask(COSMO_IPC.health),
      settings: {
        get: () => ask(COSMO_IPC.settingsGet),
        set: (patch: CosmoSettingsPatch) => ask(COSMO_IPC.settingsSet, patch),
      },
      erase: (request: CosmoEraseRequest) => ask(COSMO_IPC.erase, request),
      renderError: (request: RenderErrorReport) => ask(COSMO_IPC.renderError, request),
    },

    /** Subscribes to one pushed event; the returned function removes exactly this subscription. */
    on<E extends EventName>(event: E, handler: (payload: EventContract[E]) => void): () => void {
      // No event of this name would ever come. A script without these types learns so at once.
      if (!IPC_EVENT_NAMES.includes(event)) throw new Error(`orvane.on: unknown event "${String(event)}"`);
      // Each subscription gets a function of its own, so that the same handler can subscribe twice.
      return listen(event, (payload) => void handler(payload as EventContract[E]));
    },
  };
}

export type OrvaneBridge = ReturnType<typeof createBridge>;
