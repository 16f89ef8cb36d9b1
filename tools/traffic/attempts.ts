// Plays evenings of boss attempts, and gives what a capture run records of them.
import { FeederChain } from '@orvane/capture';
import {
  type PveAttempt,
  type PveInfo,
  type PveOrphan,
  PveTracker,
  type PveTrackerOptions,
  Session,
} from '@orvane/engine';
import { loadProtocol } from '../../src/main/pipeline/protocol.ts';
import { captureBytes } from './capture.ts';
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
  const { schemas, lookups } = loadProtocol();
  const schema = schemas.forCapture(bytes);
  const session = new Session({ schema, lookups, claimer: new PveTracker({ schema, sink, ...options }) });
  const chain = new FeederChain();
  for (const event of [...chain.feed(bytes), ...chain.close()]) session.feed(event);
  session.close();
  return recorded;
}
