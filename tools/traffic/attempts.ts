// Plays evenings of boss attempts, and gives what a capture run records of them.
import {
  type PveAttempt,
  type PveInfo,
  type PveOrphan,
  PveTracker,
  type PveTrackerOptions,
} from '@orvane/engine';
import { protocol } from '../../src/main/pipeline/test-pipeline.ts';
import { captureBytes } from './capture.ts';
import { decodeCapture } from './decode.ts';
import { playEvening } from './evening.ts';
import type { ActivityPlan, AttemptPlan, CaptureOptions, EveningPlan, Played } from './types.ts';

export interface RecordedAttempts {
  attempts: PveAttempt[];
  infos: PveInfo[];
  orphans: PveOrphan[];
}

export function playAttempts(
  plans: readonly AttemptPlan[],
  evening: Omit<EveningPlan, 'activities'> = {},
): Played {
  const activities = plans.map((plan): ActivityPlan => ({ kind: 'attempt', ...plan }));
  return playEvening({ ...evening, activities });
}

export function recordAttempts(
  played: Played,
  capture: CaptureOptions = {},
  options: Partial<PveTrackerOptions> = {},
): RecordedAttempts {
  const recorded: RecordedAttempts = { attempts: [], infos: [], orphans: [] };
  const sink = {
    attempt: (attempt: PveAttempt) => void recorded.attempts.push(attempt),
    info: (info: PveInfo) => void recorded.infos.push(info),
    orphan: (orphan: PveOrphan) => void recorded.orphans.push(orphan),
  };
  const bytes = captureBytes(played, capture);
  const schema = protocol.schemas.forCapture(bytes);
  const claimer = new PveTracker({ schema, sink, ...options });
  decodeCapture(bytes, { claimer, writeEvidence: null });
  return recorded;
}
