// Finalises a closed match: builds its record, collects its holds and warnings, and writes its evidence.
import { errorMessage } from '@orvane/base';
import { flowKeyString, pyIsInt, reverseFlow } from '@orvane/capture';
import { buildPlacedMatch } from '../match/build-record.ts';
import { breakSkillDisagreement } from '../match/extras.ts';
import { sideField, sideUid } from '../match/readers.ts';
import { BATTLE_ACTION_IDS } from '../packet-ids.ts';
import type { DecodedMatch } from '../types.ts';
import type { Attributed } from './attributed.ts';
import { chargeNotes } from './flow-notes.ts';
import { isClientVerify } from './frame-kinds.ts';
import { checkEnums, checkRecord, holdFinalised } from './holds.ts';
import { appliedStart, emitClosed } from './snapshot.ts';
import { attributed, gapWarnings, type LeftOut, leftOut } from './sort-frames.ts';
import type { SessionState, TrackedMatch } from './state.ts';
import { writeSlice } from './write-slice.ts';

const START_NOT_CAPTURED =
  "start-not-captured: the battle's PVP_START_BATTLE_NOT (1609) was lost to the capture; its teams and draft are unknown";

export function finalize(session: SessionState, match: TrackedMatch): void {
  const left = leftOut(session, match);
  const all = attributed(session, match, left);
  // These frames are not in the match's record, but came over its connections. Bytes lost before them may have been the
  // match's, so it gets the warnings.
  for (const att of [...left.claimed, ...left.kept, ...left.reconnect]) chargeNotes(match, att.notes);
  const gaps = gapWarnings(match, all);
  match.warnings.push(...leftOutWarnings(left));
  const decoded = buildOrHold(session, match, all, gaps);
  if (decoded !== null) checkRecord(session, match, decoded);
  checkEnums(session, match);
  match.warnings.push(...matchWarnings(session, match, all, decoded));
  const evidence = writeSlice(session, match, [...all, ...left.kept, ...left.reconnect], left.claimed);
  emitClosed(session, match, all, decoded, evidence);
}

function leftOutWarnings({ kept, reconnect, stray }: LeftOut): string[] {
  const warnings: string[] = [];
  if (kept.length > 0) {
    const battle = kept.filter((att) => att.outsideRanked).length;
    const ends = kept.length - battle;
    const what: string[] = [];
    if (battle > 0) what.push(`${battle} battle frame(s) of a battle outside ranked play`);
    if (ends > 0) what.push(`${ends} BATTLE_END_NOT that is not this match's`);
    warnings.push(
      `${kept.length} frame(s) the lobby connection carried in this match's window are not its own ` +
        `(${what.join(', ')}): they were left out of this match, and its evidence slice keeps them so that its ` +
        'lobby flow runs on whole',
    );
  }
  if (reconnect.length > 0) {
    warnings.push(
      `${reconnect.length} battle frame(s) another connection carried while this match was in battle (a reconnect) ` +
        "are in its evidence slice and the Battle tab but not in the match record: decoder reads a match's turns " +
        'from its own connection only',
    );
  }
  if (stray.length > 0) {
    const battle = stray.filter((att) => BATTLE_ACTION_IDS.has(att.frame.packetId)).length;
    const others = stray.length - battle;
    warnings.push(
      `${battle} battle frame(s) another connection carried outside this match's battle (another match's reconnect, ` +
        'or a battle the session never saw start) were left out of this match and its evidence slice' +
        (others > 0 ? `, with the ${others} other frame(s) that connection carried in its window` : ''),
    );
  }
  return warnings;
}

// ---- The record. ----

function buildOrHold(
  session: SessionState,
  match: TrackedMatch,
  all: readonly Attributed[],
  gaps: string[],
): DecodedMatch | null {
  const { start } = match;
  if (start === null) {
    match.holds.push(START_NOT_CAPTURED);
    return null;
  }
  const { schema, source, lookups } = session.settings;
  try {
    const frames = all.map((att) => att.frame);
    const { result, selfAttribution } = buildPlacedMatch(frames, schema, {
      source,
      lookups,
      warnings: gaps,
      knownSelfUids: selfUids(session, match),
      endByMatchId: true,
    });
    const uid = sideUid(result.self);
    match.placed = { selfUid: pyIsInt(uid) ? uid : null, attribution: selfAttribution };
    return result;
  } catch (error) {
    const text = errorMessage(error);
    const reasons = [`build-failure: ${text}`];
    if (start.decodeError !== null) {
      const { packetId, sequence } = start.frame;
      reasons.push(`decode-failure: packet ${packetId} sequence ${sequence}: ${start.decodeError}`);
    }
    holdFinalised(session, match, 'build-failure', reasons, { error: text, frames: all.length });
    return null;
  }
}

/**
 * The uids that are known to be the collecting player's. A generator, so that `knownSelfUids` is only called if the
 * record's builder needs them: a match that does without gets no warning when the call fails.
 */
function* selfUids(session: SessionState, match: TrackedMatch): Iterable<string> {
  yield* session.verifiedUids;
  try {
    // Read into an array first: if reading fails halfway, none of them may count. With only some of the known uids, the
    // player could be placed on the wrong side.
    yield* [...(session.settings.knownSelfUids?.() ?? [])];
  } catch (error) {
    match.warnings.push(`known self uids unavailable: ${errorMessage(error)}`);
  }
}

// ---- Warnings. ----

function matchWarnings(
  session: SessionState,
  match: TrackedMatch,
  all: readonly Attributed[],
  decoded: DecodedMatch | null,
): string[] {
  const warnings: string[] = [];
  if (match.end === null) warnings.push('no BATTLE_END_NOT reached this match before it closed');
  const verify = verifyWarning(match, all, decoded);
  if (verify !== null) warnings.push(verify);
  for (const side of appliedStart(session, match)?.sides ?? []) {
    const disagreement = breakSkillDisagreement(side);
    if (disagreement !== null) warnings.push(disagreement);
  }
  if (match.placed?.attribution === 'known-uid') {
    const team = sideField(decoded!.self, 'team') ?? 'a side';
    warnings.push(
      `collecting player placed on ${team} by uid instead: that side's uid is one an ARENA_VERIFY (1687) ` +
        "of this player named elsewhere (another connection or an earlier match), the other side's is not",
    );
  }
  const { start, end } = match;
  if (start !== null && end !== null && end.frame.arrivalTicks < start.frame.arrivalTicks) {
    warnings.push("the routed BATTLE_END_NOT was captured before the match's PVP_START_BATTLE_NOT");
  }
  return warnings;
}

/** Why the verify request of the battle connection could not name the collecting player, or null. */
function verifyWarning(
  match: TrackedMatch,
  all: readonly Attributed[],
  decoded: DecodedMatch | null,
): string | null {
  if (match.start === null) return null;
  const clientKey = flowKeyString(reverseFlow(match.start.frame.flow));
  if (all.some((att) => isClientVerify(att.frame) && att.frame.flowKey === clientKey)) {
    if (decoded === null || decoded.self !== null) return null;
    return "battle connection's ARENA_VERIFY (1687) matched neither side of the start: the collecting player could not be identified from it";
  }
  return match.verifyWithEarlier
    ? "battle connection's ARENA_VERIFY (1687) went with the match it carried before this one: the collecting player could not be identified from it"
    : 'battle connection seen without its ARENA_VERIFY (1687): the collecting player could not be identified from it';
}
