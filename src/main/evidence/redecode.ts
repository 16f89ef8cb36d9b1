// Decodes slices again whose match is not stored, or may come out better today.

import { existsSync } from 'node:fs';
import { basename } from 'node:path';
import type { SessionMatch } from '@orvane/engine';
import { type MatchWithSlice, type PendingSlice, resolveEvidencePath, type Store } from '@orvane/store';
import { removeUnnamed } from '../pipeline/slice-removal.ts';
import { isUnrecoverable, listLostSlices } from './pending-slices.ts';
import { decodeAgain, type PassContext, type PassSlice, storedSlice, type Verdict } from './slice-pass.ts';

const REDECODE_SETTING = 'redecode';
const REDECODE_REVISION = 1;

export async function redecodeStored(context: PassContext): Promise<void> {
  const { store, schemas, log } = context;
  const found = listLostSlices(store, log);
  const matches = store.listRedecodeCandidates();
  const pending = store.listPendingSlices();
  const waiting = pending
    .filter((slice) => !isUnrecoverable(slice))
    .map((slice) => waitingSlice(store, slice));
  const revision = `${schemas.version}/${REDECODE_REVISION}`;
  const report = {
    candidates: matches.length,
    pending: pending.length,
    found,
    replaced: 0,
    stored: 0,
    unchanged: 0,
    missingEvidence: 0,
    readFailed: 0,
    unrecoverable: pending.length - waiting.length,
    failed: 0,
    skipped: 0,
  };
  for (const { path, label } of waiting) {
    if (existsSync(path)) continue;
    // `decodeAgain` counts the missing file. If it comes back, `listLostSlices` finds it again.
    store.forgetPendingSlice(path);
    log('warn', 'redecode.slice-missing', label);
  }
  await decodeAgain(context, {
    name: 'redecode',
    setting: REDECODE_SETTING,
    marks: { revision },
    // Matches that are missing in the history come first.
    slices: [
      ...waiting,
      // What was read in vain is remembered in one list, so each key says whether it names a match or a slice's file.
      ...matches.map((match) => ({ ...storedSlice(match), key: `match:${match.matchId}` })),
    ],
    report,
    judge: (match, slice) =>
      slice.stored === null ? storePending(context, match, slice) : replace(context, match, slice.stored),
  });
  log('info', 'redecode', { revision, ...report });
}

function waitingSlice({ dataDir }: Store, { path, matchId, kind }: PendingSlice): PassSlice {
  return {
    key: `slice:${path}`,
    path: resolveEvidencePath(dataDir, path),
    matchId,
    stored: null,
    label: { file: basename(path), kind },
  };
}

/** Stores the match of a slice that waited for it. */
function storePending(
  { store, log, changed }: PassContext,
  match: SessionMatch,
  { path, label }: PassSlice,
): Verdict<'stored'> {
  const matchId = match.matchId!;
  const previous = store.committedSlice(matchId)?.path ?? null;
  const { status } = store.ingest({ ...match, evidence: { ...match.evidence, path } });
  store.forgetPendingSlice(path);
  if (status === 'imported' || status === 'updated') changed(status, matchId);
  log('info', 'redecode.stored', { ...label, matchId, status, decoded: match.status });

  const file = basename(path);
  if (removeUnnamed(store, path, log)) log('info', 'evidence.discarded', { file, reason: status });
  if (previous !== null && previous !== path && removeUnnamed(store, previous, log)) {
    log('info', 'evidence.replaced', { file: basename(previous), by: file });
  }
  return { as: 'stored' };
}

/** Replaces a stored match by what its slice gives today, if that is better. */
function replace(
  { store, log, changed }: PassContext,
  match: SessionMatch,
  stored: MatchWithSlice,
): Verdict<'replaced' | 'unchanged' | 'skipped' | 'failed'> {
  const { matchId, evidencePath: path } = stored;
  const { status: decoded, counts } = match;
  const reason = whyKept(stored, match);
  if (reason !== null) {
    const frames = { frames: counts.frames, storedFrames: stored.frames };
    log('info', 'redecode.kept', { matchId, stored: stored.status, decoded, reason, ...frames });
    return { as: reason === 'unchanged' ? 'unchanged' : 'skipped', isInVain: true };
  }
  const { status } = store.ingest({ ...match, evidence: { ...match.evidence, path } });
  if (status !== 'updated') return { as: 'failed', isInVain: true, event: 'refused', details: { status } };
  changed('updated', matchId);
  const holds = stored.holds.length;
  log('info', 'redecode.replaced', { matchId, stored: stored.status, decoded, holds });
  return { as: 'replaced' };
}

/** Why a stored match stands; null when the one decoded now is better. */
function whyKept(stored: MatchWithSlice, match: SessionMatch): 'unchanged' | 'fewer-frames' | null {
  if (match.status === 'complete') {
    return stored.status === 'unfinished' && match.counts.frames < stored.frames ? 'fewer-frames' : null;
  }
  // A held match without a record shows nothing, so an unfinished one is better.
  const isFirstRecord = stored.status === 'held' && !stored.hasRecord;
  return isFirstRecord && match.status === 'unfinished' && match.holds.length === 0 ? null : 'unchanged';
}
