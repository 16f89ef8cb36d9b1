// Counts frames whose packet ids the protocol schema lacks: many at once mean that the game has changed.
import { schemaVersionOf, ticksBetween, ticksToIsoString } from '@orvane/capture';
import type { Attributed, SessionState, TrackedMatch } from './state.ts';
import { emitDrift } from './warnings.ts';

/** Counts a frame toward its flow's burst, and holds the match when the burst is over its limit. */
export function noteUnknown(session: SessionState, att: Attributed, match: TrackedMatch | null): void {
  const { frame } = att;
  if (session.knownIds.has(frame.packetId)) return;
  const { unknownBurstSeconds, unknownBurstThreshold } = session.settings;
  const { flowKey, arrivalTicks, tsResolution, packetId } = frame;
  let burst = session.bursts.get(flowKey);
  if (burst === undefined) {
    burst = [];
    session.bursts.set(flowKey, burst);
  }
  burst.push(arrivalTicks);
  while (ticksBetween(burst[0]!, arrivalTicks, tsResolution) > unknownBurstSeconds) burst.shift();
  if (burst.length <= unknownBurstThreshold) return;

  const count = burst.length;
  session.bursts.delete(flowKey);
  const hold =
    `unknown-burst: ${count} frames with packet ids unknown to schema ${schemaVersion(session)} ` +
    `on ${flowKey} within ${unknownBurstSeconds} s`;
  match?.holds.push(hold);
  emitDrift(
    session,
    {
      kind: 'unknown-burst',
      reasons: [hold],
      details: { flow: flowKey, count, last_packet_id: packetId },
      flowKey,
      at: ticksToIsoString(arrivalTicks, tsResolution),
    },
    match,
  );
}

export function schemaVersion(session: SessionState): string {
  return schemaVersionOf(session.settings.schema);
}
