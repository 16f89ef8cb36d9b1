// Judges a finalised match against the protocol schema: what no longer fits holds the match and is told as drift.

import { chanceStatLayout } from '../chance-stats.ts';
import { battleEndPositions } from '../match/readers.ts';
import type {
  DecodedMatch,
  DriftDetails,
  DriftKind,
  RawRecord,
  SideRecord,
  UnnamedEnumValue,
} from '../types.ts';
import { endDigest } from './decoding.ts';
import { appliedStart } from './match-status.ts';
import type { SessionState, TrackedMatch } from './state.ts';
import { schemaVersion } from './unknown-bursts.ts';
import { emitDrift, isoOf } from './warnings.ts';

/** More findings than this are counted in the last hold, not listed. */
const LISTED = 20;

const START_LABELS = new Map([
  ['f0.f4.f2', 'battle type'],
  ['f0.f4.f5.f0', "Ateam side's team"],
  ['f0.f4.f6.f0', "Bteam side's team"],
]);

/** Puts the reasons on the match and tells of them. */
export function holdForDrift(
  session: SessionState,
  match: TrackedMatch,
  kind: DriftKind,
  reasons: string[],
  details: DriftDetails,
): void {
  match.holds.push(...reasons);
  const at = isoOf(match.closedTicks, match.tsResolution);
  emitDrift(session, { kind, reasons: [...reasons], details, flowKey: match.flowKey, at }, match);
}

export function checkDrift(session: SessionState, match: TrackedMatch, decoded: DecodedMatch): void {
  const failures = decoded.capture.decode_failures;
  if (failures.length > 0) {
    const reasons = listed(
      failures,
      ({ packet_id, sequence, error }) =>
        `decode-failure: packet ${packet_id} sequence ${sequence}: ${error}`,
      (more) => `decode-failure: ${more} more decode failure(s)`,
    );
    holdForDrift(session, match, 'decode-failure', reasons, [...failures]);
  }
  const { size } = chanceStatLayout(session.settings.schema);
  const gates = [
    ...decoded.draft_evidence.issues.map((issue) => `shape-gate: draft evidence: ${issue}`),
    ...decoded.rotation_evidence.issues.map((issue) => `shape-gate: rotation evidence: ${issue}`),
    ...sideGates('Ateam', decoded.sides.Ateam, size),
    ...sideGates('Bteam', decoded.sides.Bteam, size),
  ];
  if (gates.length > 0) holdForDrift(session, match, 'shape-gate', gates, [...gates]);
}

function sideGates(team: string, side: SideRecord | RawRecord, enumSize: number | null): string[] {
  if (!('units' in side)) return [`shape-gate: side ${team} did not normalize`];
  return side.units.flatMap((unit, index) => {
    const which = `shape-gate: side ${team} unit ${index}`;
    if (!('template_id' in unit)) return [`${which} did not normalize`];
    // A stat vector carries its own length, so a stat added by a patch decodes well and shows only here.
    const length = unit.derived_stat_vector?.raw.length ?? enumSize;
    if (enumSize === null || length === enumSize) return [];
    return [`${which} stat vector of ${length} ints, schema stat enum has ${enumSize}`];
  });
}

/** Holds a match whose start or end carries enum values that the schema does not name. */
export function checkEnums(session: SessionState, match: TrackedMatch): void {
  const start = appliedStart(session, match);
  const end = match.end && endDigest(session, match.end);
  const unnamed = [...(start?.unnamed ?? []), ...(end?.unnamed ?? [])];
  if (unnamed.length === 0) return;
  const endPositions = battleEndPositions(session.settings.schema);
  const endLabels = new Map([
    [`f1.f${endPositions.winner}`, 'winner'],
    [`f1.f${endPositions.reason}`, 'end reason'],
  ]);
  const wordOf = ({ packetId, field, value, count }: UnnamedEnumValue) => {
    const label = (packetId === 1609 ? START_LABELS : endLabels).get(field);
    const where = label === undefined ? field : `${label} (${field})`;
    const times = count > 1 ? ` (${count} times)` : '';
    const version = schemaVersion(session);
    return `unknown-enum: packet ${packetId} ${where} carries value ${value}${times}, which schema ${version} does not name`;
  };
  const reasons = listed(unnamed, wordOf, (more) => `unknown-enum: ${more} more unnamed enum value(s)`);
  holdForDrift(
    session,
    match,
    'unknown-enum',
    reasons,
    unnamed.map((entry) => ({ ...entry })),
  );
}

function listed<Item>(
  items: readonly Item[],
  wordOf: (item: Item) => string,
  rest: (more: number) => string,
): string[] {
  const texts = items.slice(0, LISTED).map(wordOf);
  if (items.length > LISTED) texts.push(rest(items.length - LISTED));
  return texts;
}
