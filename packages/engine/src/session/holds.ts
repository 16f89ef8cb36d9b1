// Holds a match back if its traffic does not fit the protocol schema, and reports that: the game may have changed.
import { schemaVersionOf, ticksBetween, ticksToIsoString } from '@orvane/capture';
import { chanceStatLayout } from '../chance-stats.ts';
import type { DriftKind } from '../hold-kinds.ts';
import type { DecodedMatch, DriftDetails, RawRecord, SideRecord } from '../types.ts';
import type { Attributed } from './attributed.ts';
import { endDigest } from './decoding.ts';
import { flowOf } from './flow-notes.ts';
import { appliedStart } from './snapshot.ts';
import type { SessionState, TrackedMatch } from './state.ts';
import { matchIdText } from './warnings.ts';

/** Adds the reasons to the match's holds, if there is a match, and reports them as drift. */
function hold(
  session: SessionState,
  match: TrackedMatch | null,
  kind: DriftKind,
  reasons: string[],
  details: DriftDetails,
  { flowKey, at }: { flowKey: string; at: string },
): void {
  match?.holds.push(...reasons);
  session.stats.drift += 1;
  const matchKey = match?.key ?? null;
  session.events.push({
    kind: 'drift',
    drift: { kind, at, matchKey, matchId: matchIdText(match), flowKey, reasons, details },
  });
}

// ---- While frames arrive: packet ids that the schema lacks. ----

/** Counts a frame if the schema lacks its packet id. Many such frames at once on a flow hold the given match. */
export function noteUnknown(session: SessionState, att: Attributed, match: TrackedMatch | null): void {
  const { frame } = att;
  if (session.knownIds.has(frame.packetId)) return;
  const { unknownBurstSeconds, unknownBurstThreshold, schema } = session.settings;
  const { flowKey, arrivalTicks, tsResolution, packetId } = frame;
  const flow = flowOf(session, frame);
  flow.unknown.push(arrivalTicks);
  while (ticksBetween(flow.unknown[0]!, arrivalTicks, tsResolution) > unknownBurstSeconds) {
    flow.unknown.shift();
  }
  const count = flow.unknown.length;
  if (count <= unknownBurstThreshold) return;
  flow.unknown = [];
  const reason =
    `unknown-burst: ${count} frames with packet ids unknown to schema ${schemaVersionOf(schema)} ` +
    `on ${flowKey} within ${unknownBurstSeconds} s`;
  const details = { flow: flowKey, count, last_packet_id: packetId };
  const at = ticksToIsoString(arrivalTicks, tsResolution);
  hold(session, match, 'unknown-burst', [reason], details, { flowKey, at });
}

// ---- When a match is finalised: its record, its start and its end. ----

/** How many findings are listed as holds. One more hold tells how many others there are. */
const LISTED = 20;

const ROLE_LABELS = { battleType: 'battle type', winner: 'winner', battleEndReason: 'end reason' } as const;

/** Names for enum fields of a battle's start that have no role, by their path. */
const TEAM_LABELS = new Map([
  ['f0.f4.f5.f0', "Ateam side's team"],
  ['f0.f4.f6.f0', "Bteam side's team"],
]);

export function holdFinalised(
  session: SessionState,
  match: TrackedMatch,
  kind: DriftKind,
  reasons: string[],
  details: DriftDetails,
): void {
  const { flowKey, closedTicks, tsResolution } = match;
  hold(session, match, kind, reasons, details, { flowKey, at: ticksToIsoString(closedTicks!, tsResolution) });
}

export function checkRecord(session: SessionState, match: TrackedMatch, decoded: DecodedMatch): void {
  const failures = decoded.capture.decode_failures;
  if (failures.length > 0) {
    const texts = failures.map(
      ({ packet_id, sequence, error }) =>
        `decode-failure: packet ${packet_id} sequence ${sequence}: ${error}`,
    );
    const reasons = shortened(texts, (more) => `decode-failure: ${more} more decode failure(s)`);
    holdFinalised(session, match, 'decode-failure', reasons, failures);
  }
  const { size } = chanceStatLayout(session.settings.schema);
  const gates = [
    ...decoded.draft_evidence.issues.map((issue) => `shape-gate: draft evidence: ${issue}`),
    ...decoded.rotation_evidence.issues.map((issue) => `shape-gate: rotation evidence: ${issue}`),
    ...sideGates('Ateam', decoded.sides.Ateam, size),
    ...sideGates('Bteam', decoded.sides.Bteam, size),
  ];
  if (gates.length > 0) holdFinalised(session, match, 'shape-gate', gates, gates);
}

function sideGates(team: string, side: SideRecord | RawRecord, enumSize: number | null): string[] {
  if (!('units' in side)) return [`shape-gate: side ${team} did not normalize`];
  return side.units.flatMap((unit, index) => {
    const which = `shape-gate: side ${team} unit ${index}`;
    if (!('template_id' in unit)) return [`${which} did not normalize`];
    // A stat vector carries its own length. So it still decodes when a patch of the game has added a stat, and only
    // this check notices.
    const length = unit.derived_stat_vector?.raw.length;
    if (enumSize === null || length === undefined || length === enumSize) return [];
    return [`${which} stat vector of ${length} ints, schema stat enum has ${enumSize}`];
  });
}

/** Holds a match whose start or end carries enum values that the schema does not name. */
export function checkEnums(session: SessionState, match: TrackedMatch): void {
  const { schema } = session.settings;
  const start = appliedStart(session, match);
  const end = match.end && endDigest(session, match.end);
  const unnamed = [...(start?.unnamed ?? []), ...(end?.unnamed ?? [])];
  if (unnamed.length === 0) return;
  const texts = unnamed.map(({ packetId, field, value, count, role }) => {
    const label = role === undefined ? TEAM_LABELS.get(field) : ROLE_LABELS[role];
    const where = label === undefined ? field : `${label} (${field})`;
    const times = count > 1 ? ` (${count} times)` : '';
    return `unknown-enum: packet ${packetId} ${where} carries value ${value}${times}, which schema ${schemaVersionOf(schema)} does not name`;
  });
  const reasons = shortened(texts, (more) => `unknown-enum: ${more} more unnamed enum value(s)`);
  holdFinalised(session, match, 'unknown-enum', reasons, unnamed);
}

function shortened(texts: string[], rest: (more: number) => string): string[] {
  const more = texts.length - LISTED;
  return more > 0 ? [...texts.slice(0, LISTED), rest(more)] : texts;
}
