// The request channels by name, for code that goes through them: what each takes and answers stands in `contract.ts` as
// types, of which nothing is left when the code runs.

export const IPC_CHANNELS = [
  'app.info',
  'app.rendererReady',
  'locale.get',
  'matches.list',
  'matches.get',
  'matches.battleLog',
  'matches.ratingTimeline',
  'matches.compareBuild',
  'opponents.list',
  'opponents.get',
  'opponents.setNote',
  'catalog.info',
  'stats.get',
  'builds.get',
  'share.preview',
  'share.export',
  'share.log',
  'updater.status',
  'updater.check',
  'updater.download',
  'updater.install',
  'catalogPack.status',
  'catalogPack.check',
  'upload.status',
  'upload.now',
  'capture.status',
  'capture.interfaces',
  'capture.start',
  'capture.stop',
  'capture.preflight',
  'import.pcapng',
  'diagnostics.get',
  'diagnostics.copy',
  'settings.get',
  'settings.set',
] as const;

export type IpcChannel = (typeof IPC_CHANNELS)[number];

export const COSMO_IPC_CHANNELS = [
  'cosmo.bosses',
  'cosmo.attempts',
  'cosmo.attempt',
  'cosmo.battleLog',
  'cosmo.health',
  'cosmo.settings.get',
  'cosmo.settings.set',
  'cosmo.erase',
  'cosmo.renderError',
] as const;

export type CosmoIpcChannel = (typeof COSMO_IPC_CHANNELS)[number];
