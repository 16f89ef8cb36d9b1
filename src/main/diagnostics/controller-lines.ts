// What the copied report says of updates, game data packs and uploads, a line each.
import type { CatalogPackStatus, UpdaterStatus, UploadStatus } from '@orvane/shared';
import { scrub } from '../share/upload-texts.ts';

export function updaterLine({
  state,
  currentVersion,
  available,
  lastCheckedAt,
  error,
}: UpdaterStatus): string {
  const offered = available === null ? '' : `, ${available.version} available`;
  const checked = lastCheckedAt ?? 'never';
  return `updater: ${state}, version ${currentVersion}${offered}, checked ${checked}, last error ${error?.text ?? 'none'}`;
}

export function packLine({ state, inUse, installed, lastCheckedAt, message }: CatalogPackStatus): string {
  const next = installed === null ? '' : `, ${installed.sequence} at the next start`;
  const checked = lastCheckedAt ?? 'never';
  return `game data: ${state}, ${inUse.source} ${inUse.sequence}${next}, checked ${checked}, message ${message?.text ?? 'none'}`;
}

export function uploadLine({ state, sharing, sent, staged, lastUploadedAt, message }: UploadStatus): string {
  const plural = (n: number, one: string, many: string) => `${n} ${n === 1 ? one : many}`;
  const failed = state === 'error' || state === 'paused';
  // The intake's own words may name a bundle or a match.
  const error = failed ? scrub(message?.text ?? 'unknown') : 'none';
  return [
    `upload: ${state}`,
    `sharing ${sharing ? 'on' : 'off'}`,
    `${plural(sent.bundles, 'bundle', 'bundles')} and ${plural(sent.matches, 'match', 'matches')} sent`,
    `${staged} staged`,
    `last at ${lastUploadedAt ?? 'never'}`,
    `last error ${error}`,
  ].join(', ');
}
