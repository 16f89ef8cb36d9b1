// What the Share screen would be told of the sample history, until matches can be shared.
import type { ExportResult, MatchSummaryView, ShareLog, SharePreview, SkipCount } from '@orvane/shared';

const PUBLIC_KEY = 'MCowBQYDK2VwAyEAGb9ECWmEzf6FQbrBZ9w7lshQhqowtrbLDFw4rXAxZuE=';
const APP_VERSION = '0.1.0';

export function previewOf(matches: readonly MatchSummaryView[]): SharePreview {
  const skips = Map.groupBy(matches, skipReason);
  const shared = skips.get(null) ?? [];
  return {
    qualifying: shared.length,
    matchIds: shared.map(({ matchId }) => matchId).reverse(),
    newOrChanged: shared.length,
    skipped: [...skips].flatMap(([reason, { length: count }]) =>
      reason === null ? [] : [{ reason, count }],
    ),
    publicKey: PUBLIC_KEY,
    keyFile: null,
    schemaVersion: 1,
    bundleVersion: 1,
    contents: ['matchId', 'playedAt', 'players', 'players[].rating', 'result', 'rosters', 'rosters[].units'],
    appVersion: APP_VERSION,
    clientBuild: null,
  };
}

function skipReason({ status, selfTeam }: MatchSummaryView): SkipCount['reason'] | null {
  if (status === 'held' || status === 'unfinished') return status;
  return selfTeam === null ? 'unplaced' : null;
}

const BYTES = 262_144;
const SHA256 = '9f86d081884c7d659a2feaa0c55ad015a3bf4f1b2b0b822cd15d6c15b0f00a08';
const PATH = '/home/quillmot/Documents/orvane-contributions-20260929-2130.json';

export function exportOf({ matchIds, qualifying, skipped }: SharePreview): ExportResult {
  const absent = { noSlice: 0, missing: qualifying, changed: 0, unreadable: 0 };
  const evidence = { path: PATH.replace('.json', '.evidence.json'), committed: 0, absent };
  const file = { path: PATH, contributions: qualifying, bytes: BYTES, sha256: SHA256 };
  return { cancelled: false, ...file, matchIds, skipped, files: [{ ...file, evidence }], unchanged: 0 };
}

export function shareLogOf({ qualifying: contributions }: SharePreview): ShareLog {
  const entry = {
    contributions,
    bytes: BYTES,
    sha256: SHA256,
    appVersion: APP_VERSION,
    publicKey: PUBLIC_KEY,
  };
  return {
    entries: [
      { ...entry, id: '2', kind: 'file', exportedAt: '2026-09-29T21:30:00.000Z', destination: PATH },
      { ...entry, id: '1', kind: 'upload', exportedAt: '2026-09-22T20:10:00.000Z', destination: null },
    ],
    total: 2,
  };
}
