// The report that a player can copy and send: what Orvane knows of itself, and nothing that names a player.
import type { CatalogInfo, DriftStatus, EvidenceUsage, FileTotal } from '@orvane/shared';
import type { DataDiagnostics, DataSource } from '../contracts/data-source.ts';
import type { Redact } from './redactor.ts';

interface ReportParts {
  /** Its log lines and drift reasons are redacted already. */
  diagnostics: DataDiagnostics;
  kind: DataSource['kind'];
  /** What only this source and the controllers can tell. */
  extraLines: readonly string[];
  redact: Redact;
}

export function diagnosticsReport({ diagnostics, kind, extraLines, redact }: ReportParts): string {
  const { capture, counts, schemaVersion } = diagnostics;
  const { counters, interfaceId } = capture;
  const { packets, frames, restarts } = counters;
  const adapter = interfaceId === null ? '' : ` on ${redact(interfaceId)}`;
  return [
    runtimeLine(diagnostics),
    `schema ${schemaVersion}; data source ${kind}`,
    catalogLine(diagnostics.catalog),
    `capture ${capture.state}${adapter}; ${packets} packets, ${frames} frames, ${restarts} restarts`,
    driftLine(diagnostics.drift),
    `counts: ${counts.matches} matches, ${counts.players} players, ${counts.orphans} orphans`,
    evidenceLine(diagnostics.evidence),
    ...extraLines.map(redact),
    '',
    'log tail:',
    ...diagnostics.logTail,
  ].join('\n');
}

function runtimeLine({ appVersion, platform, arch, versions }: DataDiagnostics): string {
  const { shell, runtime, engine } = versions;
  return `Orvane ${appVersion} (${platform} ${arch}), Shell ${shell}, Node.js ${runtime}, Chromium ${engine}`;
}

function catalogLine({ present, build, locale }: CatalogInfo): string {
  return present ? `catalog ${build ?? '?'}, locale ${locale}` : 'catalog not present';
}

function driftLine({ active, since, reasons, heldMatches }: DriftStatus): string {
  const state = active ? `active since ${since ?? '?'}: ${reasons.join('; ')}` : 'inactive';
  return `drift ${state}; ${heldMatches} held`;
}

function evidenceLine(usage: EvidenceUsage | null): string {
  if (usage === null) return 'evidence folder: unknown (it could not be read)';
  const total = (name: string, { files, bytes }: FileTotal) => `${files} ${name} (${bytes} bytes)`;
  return `evidence folder: ${[
    total('slices', usage.slices),
    total('named', usage.named),
    total('listed for another reading', usage.listed),
    total('unnamed', usage.unnamed),
    total('temporary', usage.temporary),
    `${usage.missing} named but missing`,
  ].join(', ')}`;
}
