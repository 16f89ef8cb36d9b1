// Fills in the Break Skills of matches that were stored without them. A match that could be decoded is done, even when it
// names no Break Skill: the store marks it. The setting remembers the matches that could not be decoded.
import { decodeAgain, type PassContext, storedSlice } from './slice-pass.ts';

const BREAK_SKILLS_SETTING = 'break_skills_backfill';

export async function backfillBreakSkills(context: PassContext): Promise<void> {
  const { store, schemas, log, changed } = context;
  const slices = store.listBreakSkillBackfill().map(storedSlice);
  // With nothing to do, the log stays silent.
  if (slices.length === 0) return;
  const report = {
    candidates: slices.length,
    read: 0,
    filled: 0,
    missingEvidence: 0,
    readFailed: 0,
    failed: 0,
    skipped: 0,
  };
  await decodeAgain(context, {
    name: 'breakSkills.backfill',
    setting: BREAK_SKILLS_SETTING,
    // A match that could not be decoded is tried again once there are newer protocol files.
    marks: { revision: schemas.version },
    slices,
    report,
    judge: ({ decoded, extras }, slice) => {
      // The battle's start, which names the Break Skills, cannot be read.
      if (decoded === null) return { as: 'failed', isInVain: true, event: 'unreadable' };
      const matchId = slice.matchId!;
      const { filled } = store.recordBreakSkillBackfill({ matchId, teams: extras.breakSkillsByTeam });
      report.filled += filled;
      if (filled > 0) changed('updated', matchId);
      return { as: 'read' };
    },
  });
  log('info', 'breakSkills.backfill', report);
}
