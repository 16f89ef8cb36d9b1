// Counts the frames of matches that were stored without that number. The store needs it to tell which of two copies of a
// match holds more.
import { decodeAgain, type PassContext, storedSlice } from './slice-pass.ts';

const MATCH_FRAMES_SETTING = 'match_frames_backfill';
const MATCH_FRAMES_REVISION = 1;

export async function countMatchFrames(context: PassContext): Promise<void> {
  const { store, schemas, log } = context;
  const slices = store.listMatchFramesBackfill().map(storedSlice);
  // With nothing to do, the log stays silent.
  if (slices.length === 0) return;
  const revision = `${schemas.version}/${MATCH_FRAMES_REVISION}`;
  const report = {
    candidates: slices.length,
    written: 0,
    differs: 0,
    failed: 0,
    missingEvidence: 0,
    readFailed: 0,
    skipped: 0,
  };
  await decodeAgain(context, {
    name: 'matchFrames.backfill',
    setting: MATCH_FRAMES_SETTING,
    marks: { revision },
    slices,
    report,
    judge: (match) => {
      const outcome = store.recordMatchFrames(match);
      // Somebody else has stored the number meanwhile.
      if (outcome === 'recorded') return { as: null };
      // No screen shows the number, so no screen is told of the change.
      if (outcome === 'written') return { as: 'written' };
      const { matchId, status: decoded, counts } = match;
      log('info', 'matchFrames.backfill.differs', { matchId, decoded, frames: counts.frames });
      return { as: 'differs', isInVain: true };
    },
  });
  log('info', 'matchFrames.backfill', { revision, ...report });
}
