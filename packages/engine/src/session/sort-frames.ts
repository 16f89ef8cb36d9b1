// Sorts the frames that were gathered for a match, from its own connection and from the lobby, into its own and others.
import { type FrameEvent, PID_BATTLE_END_NOT, pyRepr } from '@orvane/capture';
import { BATTLE_ACTION_IDS } from '../packet-ids.ts';
import { type Attributed, isClaimed } from './attributed.ts';
import type { SessionState, TrackedMatch } from './state.ts';

/** The frames that are left out of a match's record, sorted by the reason. */
export interface LeftOut {
  /** Frames of another game mode. Their bytes are cut out of the evidence slice too. */
  claimed: Attributed[];
  /**
   * Ends and battle frames of other fights on the lobby connection. The slice keeps them, so that the lobby's flow has
   * no gaps.
   */
  kept: Attributed[];
  /**
   * Battle frames on a second connection during the match's battle, after a reconnect. The slice keeps them. With them,
   * no record could be built: `buildPlacedMatch` refuses turns from two connections.
   */
  reconnect: Attributed[];
  /** All frames of a connection that fought outside this match's battle. The slice has none of them. */
  stray: Attributed[];
}

export function leftOut(session: SessionState, match: TrackedMatch): LeftOut {
  const { claimer } = session.settings;
  const claimed = match.frames.filter((att) => isClaimed(claimer, att));
  const kept: Attributed[] = [];
  const others: Attributed[] = [];
  for (const att of match.lobby) {
    if (att === match.end) continue;
    if (isClaimed(claimer, att)) claimed.push(att);
    else if (att.frame.packetId === PID_BATTLE_END_NOT || att.outsideRanked) kept.push(att);
    else others.push(att);
  }
  const battles = others.filter(
    (att) => BATTLE_ACTION_IDS.has(att.frame.packetId) && att.connKey !== match.connKey,
  );
  const strays = new Set(battles.filter((att) => !duringBattle(match, att.frame)).map((att) => att.connKey));
  return {
    claimed,
    kept,
    reconnect: battles.filter((att) => !strays.has(att.connKey)),
    stray: others.filter((att) => strays.has(att.connKey)),
  };
}

function duringBattle(match: TrackedMatch, { interfaceId, arrivalTicks }: FrameEvent): boolean {
  const { battleTicks, battleOverTicks } = match;
  if (battleTicks === null || interfaceId !== match.interfaceId || arrivalTicks < battleTicks) return false;
  return battleOverTicks === null || arrivalTicks < battleOverTicks;
}

/** The frames that the match's record is built from, in arrival order. */
export function attributed(
  session: SessionState,
  match: TrackedMatch,
  left = leftOut(session, match),
): Attributed[] {
  const others = new Set([...left.claimed, ...left.kept, ...left.reconnect, ...left.stray]);
  const all = [...match.frames, ...match.lobby].filter((att) => att !== match.end && !others.has(att));
  if (match.end !== null) all.push(match.end);
  return all.sort(byArrival);
}

function byArrival({ frame: a }: Attributed, { frame: b }: Attributed): number {
  if (a.arrivalTicks !== b.arrivalTicks) return a.arrivalTicks < b.arrivalTicks ? -1 : 1;
  return a.offset - b.offset;
}

/**
 * One text for each flow that lacks bytes. It lists the gaps noted on the match's frames first, then those in
 * `match.gaps`.
 */
export function gapWarnings(match: TrackedMatch, all: readonly Attributed[]): string[] {
  const gaps = [...all.flatMap((att) => att.notes), ...match.gaps].filter(({ gap }) => gap !== null);
  return Array.from(Map.groupBy(gaps, ({ flowKey }) => flowKey).values(), (notes) => {
    const { src, sport, dst, dport } = notes[0]!.flow;
    return `TCP gaps in ${src}:${sport} -> ${dst}:${dport}: ${pyRepr(notes.map(({ gap }) => gap))}`;
  });
}
