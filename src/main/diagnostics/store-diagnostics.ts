// The diagnostics of the player's own record.
import { buildLine, type Settings } from '@orvane/shared';
import type { Store } from '@orvane/store';
import type { CatalogView } from '../catalog/view-types.ts';
import type { DataDiagnostics, DataSource } from '../contracts/data-source.ts';
import type { RuntimeFacts } from '../contracts/runtime.ts';
import { FIGHT_REVISION } from '../evidence/stored-fights.ts';
import { readEvidenceUsage } from '../evidence/usage.ts';
import type { Pipeline } from '../pipeline/pipeline.ts';
import { createRedactor, hidingFiles, type Redact, redactCoded } from './redactor.ts';
import { diagnosticsReport } from './report.ts';

interface StoreDiagnostics {
  store: Store;
  pipeline: Pipeline;
  runtime: RuntimeFacts;
  view: () => CatalogView;
  settings: () => Settings;
}

export interface Diagnostics extends Pick<DataSource, 'diagnostics' | 'diagnosticsReport'> {
  /** Hides the name of a file that the player chose. */
  hideFile(path: string): void;
}

export function createDiagnostics(context: StoreDiagnostics): Diagnostics {
  const chosen = new Set<string>();
  const redact = hidingFiles(chosen, createRedactor({ dataDir: context.store.dataDir }));
  return {
    hideFile: (path) => chosen.add(path),
    diagnostics: () => snapshot(context, redact),
    diagnosticsReport: (extraLines) =>
      diagnosticsReport({
        diagnostics: snapshot(context, redact),
        kind: 'pipeline',
        extraLines: [...ownLines(context), ...extraLines],
        redact,
      }),
  };
}

function snapshot({ store, pipeline, runtime, view }: StoreDiagnostics, redact: Redact): DataDiagnostics {
  const { version, build, versions, platform, arch } = runtime;
  const { matches, players, orphans } = store.totals();
  const drift = pipeline.driftState();
  const capture = pipeline.status();
  const { lastError } = capture;
  return {
    appVersion: version,
    build,
    versions,
    platform,
    arch,
    schemaVersion: pipeline.schemas.version,
    dataDir: store.dataDir,
    logTail: pipeline.logger.tail(redact),
    drift: { ...drift, reasons: drift.reasons.map(redact) },
    counts: { matches, players, orphans },
    evidence: readEvidenceUsage(store),
    capture: { ...capture, lastError: lastError && redactCoded(lastError, redact) },
    catalog: view().info(),
  };
}

function ownLines({ store, pipeline, runtime, settings }: StoreDiagnostics): string[] {
  const { current } = store.migrations;
  const { matches, complete, unfinished, held, conflicts } = store.counts();
  const { states, belowRevision } = store.fightProjectionCounts(FIGHT_REVISION);
  const { exports, uploads } = store.shareTotals();
  const file = pipeline.logger.file();
  return [
    `build: ${buildLine(runtime.build)}`,
    `store: migration ${current}, ${matches} matches: ${complete} complete, ${unfinished} unfinished, ${held} held, ${conflicts} in conflict`,
    `fights: ${listed(states)}, ${belowRevision} of an older revision`,
    settingsLine(settings()),
    `share: ${exports.matches} matches in ${exports.files} files, ${uploads.matches} matches in ${uploads.bundles} uploads`,
    `log file: ${file.error === null ? 'written' : `failing since ${file.failingSince} (${file.error})`}, ${file.dropped} lines lost`,
  ];
}

const SWITCHES = [
  'launchCaptureOnStart',
  'checkUpdatesOnLaunch',
  'checkCatalogOnLaunch',
  'shareMatches',
  'uiDrafts',
] as const;

/** Without the feed and the adapter: an address may hold a password, and an adapter's name may be the player's. */
function settingsLine(settings: Settings): string {
  const { mode, days, count } = settings.evidenceRetention;
  const on = SWITCHES.filter((name) => settings[name]).join(', ') || 'none';
  return `settings: evidence ${mode} (${days} days, ${count} slices), locale ${settings.locale}, on: ${on}`;
}

function listed(counts: Readonly<Record<string, number>>): string {
  return Object.entries(counts)
    .map(([name, count]) => `${count} ${name}`)
    .join(', ');
}
