// Follows the boss fights of a capture run beside its session, and claims their frames, so that no ranked match takes
// them for its own.
import {
  type DecodedObject,
  type EnumValue,
  type FrameEvent,
  PID_BATTLE_END_NOT,
  PID_BATTLE_GIVEUP_ACK,
  PID_BATTLE_LOAD_COMPLETE_REQ,
  PID_PVP_START_BATTLE_NOT,
  type ProtocolSchema,
  ticksBetween,
} from '@orvane/capture';
import { MAX_FIGHT_BYTES } from '../fight-limits.ts';
import { packetClassForId } from '../match/readers.ts';
import { PID_ARENA_MATCHING_START_NOT } from '../packet-ids.ts';
import { isServerFrame } from '../session/frame-kinds.ts';
import type { Claimer, RankedView } from '../types.ts';
import { packetIdOf, resolvePveModes } from './modes.ts';
import {
  PID_BATTLE_LOAD_ACK,
  PID_BATTLE_LOAD_REQ,
  PID_DECK_SET_ACK,
  PID_DECK_SET_REQ,
  read,
  readDeckType,
  readEnd,
  readLoad,
  readStartResult,
  unnamedCount,
} from './readers.ts';
import { Recording } from './recording.ts';
import {
  connKeyOf,
  forgetOpening,
  forgetUnattributed,
  newConnection,
  type OpenAttempt,
  type PveConnectionState,
} from './state.ts';
import type { PveCloseReason, PveMode, PveModeCounts, PveTrackerCounts, PveTrackerOptions } from './types.ts';

const PID_LOGIN_ACK = 403;
/** The packets of a fight once it is loaded. */
const BATTLE_FIRST = 602;
const BATTLE_LAST = 699;

const PAGE_NAMES = ['PREVIEW', 'TOTAL_RANKING_LIST', 'BOSS_RANKING_LIST', 'PROFILE'].flatMap((page) => [
  `kNetPacket_RANKING_RAID_${page}_REQ`,
  `kNetPacket_RANKING_RAID_${page}_ACK`,
]);

const NEC_OK = 'NEC_OK';
/** How long after its last frame a fight can go on over another connection. */
const REJOIN_SECONDS = 300;
/** Of all connections together. One client fights one fight at a time. */
const MAX_OPEN_ATTEMPTS = 64;

export class PveTracker implements Claimer {
  readonly #schema: ProtocolSchema;
  readonly #attemptSeconds: number;
  readonly #maxOpenAttempts: number;
  readonly #maxAttemptFrames: number;
  readonly #recording: Recording | null;

  readonly #pages: ReadonlySet<number>;
  /** The modes by their packet ids, battle types and deck types. */
  readonly #families: ReadonlyMap<number, PveMode>;
  readonly #battleTypes: ReadonlyMap<number, PveMode>;
  readonly #deckTypes: ReadonlySet<number>;

  readonly #connections = new Map<string, PveConnectionState>();
  /** All open attempts, the oldest first. */
  readonly #attempts = new Set<OpenAttempt>();
  readonly #registry = new Map<bigint, OpenAttempt>();
  readonly #claimed = new WeakSet<FrameEvent>();
  readonly #counts: Omit<PveTrackerCounts, 'recording'> = {
    claimed: { family: 0, load: 0, battle: 0, end: 0, deck: 0 },
    modes: { 'cosmo-gate': zeroCounts(), cloister: zeroCounts() },
    pagesDropped: 0,
    capped: 0,
    joinedFrames: 0,
    joinsReported: 0,
    rejoins: 0,
    undecodable: 0,
    unnamedEnums: 0,
  };

  /** Throws when the schema lacks a name that the modes need. */
  constructor({ schema, sink, floods = null, ...limits }: PveTrackerOptions) {
    this.#schema = schema;
    this.#attemptSeconds = limits.attemptSeconds ?? 1800;
    this.#maxOpenAttempts = limits.maxOpenAttempts ?? 2;
    this.#maxAttemptFrames = limits.maxAttemptFrames ?? 4096;
    this.#recording = sink ? new Recording(sink, schema, this.#maxAttemptFrames, floods) : null;

    this.#pages = new Set(PAGE_NAMES.map((name) => packetIdOf(schema, name)));
    const modes = resolvePveModes(schema);
    this.#families = new Map(modes.flatMap((mode) => mode.family.map((packetId) => [packetId, mode])));
    this.#battleTypes = new Map(modes.map((mode) => [mode.battleTypeValue, mode]));
    this.#deckTypes = new Set(modes.map((mode) => mode.deckTypeValue).filter((value) => value !== null));
  }

  // ---- What the session tells and asks. ----

  /** Called for every frame of a capture: one that is no boss fight's costs a few look-ups. */
  observe(frame: FrameEvent, ranked: RankedView): void {
    const { packetId } = frame;
    if (packetId === PID_BATTLE_END_NOT) return;
    const mode = this.#families.get(packetId);
    if (mode !== undefined) {
      this.#onFamilyFrame(mode, frame);
      return;
    }
    switch (packetId) {
      case PID_BATTLE_LOAD_REQ:
        if (!isServerFrame(frame)) this.#onLoadRequest(frame);
        break;
      case PID_BATTLE_LOAD_ACK:
        if (isServerFrame(frame)) this.#onLoadAck(frame);
        break;
      case PID_DECK_SET_REQ:
      case PID_DECK_SET_ACK:
        this.#onDeck(frame);
        break;
      case PID_ARENA_MATCHING_START_NOT:
      case PID_PVP_START_BATTLE_NOT:
        if (isServerFrame(frame)) this.#onRankedOpen(frame);
        break;
      case PID_LOGIN_ACK:
        if (isServerFrame(frame)) this.#connectionOf(frame).rejoinable = true;
        break;
      default:
        if (packetId >= BATTLE_FIRST && packetId <= BATTLE_LAST) this.#onBattleFrame(frame, ranked);
    }
  }

  claimEnd(frame: FrameEvent, ranked: RankedView): boolean {
    const state = this.#connections.get(connKeyOf(frame)) ?? null;
    const isOurs = this.#onEnd(frame, ranked, state);
    if (state !== null) forgetUnattributed(state);
    return isOurs;
  }

  claimed(frame: FrameEvent): boolean {
    return this.#claimed.has(frame);
  }

  claimedHeadless(connKey: string): boolean {
    const state = this.#connections.get(connKey);
    if (state === undefined) return false;
    const { joined } = state;
    state.joined = false;
    if (!joined) state.reported = true;
    return joined;
  }

  lost(frame: FrameEvent): void {
    const draft = this.#connections.get(connKeyOf(frame))?.battle?.draft;
    if (draft && isServerFrame(frame)) draft.lost += 1;
  }

  expired(connKey: string): void {
    const state = this.#connections.get(connKey);
    if (state === undefined) return;
    forgetOpening(state);
    forgetUnattributed(state);
    state.joined = false;
    state.reported = false;
    state.rejoinable = false;
    state.gone = true;
    this.#recording?.dropHeldInfos(state);
    this.#forgetIfDone(state);
  }

  tick(interfaceId: number, nowTicks: bigint): void {
    if (this.#attempts.size === 0) return;
    for (const attempt of this.#attempts) {
      if (attempt.interfaceId !== interfaceId) continue;
      const passed = ticksBetween(attempt.clockTicks, nowTicks, attempt.tsResolution);
      attempt.clockTicks = nowTicks;
      // Not even a heartbeat for so long: the clock was set forward, and the fight may go on.
      if (passed > this.#attemptSeconds) attempt.lastTicks = nowTicks;
      const quiet = ticksBetween(attempt.lastTicks, nowTicks, attempt.tsResolution);
      if (quiet > this.#attemptSeconds) this.#closeAttempt(attempt, 'timeout');
    }
  }

  close(): void {
    for (const attempt of this.#attempts) this.#closeAttempt(attempt, 'stream-end');
    for (const state of this.#connections.values()) this.#recording?.dropHeldInfos(state);
    this.#connections.clear();
    this.#registry.clear();
  }

  counts(): PveTrackerCounts {
    return structuredClone({ ...this.#counts, recording: this.#recording?.counts ?? null });
  }

  retained(): { connections: number; openAttempts: number; registered: number } {
    return {
      connections: this.#connections.size,
      openAttempts: this.#attempts.size,
      registered: this.#registry.size,
    };
  }

  // ---- The way into a fight. ----

  #onFamilyFrame(mode: PveMode, frame: FrameEvent): void {
    const { packetId } = frame;
    this.#claim(frame, 'family');
    if (this.#pages.has(packetId)) this.#counts.pagesDropped += 1;
    if (!isServerFrame(frame)) {
      if (packetId === mode.startRequest) this.#onStartRequest(mode, frame);
    } else if (packetId === mode.startAck) {
      this.#onStartAck(mode, frame);
    } else if (packetId === mode.infoAck) {
      this.#recording?.onInfo(mode, frame, this.#connectionOf(frame));
    }
  }

  #onStartRequest(mode: PveMode, frame: FrameEvent): void {
    const state = this.#connectionOf(frame);
    state.start = { mode, ok: false, draft: this.#recording?.startDraft(mode, frame) ?? null };
    this.#recording?.ownConnection(state);
    this.#counts.modes[mode.name].starts += 1;
  }

  #onStartAck(mode: PveMode, frame: FrameEvent): void {
    const state = this.#connections.get(connKeyOf(frame));
    if (!state?.start || state.start.mode !== mode || state.start.ok) return;
    const { start } = state;
    const result = this.#noted(readStartResult(this.#decode(frame), this.#schema));
    this.#recording?.keepOpening(start, frame);
    if (result?.name === NEC_OK) {
      start.ok = true;
      return;
    }
    this.#counts.modes[mode.name].refused += 1;
    state.start = null;
    this.#recording?.orphan(start, 'refused', frame, result);
  }

  /** Whatever the load leads to, it ends the fight that the connection carried before. */
  #onLoadRequest(frame: FrameEvent): void {
    const state = this.#connections.get(connKeyOf(frame));
    if (state === undefined) return;
    const { start } = state;
    forgetOpening(state);
    forgetUnattributed(state);
    state.battle = null;
    state.reported = false;
    state.rejoinable = false;
    if (start === null) return;
    if (!start.ok) {
      state.unconfirmed = { mode: start.mode, request: frame, ack: null, uid: null, frames: [], bytes: 0 };
      return;
    }
    state.load = start;
    this.#claim(frame, 'load');
    this.#recording?.ownConnection(state);
    this.#recording?.keepOpening(start, frame);
  }

  #onLoadAck(frame: FrameEvent): void {
    const state = this.#connections.get(connKeyOf(frame));
    if (state === undefined) return;
    const { load } = state;
    if (load === null) {
      this.#confirmLoad(state, frame);
      return;
    }
    state.load = null;
    const packet = this.#decode(frame);
    if (packet === null) return;
    const { mode } = load;
    const { uid, battleType } = readLoad(packet, this.#schema);
    this.#noted(battleType);
    if (uid === null || battleType?.value !== mode.battleTypeValue) {
      this.#counts.modes[mode.name].tagMismatches += 1;
      this.#recording?.orphan(load, 'tag-mismatch', frame, battleType);
      return;
    }
    this.#claim(frame, 'load');
    this.#counts.modes[mode.name].attempts += 1;
    const { arrivalTicks: lastTicks, interfaceId, tsResolution } = frame;
    const draft = this.#recording?.attemptDraft(load, frame, packet, battleType) ?? null;
    const clockTicks = lastTicks;
    const attempt = { mode, uid, connection: state, lastTicks, clockTicks, interfaceId, tsResolution, draft };
    this.#attempts.add(attempt);
    this.#registry.set(uid, attempt);
    state.battle = attempt;
    this.#capAttempts(state);
  }

  #confirmLoad({ unconfirmed }: PveConnectionState, frame: FrameEvent): void {
    if (unconfirmed === null || unconfirmed.ack !== null) return;
    const { uid, battleType } = readLoad(this.#decode(frame), this.#schema);
    this.#noted(battleType);
    if (uid === null || battleType?.value !== unconfirmed.mode.battleTypeValue) return;
    unconfirmed.ack = frame;
    unconfirmed.uid = uid;
  }

  #onDeck(frame: FrameEvent): void {
    const deckType = this.#noted(readDeckType(frame.packetId, this.#decode(frame), this.#schema));
    if (deckType !== null && this.#deckTypes.has(deckType.value)) this.#claim(frame, 'deck');
  }

  /** From here on the connection's battle frames are a ranked match's. */
  #onRankedOpen(frame: FrameEvent): void {
    const state = this.#connections.get(connKeyOf(frame));
    if (state === undefined) return;
    forgetOpening(state);
    state.battle = null;
  }

  // ---- The fight. ----

  #onBattleFrame(frame: FrameEvent, ranked: RankedView): void {
    const state = this.#connectionOf(frame);
    const { packetId } = frame;
    if (state.battle === null && packetId === PID_BATTLE_LOAD_COMPLETE_REQ && !isServerFrame(frame)) {
      this.#rejoin(state, frame, ranked);
    }
    const { battle, unconfirmed } = state;
    if (battle !== null) {
      this.#claim(frame, 'battle');
      state.gone = false;
      battle.lastTicks = frame.arrivalTicks;
      this.#recording?.keepBattleFrame(battle, frame);
      return;
    }
    state.unattributed += 1;
    const hasRoom =
      unconfirmed !== null &&
      unconfirmed.frames.length < this.#maxAttemptFrames &&
      unconfirmed.bytes < MAX_FIGHT_BYTES;
    if (hasRoom) {
      unconfirmed.frames.push(frame);
      unconfirmed.bytes += frame.body.length;
    }
    if (this.#recording !== null && packetId === PID_BATTLE_GIVEUP_ACK && isServerFrame(frame)) {
      state.tailGiveUp = this.#recording.held(frame, 0);
    }
  }

  /** Takes up the one fight whose connection was lost a short while ago. Between two, nobody could tell. */
  #rejoin(state: PveConnectionState, frame: FrameEvent, ranked: RankedView): void {
    if (!state.rejoinable || state.start !== null || ranked.busy()) return;
    const candidates = [...this.#attempts].filter(
      (attempt) =>
        attempt.connection.gone &&
        attempt.connection.battle === attempt &&
        attempt.interfaceId === frame.interfaceId &&
        ticksBetween(attempt.lastTicks, frame.arrivalTicks, attempt.tsResolution) <= REJOIN_SECONDS,
    );
    const [attempt] = candidates;
    if (attempt === undefined || candidates.length > 1) return;
    const { connection: lost } = attempt;
    lost.battle = null;
    attempt.connection = state;
    this.#forgetIfDone(lost);
    // On its new connection it is the newest.
    this.#attempts.delete(attempt);
    this.#attempts.add(attempt);

    forgetUnattributed(state);
    state.gone = false;
    state.battle = attempt;
    this.#recording?.ownConnection(state);
    this.#counts.rejoins += 1;
    this.#capAttempts(state);
  }

  // ---- Its end. ----

  #onEnd(frame: FrameEvent, ranked: RankedView, state: PveConnectionState | null): boolean {
    const packet = this.#decode(frame);
    if (packet === null) {
      const battle = state?.battle ?? null;
      if (battle === null || ranked.busy()) return false;
      this.#endAttempt(battle, frame, 'undecodableEnds');
      return true;
    }
    const { uid, battleType } = readEnd(packet, this.#schema);
    this.#noted(battleType);
    const attempt = uid === null ? undefined : this.#registry.get(uid);
    if (attempt !== undefined) {
      this.#endAttempt(attempt, frame, 'complete');
      return true;
    }
    const mode = battleType === null ? undefined : this.#battleTypes.get(battleType.value);
    if (mode === undefined || (uid === null ? ranked.busy() : ranked.hasId(uid))) return false;
    this.#claim(frame, 'end');
    this.#counts.modes[mode.name].endOnly += 1;
    if (uid !== null) this.#recording?.recordEndOnly(mode, uid, frame, state?.tailGiveUp ?? null);
    if (state !== null) this.#claimBefore(state, mode, uid);
    return true;
  }

  #endAttempt(attempt: OpenAttempt, frame: FrameEvent, kind: 'complete' | 'undecodableEnds'): void {
    this.#claim(frame, 'end');
    this.#counts.modes[attempt.mode.name][kind] += 1;
    this.#recording?.keepEnd(attempt, frame);
    this.#closeAttempt(attempt, null);
  }

  /** The end of an attempt that nobody saw begin tells what the battle frames before it were. */
  #claimBefore(state: PveConnectionState, mode: PveMode, uid: bigint | null): void {
    const { unconfirmed } = state;
    if (unconfirmed?.mode === mode) {
      if (unconfirmed.ack !== null && unconfirmed.uid === uid) {
        this.#claim(unconfirmed.request, 'load');
        this.#claim(unconfirmed.ack, 'load');
      }
      for (const frame of unconfirmed.frames) this.#claim(frame, 'battle');
    } else if (state.battle === null && state.unattributed > 0) {
      if (state.reported) {
        this.#counts.joinsReported += 1;
      } else {
        state.joined = true;
        this.#counts.joinedFrames += state.unattributed;
      }
      state.reported = false;
    }
  }

  #capAttempts(state: PveConnectionState): void {
    const owned = this.#attemptsOf(state);
    const surplus = Math.max(0, owned.length - this.#maxOpenAttempts);
    for (const attempt of owned.slice(0, surplus)) this.#closeAttempt(attempt, 'capped');
    if (this.#attempts.size <= MAX_OPEN_ATTEMPTS) return;
    const [oldest] = this.#attempts;
    if (oldest !== undefined) this.#closeAttempt(oldest, 'capped');
  }

  /** Without a reason, the attempt has come to its end. */
  #closeAttempt(attempt: OpenAttempt, reason: PveCloseReason | null): void {
    const { connection, mode, uid } = attempt;
    this.#attempts.delete(attempt);
    // A later attempt can have taken the entry over.
    if (this.#registry.get(uid) === attempt) this.#registry.delete(uid);
    if (connection.battle === attempt) connection.battle = null;
    if (connection.gone) this.#forgetIfDone(connection);
    if (reason === null) connection.lastEnded = String(uid);
    else this.#counts.modes[mode.name].unfinished += 1;
    if (reason === 'capped') this.#counts.capped += 1;
    this.#recording?.recordAttempt(attempt, reason);
  }

  // ---- Connections and claims. ----

  #connectionOf(frame: FrameEvent): PveConnectionState {
    return this.#connections.getOrInsertComputed(connKeyOf(frame), newConnection);
  }

  #attemptsOf(state: PveConnectionState): OpenAttempt[] {
    return [...this.#attempts].filter((attempt) => attempt.connection === state);
  }

  /** A later connection on the same addresses and ports must find nothing of this one. */
  #forgetIfDone(state: PveConnectionState): void {
    if (this.#attemptsOf(state).length > 0) return;
    this.#connections.delete(state.key);
    this.#recording?.forget(state.key);
  }

  #claim(frame: FrameEvent, rule: keyof PveTrackerCounts['claimed']): void {
    this.#claimed.add(frame);
    this.#counts.claimed[rule] += 1;
  }

  #decode(frame: FrameEvent): DecodedObject | null {
    const packet = read(frame, this.#schema);
    if (packet === null && packetClassForId(this.#schema, frame.packetId) !== null) {
      this.#counts.undecodable += 1;
    }
    return packet;
  }

  #noted(reading: EnumValue | null): EnumValue | null {
    this.#counts.unnamedEnums += unnamedCount(reading);
    return reading;
  }
}

function zeroCounts(): PveModeCounts {
  return {
    starts: 0,
    refused: 0,
    attempts: 0,
    tagMismatches: 0,
    complete: 0,
    endOnly: 0,
    undecodableEnds: 0,
    unfinished: 0,
  };
}
