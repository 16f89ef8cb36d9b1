// Answers the page's requests from the data source, the Cosmo Gate source, the controllers and the window.
import {
  type AnswerOf,
  APP_NAME,
  type ExportCancelled,
  type ImportCancelled,
  type ShareExportRequest,
} from '@orvane/shared';
import type { CatalogPackController, UpdaterController, UploadController } from '../contracts/controllers.ts';
import type { DataSource } from '../contracts/data-source.ts';
import type { RuntimeFacts } from '../contracts/runtime.ts';
import type { CosmoSource } from '../cosmo/source.ts';
import { packLine, updaterLine, uploadLine } from '../diagnostics/controller-lines.ts';
import type { Log } from '../log/json-lines.ts';
import type { SaveSettings } from '../settings/save.ts';
import type { AppWindow } from '../shell/shell.ts';
import { importDialogText, saveDialogText } from '../words/words.ts';
import type { Handlers } from './dispatch.ts';

interface HandlerContext {
  source: DataSource;
  cosmo: CosmoSource;
  cosmoLog: Log;
  runtime: RuntimeFacts;
  smoke: boolean;
  /** A promise, as the page may ask before the window is known here. */
  window: Promise<AppWindow>;
  updater: UpdaterController;
  packs: CatalogPackController;
  upload: UploadController;
  saveSettings: SaveSettings;
  /** Called when the page shows its first list. */
  onReady(): void;
}

export function createHandlers(context: HandlerContext): Handlers {
  const { source, cosmo, runtime, updater, packs, upload } = context;
  return {
    'app.info': () => ({
      appName: APP_NAME,
      version: runtime.version,
      build: runtime.build,
      versions: runtime.versions,
      platform: runtime.platform,
      smoke: context.smoke,
      dataSource: source.kind,
    }),
    'app.rendererReady': () => {
      context.onReady();
    },
    'locale.get': () => source.localeState(),
    ...source.answers,
    'share.export': (request) => exportBundle(context, request ?? {}),
    'updater.status': () => updater.status(),
    'updater.check': () => updater.check('manual'),
    'updater.download': () => updater.download(),
    'updater.install': () => updater.install(),
    'catalogPack.status': () => packs.status(),
    'catalogPack.check': () => packs.check(),
    'upload.status': () => upload.status(),
    'upload.now': () => upload.run('manual'),
    'import.pcapng': () => importCapture(context),
    'diagnostics.get': async () => ({
      ...(await source.diagnostics()),
      updater: updater.status(),
      catalogPack: packs.status(),
      upload: upload.status(),
    }),
    'diagnostics.copy': () => copyDiagnostics(context),
    'settings.get': () => source.getSettings(),
    'settings.set': (patch) => context.saveSettings(patch),
    'cosmo.bosses': () => cosmo.bosses(),
    'cosmo.attempts': (request) => cosmo.attempts(request),
    'cosmo.attempt': ({ battleUid }) => cosmo.attempt(battleUid),
    'cosmo.battleLog': ({ battleUid }) => cosmo.battleLog(battleUid),
    'cosmo.health': () => cosmo.health(),
    'cosmo.settings.get': () => cosmo.settings(),
    'cosmo.settings.set': (patch) => cosmo.setSettings(patch),
    'cosmo.erase': (request) => cosmo.erase(request),
    'cosmo.renderError': ({ code }) => {
      context.cosmoLog('error', 'cosmo.render-error', { code });
    },
  };
}

const EXPORT_CANCELLED: ExportCancelled = {
  cancelled: true,
  path: null,
  contributions: 0,
  matchIds: [],
  bytes: 0,
  sha256: null,
  skipped: [],
};

async function exportBundle(
  { source, window }: HandlerContext,
  request: ShareExportRequest,
): Promise<AnswerOf<'share.export'>> {
  const { title, bundle: kind, words } = saveDialogText();
  const name = bundleName(new Date());
  const path = await (await window).chooseSavePath({ title, kind, name, words });
  return path === null ? EXPORT_CANCELLED : source.shareExport(path, request);
}

/** Named by the player's own clock. */
function bundleName(now: Date): string {
  const two = (n: number) => String(n).padStart(2, '0');
  const day = `${now.getFullYear()}${two(now.getMonth() + 1)}${two(now.getDate())}`;
  return `orvane-contributions-${day}-${two(now.getHours())}${two(now.getMinutes())}.json`;
}

const IMPORT_CANCELLED: ImportCancelled = { cancelled: true, path: null, matches: [], warnings: [] };

async function importCapture({ source, cosmo, window }: HandlerContext): Promise<AnswerOf<'import.pcapng'>> {
  const { title, captures: kind } = importDialogText();
  const path = await (await window).chooseFile({ title, kind, extensions: ['pcapng', 'pcap'] });
  if (path === null) return IMPORT_CANCELLED;
  const attempts = cosmo.sink.beginImport();
  try {
    const result = await source.importPcapng(path, { cosmoSink: attempts.sink });
    // Null when there is nothing to tell of boss attempts.
    const tally = attempts.end();
    return tally === null ? result : { ...result, cosmo: tally };
  } finally {
    // After an import that failed, the attempts' import is still open.
    attempts.end();
  }
}

async function copyDiagnostics({
  source,
  window,
  updater,
  packs,
  upload,
}: HandlerContext): Promise<AnswerOf<'diagnostics.copy'>> {
  const lines = [updaterLine(updater.status()), packLine(packs.status()), uploadLine(upload.status())];
  const report = await source.diagnosticsReport(lines);
  await (await window).copyText(report);
  return { copied: true, bytes: Buffer.byteLength(report) };
}
