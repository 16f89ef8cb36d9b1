// Finds the player's side in matches that were stored before the player was known.

import { sha256Hex } from '@orvane/base';
import { decodeAgain, type PassContext, storedSlice } from './slice-pass.ts';

const PLACEMENT_REPAIR_SETTING = 'placement_repair';
const PLACEMENT_REPAIR_REVISION = 3;

/** Stands for a set of uids, in whatever order they come. */
export function fingerprint(uids: readonly string[]): string {
  return sha256Hex(uids.toSorted().join(','));
}

export async function repairPlacements(context: PassContext): Promise<void> {
  const { store, log, changed } = context;
  const uids = store.knownSelfUids();
  const slices = store.listUnplacedMatches().map(storedSlice);
  const report = {
    knownUids: uids.length,
    candidates: slices.length,
    placed: 0,
    unplaced: 0,
    missingEvidence: 0,
    readFailed: 0,
    failed: 0,
    skipped: 0,
  };
  await decodeAgain(context, {
    name: 'placement.repair',
    setting: PLACEMENT_REPAIR_SETTING,
    marks: { revision: PLACEMENT_REPAIR_REVISION, uids: fingerprint(uids) },
    slices,
    report,
    judge: (match, { path, stored }) => {
      const { matchId, frames } = stored!;
      const { status, decoded, counts, evidence, extras } = match;
      if (status !== 'complete') {
        return { as: 'failed', isInVain: true, event: 'unreadable', details: { status } };
      }
      // The slice may have lost frames since it was written: not every slice has a recorded checksum.
      if (counts.frames < frames) {
        const details = { reason: 'fewer-frames', frames: counts.frames, stored: frames };
        return { as: 'skipped', isInVain: true, event: 'partial', details };
      }
      if (!decoded?.self) return { as: 'unplaced', isInVain: true };
      const ingest = store.ingest({ ...match, evidence: { ...evidence, path } });
      if (ingest.status !== 'updated') {
        return { as: 'failed', isInVain: true, event: 'refused', details: { status: ingest.status } };
      }
      changed('updated', matchId);
      log('info', 'placement.repaired', { matchId, attribution: extras.selfAttribution });
      return { as: 'placed' };
    },
  });
  log('info', 'placement.repair', report);
}
