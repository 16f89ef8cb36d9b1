// Brings each battle end to the match it belongs to, whichever connection carried it.
import { type FrameEvent, ticksBetween, ticksToIsoString } from '@orvane/capture';
import { battleEndMatchId } from '../match/readers.ts';
import type { Integer } from '../types.ts';
import type { Attributed } from './attributed.ts';
import { decode } from './decoding.ts';
import { chargeNotes } from './flow-notes.ts';
import { emitUpdated } from './snapshot.ts';
import type { Clock, ParkedEnd, SessionState, TrackedMatch } from './state.ts';
import { emitWarning, isFlood, warn } from './warnings.ts';

type Misfit = 'address' | 'interface';

/** All results of `misfitOf`, from the best fit to the worst. */
const FITS: readonly (Misfit | null)[] = [null, 'address', 'interface'];

export function awaitsEnd(match: TrackedMatch): boolean {
  return match.battleTicks !== null && match.end === null;
}

/** Compares ids as text, since the same id can be a number here and a bigint there. */
export function sameId(a: Integer | null, b: Integer | null): boolean {
  return a !== null && b !== null && String(a) === String(b);
}

export function routeEnd(session: SessionState, att: Attributed): void {
  const endId = battleEndMatchId(decode(session, att, null), session.settings.schema);
  const awaiting = session.matches.filter(awaitsEnd);
  if (endId === null) {
    const [only] = awaiting;
    if (only === undefined || awaiting.length > 1) {
      orphan(session, att, null, `no single match awaiting an end (${awaiting.length} candidates)`);
    } else {
      takeOrRefuse(session, only, att, null);
    }
    return;
  }

  const named = session.matches.filter((match) => sameId(match.matchId, endId));
  if (named.length > 0) {
    // A match that was captured twice, on two interfaces or at both its clients, is followed as two matches with one
    // id. The end goes to the one that it fits best.
    const fitOf = (match: TrackedMatch) => FITS.indexOf(misfitOf(match, att));
    const [target] = named.filter((match) => match.end === null).sort((a, b) => fitOf(a) - fitOf(b));
    if (target === undefined) duplicateEnd(session, named[0]!, att, endId);
    else takeOrRefuse(session, target, att, endId);
    return;
  }

  // A match whose start was lost or does not decode has no id yet, and takes it from the end. Once such a match is
  // closed, the end may belong to a later battle.
  const nameless = awaiting.filter(
    (match) => match.matchId === null && match.closeReason === null && misfitOf(match, att) === null,
  );
  const [adopting] = nameless;
  if (adopting !== undefined && nameless.length === 1) {
    adopting.matchId = endId;
    const how = adopting.start === null ? 'was not captured' : 'did not decode';
    adopting.warnings.push(`match id taken from its BATTLE_END_NOT: its PVP_START_BATTLE_NOT (1609) ${how}`);
    attachEnd(session, adopting, att);
    return;
  }
  park(session, { att, matchId: endId });
}

/**
 * For an end that no match takes: bytes lost before it may have been lobby traffic, so the match that owns the lobby
 * gets the warning. That is also done if the end came over the connection of a fight without a match.
 */
export function chargeOwner({ owner }: SessionState, att: Attributed): void {
  // An end that is among a match's lobby frames brings its warnings along when that match is finalised.
  if (!att.windowEnd && owner !== null) chargeNotes(owner, att.notes);
}

// ---- Parked ends: they name a match whose battle has not started yet, as far as the capture shows. ----

/** Only an end that arrives before the start of its battle is parked. Real play never has more than one or two. */
const MAX_PARKED = 64;

function park(session: SessionState, end: ParkedEnd): void {
  if (session.parked.length < MAX_PARKED) session.parked.push(end);
  else giveUpParked(session, end, `while ${MAX_PARKED} other ends waited for theirs`);
}

/** A match's battle has just started: if its end has arrived already, the match gets it now. */
export function takeParkedEnd(session: SessionState, match: TrackedMatch): void {
  const end = session.parked.find(({ matchId }) => sameId(matchId, match.matchId));
  if (end === undefined) return;
  session.parked = session.parked.filter((parked) => parked !== end);
  takeOrRefuse(session, match, end.att, end.matchId);
}

export function giveUpOverdueEnds(session: SessionState, { ticks, interfaceId, tsResolution }: Clock): void {
  const { parkSeconds } = session.settings;
  // Times of another interface, or with another resolution, can't be compared: such an end waits until the session
  // closes.
  const isOverdue = ({ att: { frame } }: ParkedEnd) =>
    frame.interfaceId === interfaceId &&
    frame.tsResolution === tsResolution &&
    ticksBetween(frame.arrivalTicks, ticks, tsResolution) > parkSeconds;
  const overdue = session.parked.filter(isOverdue);
  if (overdue.length === 0) return;
  session.parked = session.parked.filter((end) => !overdue.includes(end));
  for (const end of overdue) giveUpParked(session, end, `within ${parkSeconds} s`);
}

/** Reports a parked end as an orphan, since its battle has not started. */
export function giveUpParked(session: SessionState, { att, matchId }: ParkedEnd, when: string): void {
  orphan(session, att, matchId, `no match with this id opened ${when}`);
}

// ---- Whether a match takes an end. ----

/** Why an end may not belong to the match; null if nothing speaks against it. */
function misfitOf(match: TrackedMatch, { connKey, frame }: Attributed): Misfit | null {
  if (connKey === match.connKey) return null;
  if (frame.interfaceId !== match.interfaceId) return 'interface';
  return frame.dst === match.flow.dst ? null : 'address';
}

function takeOrRefuse(
  session: SessionState,
  match: TrackedMatch,
  att: Attributed,
  endId: Integer | null,
): void {
  const misfit = misfitOf(match, att);
  // An end with a match id is taken at any client address, but never from another interface.
  if (misfit === null || (misfit === 'address' && endId !== null)) attachEnd(session, match, att);
  else refuseEnd(session, match, att, endId, misfit);
}

function attachEnd(session: SessionState, match: TrackedMatch, att: Attributed): void {
  const { frame } = att;
  if (misfitOf(match, att) === 'address') {
    match.warnings.push(
      "BATTLE_END_NOT reached another client address than the match's battle connection uses (an IPv6 temporary " +
        "address, or the other address family); it names the match's id, so it was taken",
    );
  }
  match.end = att;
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
  const [message, why] =
    misfit === 'interface'
      ? [
          `BATTLE_END_NOT ${whichEnd(endId)} arrived on capture interface ${frame.interfaceId}, not the match's ` +
            `interface ${match.interfaceId}: an end cannot be ordered across capture interfaces`,
          'it arrived on another capture interface',
        ]
      : [
          `BATTLE_END_NOT ${whichEnd(endId)} is addressed to another client address than the match's battle ` +
            'connection, and names no match id to be taken by',
          'it is addressed to another client address',
        ];
  warn(session, 'match', message, frame, match);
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
  chargeOwner(session, att);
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
