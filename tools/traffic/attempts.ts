// Plays evenings of boss attempts, and gives what a capture run records of them.
import { type PveAttempt, type PveInfo, type PveOrphan, type PveSink, PveTracker } from '@orvane/engine';
import { playedSchema } from '../../src/main/pipeline/test-pipeline.ts';
import { captureBytes } from './capture.ts';
import { decodeCapture } from './decode.ts';
import { playEvening } from './evening.ts';
import type { AttemptPlan, Played } from './types.ts';

export function playAttempts(plans: readonly AttemptPlan[]): Played {
  return playEvening({ activities: plans.map((plan) => ({ kind: 'attempt', ...plan })) });
}

export function recordAttempts(played: Played) {
  const attempts: PveAttempt[] = [];
  const infos: PveInfo[] = [];
  const orphans: PveOrphan[] = [];
  const sink: PveSink = {
    attempt: (attempt) => attempts.push(attempt),
    info: (info) => infos.push(info),
    orphan: (orphan) => orphans.push(orphan),
  };
  const claimer = new PveTracker({ schema: playedSchema, sink });
  decodeCapture(captureBytes(played), { claimer, writeEvidence: null });
  return { attempts, infos, orphans };
}
