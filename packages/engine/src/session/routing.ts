// Finds out what each connection is, and sends each of its frames where it belongs.
import {
  connectionKey,
  type Flow,
  type FrameEvent,
  PID_BATTLE_END_NOT,
  PID_HEART_BEAT_ACK,
  PID_HEART_BEAT_REQ,
} from '@orvane/capture';
import { arenaPacket, BATTLE_ACTION_IDS, PID_ARENA_VERIFY_ACK } from '../packet-ids.ts';
import { claimedEnd, routeEnd } from './battle-ends.ts';
import { joinPacket } from './claims.ts';
import { verifyUid } from './decoding.ts';
import { onMatchFrame, openMatch } from './follow-match.ts';
import {
  isClaimed,
  isClientVerify,
  isServerFrame,
  opensMatch,
  resumesFight,
  weightOf,
} from './frame-kinds.ts';
import { flushHeld, onLobbyFrame, toWindow } from './lobby.ts';
import { LookBack } from './look-back.ts';
import { battleStart } from './matches.ts';
import type { Attributed, SessionState, TrackedConnection, TrackedMatch } from './state.ts';
import { noteUnknown } from './unknown-bursts.ts';
import { isFlood, takeNotes, warn } from './warnings.ts';
import { releaseSlices } from './write-slices.ts';

export function onFrame(session: SessionState, frame: FrameEvent): void {
  session.stats.frames += 1;
  const att = pin(session, frame);
  const { claimer } = session.settings;
  if (claimer !== null) {
    if (att.notes.some((note) => note.lost)) claimer.lost?.(frame);
    claimer.observe(frame, session.ranked);
  }
  if (frame.packetId === PID_BATTLE_END_NOT) {
    onEnd(session, att);
    return;
  }
  settlePacket(session, att);
  if (isClientVerify(frame)) noteVerifiedUid(session, att);
  route(session, att);
}

/** Nobody has nearly as many accounts. */
const MAX_VERIFIED_UIDS = 1000;

function noteVerifiedUid(session: SessionState, att: Attributed): void {
  const uid = verifyUid(session, att);
  if (uid !== null && session.verifiedUids.size < MAX_VERIFIED_UIDS) session.verifiedUids.add(String(uid));
}

/** Joins a frame with its packets, and with what was declared on its flow since the frame before it. */
function pin(session: SessionState, frame: FrameEvent): Attributed {
  const packets = [];
  let missing = 0;
  for (const index of frame.packetIndexes) {
    const packet = session.packets.get(index);
    if (packet === null) missing += 1;
    else packets.push(packet);
  }
  const att: Attributed = {
    frame,
    connKey: connKeyOf(session, frame),
    packets,
    missing,
    notes: takeNotes(session, frame.flowKey),
    runs: session.runs?.take(frame) ?? null,
    shared: NONE_SHARED,
    packet: undefined,
    decodeError: null,
    startDigest: undefined,
    endDigest: undefined,
    historyEntries: undefined,
    outsideRanked: false,
    windowEnd: false,
    foreignRating: false,
    claimedEnd: false,
  };
  if (session.strictPackets !== null) {
    for (const index of frame.packetIndexes) {
      const carried = session.strictPackets.get(index);
      if (carried === undefined) session.strictPackets.set(index, [att]);
      else carried.push(att);
    }
  }
  return att;
}

const NONE_SHARED: Attributed['shared'] = [];

export function connKeyOf(session: SessionState, { flow, flowKey }: { flow: Flow; flowKey: string }): string {
  let key = session.connKeys.get(flowKey);
  if (key === undefined) {
    key = connectionKey(flow);
    session.connKeys.set(flowKey, key);
  }
  return key;
}

/** Once the claimer has answered for a frame, its packet's bytes and the slices that wait for them are settled. */
function settlePacket(session: SessionState, att: Attributed): void {
  if (session.settings.claimer === null) return;
  joinPacket(session, att);
  if (session.waiting.length > 0) releaseSlices(session);
}

/** An end goes to its match whatever carried it, and says nothing of its connection. */
function onEnd(session: SessionState, att: Attributed): void {
  const conn = session.connections.get(att.connKey);
  if (conn?.kind === 'lobby') {
    att.windowEnd = true;
    toWindow(session, att);
  }
  att.claimedEnd = session.settings.claimer?.claimEnd(att.frame, session.ranked) ?? false;
  if (conn?.kind === 'lobby') keepClaimed(session, conn, att);
  settlePacket(session, att);
  if (att.claimedEnd) claimedEnd(session, att);
  else routeEnd(session, att);
}

function route(session: SessionState, att: Attributed): void {
  const { frame } = att;
  const { packetId } = frame;
  const conn = session.connections.get(att.connKey) ?? newConnection(session, att.connKey);
  if (!conn.flows.has(frame.flowKey)) conn.flows.set(frame.flowKey, false);
  if (packetId === PID_HEART_BEAT_REQ || packetId === PID_HEART_BEAT_ACK) conn.heartbeat = true;
  if (conn.match !== null) {
    onMatchFrame(session, conn.match, att);
    return;
  }

  const opens = opensMatch(frame);
  if (opens && isFlood(session, frame)) return;
  const isBattle = BATTLE_ACTION_IDS.has(packetId);
  if (!arenaPacket(packetId)) conn.lobbyTraffic = true;
  att.outsideRanked = conn.lobbyTraffic && isBattle;
  if (conn.kind === 'headless') {
    if (!opens && !conn.lobbyTraffic) {
      onHeadlessFrame(session, conn, att);
      return;
    }
    dropHeadless(session, conn);
    conn.kind = opens ? 'unclassified' : 'lobby';
  } else if (!opens && isBattle && isServerFrame(frame)) {
    const battles = inBattleFor(session, frame);
    if (battles.length === 0) {
      if (conn.lobbyTraffic) onLobbyBattleFrame(session, conn, att);
      else toHeadless(session, conn, att);
      return;
    }
    if (!conn.lobbyTraffic) takeAsReconnect(battles, conn);
  } else if (!opens && !conn.lobbyTraffic && resumesFight(frame)) {
    takeAsReconnect(inBattleFor(session, frame), conn);
  }

  if (conn.kind === 'unclassified') {
    if (opens) openMatch(session, conn, att, []);
    else holdUnclassified(session, conn, att);
  } else if (opens) {
    openMatch(session, conn, att, takeBack(session, conn, frame));
  } else {
    onLobbyFrame(session, att, conn);
  }
}

function newConnection(session: SessionState, key: string): TrackedConnection {
  const conn: TrackedConnection = {
    key,
    kind: 'unclassified',
    match: null,
    held: [],
    verified: false,
    routed: new LookBack(session.settings),
    headless: null,
    lobbyTraffic: false,
    lobbyBattle: null,
    heartbeat: false,
    flows: new Map(),
  };
  session.connections.set(key, conn);
  return conn;
}

/** No client says nearly as much before it queues. */
const MAX_HELD_BYTES = 4 * 1024 * 1024;

/** Holds a frame until its connection shows what it is; a client that has named itself may still queue for a match. */
function holdUnclassified(session: SessionState, conn: TrackedConnection, att: Attributed): void {
  const { frame } = att;
  if (isClientVerify(frame)) conn.verified = true;
  conn.held.push(att);
  const mayQueue = !isServerFrame(frame) || frame.packetId === PID_ARENA_VERIFY_ACK || conn.verified;
  const isTooMuch =
    conn.held.length > session.settings.maxUnclassifiedFrames ||
    conn.held.reduce((sum, own) => sum + weightOf(own), 0) > MAX_HELD_BYTES;
  if (!mayQueue || isTooMuch) flushHeld(session, conn);
}

// ---- Reconnects: another connection carries a fight on. ----

/** The matches in battle on a frame's interface. Its address tells nothing, since a client may have several. */
function inBattleFor(session: SessionState, { interfaceId }: FrameEvent): TrackedMatch[] {
  return session.matches.filter(
    (match) =>
      match.interfaceId === interfaceId &&
      battleStart(match) !== null &&
      match.closeReason !== '1694' &&
      match.closeReason !== 'restarted',
  );
}

function takeAsReconnect(battles: readonly TrackedMatch[], conn: TrackedConnection): void {
  for (const match of battles) match.reconnectKey = conn.key;
}

// ---- Battles that no open match carries. ----

/** Turns a connection headless: the capture joined its battle late, or the battle outlived its match. */
function toHeadless(session: SessionState, conn: TrackedConnection, att: Attributed): void {
  const reclaimed = conn.kind === 'lobby' ? takeBack(session, conn, att.frame) : [];
  const fresh = [...conn.held, att];
  conn.held = [];
  conn.verified = false;
  conn.kind = 'headless';
  const { claimer } = session.settings;
  const frames = [...reclaimed, ...fresh].filter((own) => !isClaimed(claimer, own)).length;
  conn.headless = { frames, first: att.frame };
  for (const own of fresh) noteUnknown(session, own, null);
}

function onHeadlessFrame(session: SessionState, conn: TrackedConnection, att: Attributed): void {
  if (conn.headless !== null && !isClaimed(session.settings.claimer, att)) conn.headless.frames += 1;
  noteUnknown(session, att, null);
}

/** Tells, once, of the headless frames that no match took. */
export function dropHeadless(session: SessionState, conn: TrackedConnection): void {
  const run = conn.headless;
  if (run === null) return;
  conn.headless = null;
  if (session.settings.claimer?.claimedHeadless?.(conn.key) || run.frames === 0) return;
  session.stats.headlessFramesDropped += run.frames;
  const message =
    `${run.frames} frame(s) of a battle no open match carried (one the capture joined after it started, or one that ` +
    `outlived the match closed for it) on ${run.first.flowKey} were left out of every match`;
  warn(session, 'match', message, run.first, null);
}

/** A battle outside ranked play: the lobby's window keeps the frame, but no match will ever own it. */
function onLobbyBattleFrame(session: SessionState, conn: TrackedConnection, att: Attributed): void {
  if (!isClaimed(session.settings.claimer, att)) {
    conn.lobbyBattle ??= { frames: 0, first: att.frame };
    conn.lobbyBattle.frames += 1;
  }
  toWindow(session, att);
  keepClaimed(session, conn, att);
  noteUnknown(session, att, null);
}

/**
 * Another mode's battle goes with its connection when that turns out to be a match's, even if an earlier match had it in
 * its window: where the match's slice does not know what to cut out, it has a hole.
 */
function keepClaimed(session: SessionState, conn: TrackedConnection, att: Attributed): void {
  if (isClaimed(session.settings.claimer, att)) conn.routed.add(att);
}

/** Tells, once, of the battle frames that a lobby connection carried outside ranked play. */
export function dropLobbyBattle(session: SessionState, conn: TrackedConnection): void {
  const run = conn.lobbyBattle;
  if (run === null) return;
  conn.lobbyBattle = null;
  session.stats.lobbyBattleFramesDropped += run.frames;
  const message =
    `${run.frames} battle frame(s) the lobby connection ${run.first.flowKey} carried while no match was in battle ` +
    '(a battle outside ranked play) were left out of every match';
  warn(session, 'match', message, run.first, null);
}

/** Takes back what a connection gave the lobby before it showed that it is a battle's. */
function takeBack(session: SessionState, conn: TrackedConnection, frame: FrameEvent): Attributed[] {
  conn.routed.trim(frame.arrivalTicks, frame.interfaceId);
  const taken = conn.routed.take();
  if (taken.length === 0) return taken;
  const set = new Set(taken);
  for (const match of session.matches) match.lobby = match.lobby.filter((att) => !set.has(att));
  session.pending.remove(set);
  return taken;
}
