// Finds slices that no stored match names and no list knows, as a crash or a locked database leaves them.

import { readdirSync, statSync } from 'node:fs';
import { basename, join } from 'node:path';
import { errorCode, errorMessage, fileErrorText } from '@orvane/base';
import { EVIDENCE_DIR, evidenceNamed, type PendingSliceInput, type Store } from '@orvane/store';
import type { Log } from '../log/json-lines.ts';

/** File times can lag behind the clock a little. */
const SEARCH_SLACK_MS = 2000;

const MATCH_SLICE = /^([0-9]{1,19})(?:-[0-9]+)?\.pcapng$/;
const UNIDENTIFIED_SLICE = /^unidentified-.+\.pcapng$/;

/** Lists them for decoding. The search is whole when nothing kept it from looking at a file. */
export function findUnlistedSlices(
  store: Store,
  log: Log,
  sinceMs: number | null,
): { found: number; whole: boolean } {
  const folder = join(store.dataDir, EVIDENCE_DIR);
  let names: string[];
  try {
    const known = slicesOfMatches(store);
    names = readdirSync(folder)
      .filter((file) => !known.has(file))
      .sort();
  } catch (error) {
    const whole = errorCode(error) === 'ENOENT';
    if (!whole) log('warn', 'redecode.find-failed', { error: fileErrorText(error) });
    return { found: 0, whole };
  }
  const listed = new Set(store.listPendingSlices().map(({ path }) => basename(path)));
  let found = 0;
  let whole = true;
  for (const file of names) {
    const matchId = matchIdOf(file);
    if ((matchId === null && !UNIDENTIFIED_SLICE.test(file)) || listed.has(file)) continue;
    const path = join(folder, file);
    try {
      const isKnown = matchId === null ? evidenceNamed(store, store.dataDir, path) : store.hasMatch(matchId);
      if (isKnown) continue;
      if (sinceMs !== null) {
        const modified = modifiedMs(path);
        if (modified === null) whole = false;
        if (modified === null || modified < sinceMs - SEARCH_SLACK_MS) continue;
      }
      const slice = pendingSlice(file, matchId);
      if (!store.recordPendingSlice(slice).inserted) continue;
      found += 1;
      log('warn', 'redecode.found', { file, kind: slice.kind, matchId });
    } catch (error) {
      log('warn', 'redecode.find-failed', { file, error: errorMessage(error) });
      return { found, whole: false };
    }
  }
  return { found, whole };
}

/** How the first slice of each stored match is named: nearly every file, which asking for one by one takes long. */
function slicesOfMatches({ driver }: Store): Set<string> {
  const names = new Set<string>();
  try {
    const note = (name: string) => void names.add(name);
    driver.visit("SELECT count(visit(match_id || '.pcapng')) FROM matches", note);
  } catch {
    // Then each file is looked up, which tells of the trouble.
  }
  return names;
}

function modifiedMs(path: string): number | null {
  try {
    return statSync(path).mtimeMs;
  } catch {
    // The next start looks at it again.
    return null;
  }
}

/** The match that a slice is named for; null for any other file, and for an id that no match can be stored under. */
function matchIdOf(file: string): string | null {
  const id = MATCH_SLICE.exec(file)?.[1] ?? '0';
  return BigInt(id) > 0n && BigInt.asIntN(64, BigInt(id)) === BigInt(id) ? id : null;
}

function pendingSlice(file: string, matchId: string | null): PendingSliceInput {
  return {
    kind: matchId === null ? 'unidentified' : 'not-stored',
    path: `${EVIDENCE_DIR}/${file}`,
    matchId,
    observedAt: null,
    source: file,
    holds: [],
    error: matchId === null ? null : 'no stored match names this slice',
  };
}
