// The names of the request channels and of the pushed events between the main process and the bridge script. The types
// of their data are in `contract.ts`.

export const IPC = {
  appInfo: 'app.info',
  appRendererReady: 'app.rendererReady',
  localeGet: 'locale.get',
  matchesList: 'matches.list',
  matchesGet: 'matches.get',
  matchesBattleLog: 'matches.battleLog',
  matchesRatingTimeline: 'matches.ratingTimeline',
  matchesCompareBuild: 'matches.compareBuild',
  opponentsList: 'opponents.list',
  opponentsGet: 'opponents.get',
  opponentsSetNote: 'opponents.setNote',
  catalogInfo: 'catalog.info',
  statsGet: 'stats.get',
  buildsGet: 'builds.get',
  sharePreview: 'share.preview',
  shareExport: 'share.export',
  shareLog: 'share.log',
  updaterStatus: 'updater.status',
  updaterCheck: 'updater.check',
  updaterDownload: 'updater.download',
  updaterInstall: 'updater.install',
  catalogPackStatus: 'catalogPack.status',
  catalogPackCheck: 'catalogPack.check',
  uploadStatus: 'upload.status',
  uploadNow: 'upload.now',
  captureStatus: 'capture.status',
  captureInterfaces: 'capture.interfaces',
  captureStart: 'capture.start',
  captureStop: 'capture.stop',
  capturePreflight: 'capture.preflight',
  importPcapng: 'import.pcapng',
  diagnosticsGet: 'diagnostics.get',
  diagnosticsCopy: 'diagnostics.copy',
  settingsGet: 'settings.get',
  settingsSet: 'settings.set',
} as const;

/**
 * The union of the values, such as 'app.info', not of the keys. It rests on `as const` above:
 * without that, each value would be a plain string and any text would pass as a channel.
 */
export type IpcChannel = (typeof IPC)[keyof typeof IPC];
/**
 * Built from the object, so a new entry joins by itself. `Object.values` keeps a repeated name,
 * which lets the tests find one by comparing the length with a set's size.
 */
export const IPC_CHANNELS: readonly IpcChannel[] = Object.values(IPC);

/** The channels of boss attempts stand apart, as their refusals may reach no log but their own. */
export const COSMO_IPC = {
  bosses: 'cosmo.bosses',
  attempts: 'cosmo.attempts',
  attempt: 'cosmo.attempt',
  battleLog: 'cosmo.battleLog',
  health: 'cosmo.health',
  settingsGet: 'cosmo.settings.get',
  settingsSet: 'cosmo.settings.set',
  erase: 'cosmo.erase',
  renderError: 'cosmo.renderError',
} as const;

/**
 * A union apart from `IpcChannel`: the compiler refuses 'cosmo.health' where one of the other
 * channels is expected.
 */
export type CosmoIpcChannel = (typeof COSMO_IPC)[keyof typeof COSMO_IPC];
/**
 * None of these names is in `IPC_CHANNELS`, so code that goes through all request channels needs
 * both lists.
 */
export const COSMO_IPC_CHANNELS: readonly CosmoIpcChannel[] = Object.values(COSMO_IPC);

/**
 * Some keys are also in `IPC` but give another name: `captureStatus` is 'capture:status' here and
 * 'capture.status' there, so the two objects cannot stand in for each other.
 */
export const IPC_EVENTS = {
  captureStatus: 'capture:status',
  matchesChanged: 'matches:changed',
  drift: 'drift',
  updaterStatus: 'updater:status',
  catalogPackStatus: 'catalogPack:status',
  uploadStatus: 'upload:status',
  appLocale: 'app:locale',
  cosmoChanged: 'cosmo:changed',
} as const;

export type EventName = (typeof IPC_EVENTS)[keyof typeof IPC_EVENTS];
export const IPC_EVENT_NAMES: readonly EventName[] = Object.values(IPC_EVENTS);
