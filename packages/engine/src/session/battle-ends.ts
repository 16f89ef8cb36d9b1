// Brings each battle end to the match it belongs to, whichever connection carried it.
import { type FrameEvent, ticksToIsoString } from '@orvane/capture';
import { battleEndMatchId } from '../match/readers.ts';
import type { Integer } from '../types.ts';
import { decode, decodeQuiet } from './decoding.ts';
import { liveOwner } from './lobby.ts';
import { emitUpdated } from './match-status.ts';
import { awaitsEnd } from './matches.ts';
import type { Attributed, ParkedEnd, SessionState, TrackedMatch } from './state.ts';
import { chargeNotes, emitWarning, isFlood, warn } from './warnings.ts';

/** A battle's end comes soon after its start, or before it by a moment: no more than one or two ever wait. */
const MAX_PARKED = 64;

type Misfit = 'interface' | 'address';

/** Two ids of any width are the same when they read the same. */
function sameId(a: Integer | null, b: Integer | null): boolean {
  return a !== null && b !== null && String(a) === String(b);
}

/** Routes an end that is no other game mode's. */
export function routeEnd(session: SessionState, att: Attributed): void {
  const endId = battleEndMatchId(decode(session, att, null), session.settings.schema);
  const awaiting = session.matches.filter(awaitsEnd);
  if (endId === null) {
    const [only] = awaiting;
    if (only === undefined || awaiting.length > 1) {
      orphan(session, att, null, `no single match awaiting an end (${awaiting.length} candidates)`);
    } else {
      takeOrRefuse(session, only, att, null, endMisfit(only, att, false));
    }
    return;
  }

  const named = session.matches.filter((match) => sameId(match.matchId, endId));
  if (named.length > 0) {
    const open = named.filter((match) => match.end === null);
    const target =
      open.find((match) => endMisfit(match, att, false) === null) ??
      open.find((match) => endMisfit(match, att, true) === null) ??
      open[0];
    if (target === undefined) duplicateEnd(session, named[0]!, att, endId);
    else takeOrRefuse(session, target, att, endId, endMisfit(target, att, true));
    return;
  }

  const nameless = awaiting.filter(
    (match) => match.matchId === null && match.closeReason === null && endMisfit(match, att, false) === null,
  );
  const [adopting] = nameless;
  if (adopting !== undefined && nameless.length === 1) {
    adopting.matchId = endId;
    const how = adopting.battleTicks === null ? 'was not captured' : 'did not decode';
    adopting.warnings.push(`match id taken from its BATTLE_END_NOT: its PVP_START_BATTLE_NOT (1609) ${how}`);
    attachEnd(session, adopting, att);
    return;
  }
  park(session, { att, matchId: endId, claimed: false });
}

/** An end of another game mode: no match takes it, and only its notes are still to be placed. */
export function claimedEnd(session: SessionState, att: Attributed): void {
  // The match whose window holds it is charged with its notes when it is finalised.
  if (att.windowEnd) return;
  const endId = battleEndMatchId(decodeQuiet(session, att), session.settings.schema);
  if (endId === null) chargeOwner(session, att);
  else park(session, { att, matchId: endId, claimed: true });
}

/** An end that no match takes leaves its notes with the match that owns the lobby. */
function chargeOwner(session: SessionState, att: Attributed): void {
  const owner = liveOwner(session);
  if (owner !== null) chargeNotes(owner, att.notes);
}

// ---- Parked ends: the battle they name has not started yet, as far as the capture shows. ----

function park(session: SessionState, end: ParkedEnd): void {
  if (session.parked.length >= MAX_PARKED) {
    giveUpParked(session, end, `while ${MAX_PARKED} other ends waited for theirs`);
    return;
  }
  session.parked.push(end);
  const { arrivalTicks, interfaceId } = end.att.frame;
  const clock = session.clocks.get(interfaceId);
  if (clock === undefined) return;
  if (clock.oldestParked === null || arrivalTicks < clock.oldestParked.att.frame.arrivalTicks) {
    clock.oldestParked = end;
  }
}

/** Gives a match whose battle has just started the end that was waiting for it. */
export function takeParkedEnd(session: SessionState, match: TrackedMatch): void {
  const end = session.parked.find((parked) => !parked.claimed && sameId(parked.matchId, match.matchId));
  if (end === undefined) return;
  session.parked = session.parked.filter((parked) => parked !== end);
  takeOrRefuse(session, match, end.att, end.matchId, endMisfit(match, end.att, true));
}

/** Lets go of a parked end that no battle start came for. */
export function giveUpParked(
  session: SessionState,
  { att, matchId, claimed }: ParkedEnd,
  when: string,
): void {
  if (claimed) chargeOwner(session, att);
  else orphan(session, att, matchId, `no match with this id opened ${when}`);
}

// ---- Taking an end, or not. ----

/** Why an end cannot be the match's. Its id proves it on any client address, but never across interfaces. */
function endMisfit(match: TrackedMatch, att: Attributed, byId: boolean): Misfit | null {
  if (att.connKey === match.connKey) return null;
  if (att.frame.interfaceId !== match.interfaceId) return 'interface';
  return !byId && att.frame.dst !== match.flow.dst ? 'address' : null;
}

function takeOrRefuse(
  session: SessionState,
  match: TrackedMatch,
  att: Attributed,
  endId: Integer | null,
  misfit: Misfit | null,
): void {
  if (misfit === null) attachEnd(session, match, att);
  else refuseEnd(session, match, att, endId, misfit);
}

function attachEnd(session: SessionState, match: TrackedMatch, att: Attributed): void {
  const { frame } = att;
  if (att.connKey !== match.connKey && frame.dst !== match.flow.dst) {
    match.warnings.push(
      "BATTLE_END_NOT reached another client address than the match's battle connection uses (an IPv6 temporary " +
        "address, or the other address family); it names the match's id, so it was taken",
    );
  }
  match.end = att;
  match.endedTicks = frame.arrivalTicks;
  match.lastTicks = frame.arrivalTicks;
  if (match.state === 'in-battle') match.state = 'ended';
  emitUpdated(session, match, 'ended', frame.arrivalTicks);
}

function refuseEnd(
  session: SessionState,
  match: TrackedMatch,
  att: Attributed,
  endId: Integer | null,
  misfit: Misfit,
): void {
  const { frame } = att;
  const message =
    misfit === 'interface'
      ? `BATTLE_END_NOT ${whichEnd(endId)} arrived on capture interface ${frame.interfaceId}, not the match's interface ` +
        `${match.interfaceId}: an end cannot be ordered across capture interfaces`
      : `BATTLE_END_NOT ${whichEnd(endId)} is addressed to another client address than the match's battle connection, ` +
        'and names no match id to be taken by';
  warn(session, 'match', message, frame, match);
  const why =
    misfit === 'interface'
      ? 'it arrived on another capture interface'
      : 'it is addressed to another client address';
  const by = endId === null ? 'the one match awaiting an end' : 'the match it names';
  orphan(session, att, endId, why, `was refused by ${by} (${match.key})`);
}

function duplicateEnd(session: SessionState, match: TrackedMatch, att: Attributed, endId: Integer): void {
  if (!att.windowEnd) chargeNotes(match, att.notes);
  const message = `A second BATTLE_END_NOT for match ${endId} was ignored`;
  warnOfEnd(session, 'duplicate-end', message, att.frame, match.key, endId);
}

function orphan(
  session: SessionState,
  att: Attributed,
  endId: Integer | null,
  why: string,
  outcome = 'matched no open match',
): void {
  if (!att.windowEnd) chargeOwner(session, att);
  session.stats.orphanEnds += 1;
  const message = `BATTLE_END_NOT ${whichEnd(endId)} ${outcome}: ${why}`;
  warnOfEnd(session, 'orphan-end', message, att.frame, null, endId);
}

function whichEnd(endId: Integer | null): string {
  return endId === null ? 'without a match id' : `for match ${endId}`;
}

/** These warnings carry the end itself, since the store keeps an end that no match took. */
function warnOfEnd(
  session: SessionState,
  kind: 'duplicate-end' | 'orphan-end',
  message: string,
  frame: FrameEvent,
  matchKey: string | null,
  endId: Integer | null,
): void {
  if (isFlood(session, frame)) return;
  emitWarning(session, {
    kind,
    message,
    at: ticksToIsoString(frame.arrivalTicks, frame.tsResolution),
    flowKey: frame.flowKey,
    matchKey,
    matchId: endId === null ? null : String(endId),
    frame,
  });
}
