// Finds out what each connection carries (the lobby, a match or another fight), and passes its frames on.
import {
  connectionKey,
  type FrameEvent,
  PID_ARENA_VERIFY_ACK,
  PID_BATTLE_END_NOT,
  PID_HEART_BEAT_ACK,
  PID_HEART_BEAT_REQ,
  type StreamExpired,
} from '@orvane/capture';
import { arenaPacket, BATTLE_ACTION_IDS } from '../packet-ids.ts';
import { type Attributed, isClaimed } from './attributed.ts';
import { chargeOwner, routeEnd } from './battle-ends.ts';
import { verifyUid } from './decoding.ts';
import { endFlow, flowOf, takeNotes } from './flow-notes.ts';
import { isClientVerify, isServerFrame, opensMatch, resumesFight } from './frame-kinds.ts';
import { noteUnknown } from './holds.ts';
import { flushHeld, toWindow } from './lobby.ts';
import { LookBack } from './look-back.ts';
import { onFlowEnd, onLobbyFrame, onMatchFrame, openMatch } from './match-life.ts';
import type { SessionState, TrackedConnection, TrackedMatch } from './state.ts';
import { isFlood, warn } from './warnings.ts';

export function onFrame(session: SessionState, frame: FrameEvent): void {
  session.stats.frames += 1;
  const att = attribute(session, frame);
  const { claimer } = session.settings;
  if (att.notes.some((note) => note.lost)) claimer?.lost?.(frame);
  claimer?.observe(frame, session.ranked);
  if (frame.packetId === PID_BATTLE_END_NOT) {
    onEnd(session, att);
    return;
  }
  if (isClientVerify(frame)) {
    const uid = verifyUid(session, att);
    if (uid !== null) session.verifiedUids.add(String(uid));
  }
  route(session, att);
}

/** Joins a frame with its packets, and with the warnings about its flow since the previous frame. */
function attribute(session: SessionState, frame: FrameEvent): Attributed {
  const flow = flowOf(session, frame);
  return {
    frame,
    connKey: flow.connKey,
    packets: frame.packetIndexes.flatMap((index) => session.packets.get(index) ?? []),
    notes: takeNotes(flow),
    sequence: (flow.firstSequence + frame.offset) >>> 0,
    decodeError: null,
    outsideRanked: false,
    windowEnd: false,
    foreignRating: false,
  };
}

/**
 * A battle end goes to its match, whichever connection it came over. So it does not show what that connection carries.
 */
function onEnd(session: SessionState, att: Attributed): void {
  const conn = session.connections.get(att.connKey);
  const isOthers = session.settings.claimer?.claimEnd(att.frame, session.ranked) ?? false;
  if (conn?.kind === 'lobby') {
    att.windowEnd = true;
    toWindow(session, att);
    // If this connection later opens a match, the lobby loses the boss fight's frames to it. This end must go with
    // them.
    if (isOthers) conn.routed.add(att);
  }
  if (isOthers) chargeOwner(session, att);
  else routeEnd(session, att);
}

function route(session: SessionState, att: Attributed): void {
  const { frame } = att;
  const { packetId } = frame;
  const conn = session.connections.getOrInsertComputed(att.connKey, (key) => newConnection(session, key));
  conn.flows.add(frame.flowKey);
  if (packetId === PID_HEART_BEAT_REQ || packetId === PID_HEART_BEAT_ACK) conn.heartbeat = true;
  if (conn.match !== null) {
    onMatchFrame(session, conn.match, att);
    return;
  }
  if (opensMatch(frame)) {
    if (isFlood(session, frame)) return;
    if (conn.kind === 'headless') tellUntaken(session, conn);
    openMatch(session, conn, att, takeBack(session, conn, frame));
    return;
  }
  routeBesideMatches(session, conn, att);
}

/**
 * Handles a frame of a connection that carries no match. It belongs to the lobby or to a fight, or waits until that is
 * known.
 */
function routeBesideMatches(session: SessionState, conn: TrackedConnection, att: Attributed): void {
  const { frame } = att;
  const { packetId } = frame;
  if (!arenaPacket(packetId)) conn.lobbyTraffic = true;
  att.outsideRanked = conn.lobbyTraffic && BATTLE_ACTION_IDS.has(packetId);
  if (conn.kind === 'headless') {
    if (!conn.lobbyTraffic) {
      countUntaken(session, conn, att);
      return;
    }
    tellUntaken(session, conn);
    conn.kind = 'lobby';
  }
  // Boss fights do not count here: they often go over the lobby's connection.
  const isFight =
    BATTLE_ACTION_IDS.has(packetId) && isServerFrame(frame) && !isClaimed(session.settings.claimer, att);
  if (isFight || resumesFight(frame)) {
    const battles = battlesBeside(session, frame);
    if (isFight && battles.length === 0) {
      onStrayFight(session, conn, att);
      return;
    }
    if (!conn.lobbyTraffic) for (const match of battles) match.reconnectKey = conn.key;
  }
  if (conn.kind === 'unclassified') hold(session, conn, att);
  else onLobbyFrame(session, conn, att);
}

function newConnection(session: SessionState, key: string): TrackedConnection {
  return {
    key,
    kind: 'unclassified',
    match: null,
    held: [],
    routed: new LookBack(session.settings),
    untaken: null,
    lobbyTraffic: false,
    heartbeat: false,
    flows: new Set(),
  };
}

/**
 * Holds a frame while its connection may still open a match: `takeBack` could not undo the ratings and histories that
 * the lobby reports. If the server sends more than a verify acknowledgement to a client that has not named the player,
 * it is a lobby connection.
 */
function hold(session: SessionState, conn: TrackedConnection, att: Attributed): void {
  const { frame } = att;
  const mayQueue =
    !isServerFrame(frame) ||
    frame.packetId === PID_ARENA_VERIFY_ACK ||
    conn.held.some((own) => isClientVerify(own.frame));
  if (mayQueue && conn.held.length < session.settings.maxUnclassifiedFrames) {
    conn.held.push(att);
    return;
  }
  flushHeld(session, conn);
  onLobbyFrame(session, conn, att);
}

/** Takes back the frames that the lobby got from a connection before it was known to carry a battle. */
function takeBack(session: SessionState, conn: TrackedConnection, frame: FrameEvent): Attributed[] {
  const taken = conn.routed.take(frame);
  if (taken.length === 0) return taken;
  const set = new Set(taken);
  for (const match of session.matches) match.lobby = match.lobby.filter((att) => !set.has(att));
  session.pending.remove(set);
  return taken;
}

// ---- Fights on connections that carry no match. ----

/**
 * The matches whose fight may go on over another connection: all but those that the server has closed, or that another
 * battle has followed. The client's address can't tell which match it is, since a client may have several.
 */
function battlesBeside(session: SessionState, { interfaceId }: FrameEvent): TrackedMatch[] {
  return session.matches.filter(
    (match) =>
      match.interfaceId === interfaceId &&
      match.battleTicks !== null &&
      match.closeReason !== '1694' &&
      match.closeReason !== 'restarted',
  );
}

/**
 * Handles a fight without a match: one outside ranked play, one that the capture joined late, or one that outlived its
 * match.
 */
function onStrayFight(session: SessionState, conn: TrackedConnection, att: Attributed): void {
  if (conn.lobbyTraffic) {
    toWindow(session, att);
    countUntaken(session, conn, att);
    return;
  }
  const { claimer } = session.settings;
  const reclaimed = takeBack(session, conn, att.frame).filter((own) => !isClaimed(claimer, own));
  const { held } = conn;
  conn.held = [];
  conn.kind = 'headless';
  conn.untaken = { frames: reclaimed.length, first: att.frame };
  for (const own of [...held, att]) countUntaken(session, conn, own);
}

function countUntaken(session: SessionState, conn: TrackedConnection, att: Attributed): void {
  conn.untaken ??= { frames: 0, first: att.frame };
  if (!isClaimed(session.settings.claimer, att)) conn.untaken.frames += 1;
  noteUnknown(session, att, null);
}

/** Warns once of the frames that were left out. Must be called before a headless connection gets another kind. */
function tellUntaken(session: SessionState, conn: TrackedConnection): void {
  const { untaken, kind } = conn;
  conn.untaken = null;
  if (untaken === null) return;
  const { frames, first } = untaken;
  if (kind === 'headless') {
    // The claimer is asked even if no frame is left to warn of: it must hear that these frames are done with.
    if (session.settings.claimer?.claimedHeadless?.(conn.key) || frames === 0) return;
    session.stats.headlessFramesDropped += frames;
    const message =
      `${frames} frame(s) of a battle no open match carried (one the capture joined after it started, or one that ` +
      `outlived the match closed for it) on ${first.flowKey} were left out of every match`;
    warn(session, 'match', message, first, null);
  } else {
    session.stats.lobbyBattleFramesDropped += frames;
    const message =
      `${frames} battle frame(s) the lobby connection ${first.flowKey} carried while no match was in battle ` +
      '(a battle outside ranked play) were left out of every match';
    warn(session, 'match', message, first, null);
  }
}

// ---- The end of a connection. ----

export function onExpired(session: SessionState, event: StreamExpired): void {
  endFlow(session, event.flowKey);
  const conn = session.connections.get(connectionKey(event.flow));
  if (conn === undefined) return;
  if (conn.match !== null) onFlowEnd(session, conn.match, event);
  conn.flows.delete(event.flowKey);
  if (conn.flows.size > 0) return;
  endConnection(session, conn);
  session.settings.claimer?.expired?.(conn.key);
}

export function endConnection(session: SessionState, conn: TrackedConnection): void {
  flushHeld(session, conn);
  tellUntaken(session, conn);
  session.connections.delete(conn.key);
}
