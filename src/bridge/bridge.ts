// The only channel between the page and the main process: one object with a method for every request channel
// and a subscription for the pushed events.
import {
  type AnswerOf,
  type Channel,
  type CompareBuildRequest,
  type CosmoAttemptsRequest,
  type CosmoEraseRequest,
  type CosmoSettingsPatch,
  type EventContract,
  type EventName,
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
  /** Sends one request; without a second argument none is sent, not even an undefined one. */
  invoke(channel: string, ...request: [unknown?]): Promise<unknown>;
  /** Hears one event; the answer ends the subscription. */
  listen(event: string, listener: (payload: unknown) => void): () => void;
}

/** Builds the object that the page knows as `orvane`. */
export function createBridge({ invoke, listen }: BridgePrimitives) {
  /** A channel that takes no payload refuses any argument at all, so an absent request sends none. */
  function ask<C extends Channel>(channel: C, request?: RequestOf<C>): Promise<AnswerOf<C>> {
    return (request === undefined ? invoke(channel) : invoke(channel, request)) as Promise<AnswerOf<C>>;
  }

  return {
    app: {
      info: () => ask('app.info'),
      rendererReady: () => ask('app.rendererReady'),
    },
    locale: { get: () => ask('locale.get') },
    matches: {
      list: (request: MatchesListRequest = {}) => ask('matches.list', request),
      get: (matchId: string) => ask('matches.get', { matchId }),
      battleLog: (matchId: string) => ask('matches.battleLog', { matchId }),
      ratingTimeline: () => ask('matches.ratingTimeline'),
      compareBuild: (request: CompareBuildRequest) => ask('matches.compareBuild', request),
    },
    opponents: {
      list: () => ask('opponents.list'),
      get: (pseudonym: string) => ask('opponents.get', { pseudonym }),
      setNote: (pseudonym: string, text: string, tags: string[]) =>
        ask('opponents.setNote', { pseudonym, text, tags }),
    },
    catalog: { info: () => ask('catalog.info') },
    stats: { get: (request?: StatsRequest) => ask('stats.get', request) },
    builds: { get: () => ask('builds.get') },
    share: {
      preview: () => ask('share.preview'),
      exportBundle: (request?: ShareExportRequest) => ask('share.export', request),
      log: () => ask('share.log'),
    },
    updater: {
      status: () => ask('updater.status'),
      check: () => ask('updater.check'),
      download: () => ask('updater.download'),
      install: () => ask('updater.install'),
    },
    catalogPack: {
      status: () => ask('catalogPack.status'),
      check: () => ask('catalogPack.check'),
    },
    upload: {
      status: () => ask('upload.status'),
      now: () => ask('upload.now'),
    },
    capture: {
      status: () => ask('capture.status'),
      interfaces: () => ask('capture.interfaces'),
      start: (interfaceId?: string) => ask('capture.start', interfaceId === undefined ? {} : { interfaceId }),
      stop: () => ask('capture.stop'),
      preflight: () => ask('capture.preflight'),
    },
    import: { pcapng: () => ask('import.pcapng') },
    diagnostics: {
      get: () => ask('diagnostics.get'),
      copy: () => ask('diagnostics.copy'),
    },
    settings: {
      get: () => ask('settings.get'),
      set: (patch: SettingsPatch) => ask('settings.set', patch),
    },
    cosmo: {
      bosses: () => ask('cosmo.bosses'),
      attempts: (request?: CosmoAttemptsRequest) => ask('cosmo.attempts', request),
      attempt: (battleUid: string) => ask('cosmo.attempt', { battleUid }),
      battleLog: (battleUid: string) => ask('cosmo.battleLog', { battleUid }),
      health: () => ask('cosmo.health'),
      settings: {
        get: () => ask('cosmo.settings.get'),
        set: (patch: CosmoSettingsPatch) => ask('cosmo.settings.set', patch),
      },
      erase: (request: CosmoEraseRequest) => ask('cosmo.erase', request),
      renderError: (request: RenderErrorReport) => ask('cosmo.renderError', request),
    },

    /** Subscribes to one pushed event; the answer removes exactly this subscription. */
    on<E extends EventName>(event: E, handler: (payload: EventContract[E]) => void): () => void {
      // It would never come, which a script without these types hears at once.
      if (!IPC_EVENT_NAMES.includes(event)) throw new Error(`orvane.on: unknown event "${String(event)}"`);
      // A function of its own: two subscriptions may share a handler.
      return listen(event, (payload) => void handler(payload as EventContract[E]));
    },
  };
}

export type OrvaneBridge = ReturnType<typeof createBridge>;
