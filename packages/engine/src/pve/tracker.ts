// Follows the boss fights of a capture run beside its session, and claims their frames, so that no ranked match takes
// them for its own.
import {
  type DecodedObject,
  type EnumValue,
  type FrameEvent,
  PID_BATTLE_END_NOT,
  PID_BATTLE_GIVEUP_ACK,
  PID_BATTLE_LOAD_ACK,
  PID_BATTLE_LOAD_COMPLETE_REQ,
  PID_BATTLE_LOAD_REQ,
  PID_DECK_SET_ACK,
  PID_DECK_SET_REQ,
  PID_LOGIN_ACK,
  type ProtocolSchema,
  ticksBetween,
} from '@orvane/capture';
import { packetClassForId } from '../match/readers.ts';
import { isServerFrame, opensMatch } from '../session/frame-kinds.ts';
import type { Claimer, RankedView } from '../types.ts';
import { packetIdOf, resolvePveModes } from './modes.ts';
import { read, readDeckType, readEnd, readLoad, readStartResult, unnamedCount } from './readers.ts';
import { Recording } from './recording.ts';
import {
  type Connection,
  connKeyOf,
  hasRoom,
  newConnection,
  noStrays,
  type OpenAttempt,
  type Opening,
} from './state.ts';
import type { PveCloseReason, PveMode, PveModeCounts, PveTrackerCounts, PveTrackerOptions } from './types.ts';

/** The first and the last id of the packets that follow when a fight is loaded. */
const BATTLE_FIRST = 602;
const BATTLE_LAST = 699;

/**
 * The packets of pages that only show something. A schema that lacks one of them has renamed packets: the tracker then
 * refuses it, since it knows the modes' packets by how their names begin, and could miss some.
 */
const PAGE_NAMES = ['PREVIEW', 'TOTAL_RANKING_LIST', 'BOSS_RANKING_LIST', 'PROFILE'].flatMap((page) => [
  `kNetPacket_RANKING_RAID_${page}_REQ`,
  `kNetPacket_RANKING_RAID_${page}_ACK`,
]);

const NEC_OK = 'NEC_OK';
/** How long after its last frame a fight can go on over another connection. */
const REJOIN_SECONDS = 300;
/**
 * The most open attempts on one connection, and on all together. A client fights one fight at a time, but the end of
 * the fight before may still come.
 */
const MAX_OF_CONNECTION = 2;
const MAX_OF_ALL = 64;

export class PveTracker implements Claimer {
  readonly #schema: ProtocolSchema;
  readonly #attemptSeconds: number;
  readonly #maxAttemptFrames: number;
  readonly #recording: Recording | null;

  readonly #modes: readonly PveMode[];
  /** The modes by the ids of their own packets. */
  readonly #families: ReadonlyMap<number, PveMode>;
  readonly #pages: ReadonlySet<number>;

  readonly #connections = new Map<string, Connection>();
  /** All open attempts, the oldest first. */
  readonly #attempts = new Set<OpenAttempt>();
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
  constructor({ schema, sink, floods = null, attemptSeconds, maxAttemptFrames }: PveTrackerOptions) {
    this.#schema = schema;
    this.#attemptSeconds = attemptSeconds ?? 1800;
    this.#maxAttemptFrames = maxAttemptFrames ?? 4096;
    this.#recording = sink ? new Recording(sink, schema, this.#maxAttemptFrames, floods) : null;

    this.#pages = new Set(PAGE_NAMES.map((name) => packetIdOf(schema, name)));
    this.#modes = resolvePveModes(schema);
    this.#families = new Map(this.#modes.flatMap((mode) => mode.family.map((packetId) => [packetId, mode])));
  }

  // ---- What the session tells and asks. ----

  /**
   * Called for every frame of a capture. For a frame that has nothing to do with boss fights, it makes only a few
   * look-ups.
   */
  observe(frame: FrameEvent, ranked: RankedView): void {
    const { packetId } = frame;
    const mode = this.#families.get(packetId);
    if (mode !== undefined) {
      this.#onFamilyFrame(mode, frame);
    } else if (packetId === PID_DECK_SET_REQ || packetId === PID_DECK_SET_ACK) {
      this.#onDeck(frame);
    } else if (packetId >= BATTLE_FIRST && packetId <= BATTLE_LAST) {
      // For a battle's end, the session calls `claimEnd`.
      if (packetId !== PID_BATTLE_END_NOT) this.#onBattleFrame(frame, ranked);
    } else if (opensMatch(frame)) {
      this.#onRankedOpen(frame);
    } else if (isServerFrame(frame)) {
      if (packetId === PID_BATTLE_LOAD_ACK) this.#onLoadAck(frame);
      else if (packetId === PID_LOGIN_ACK) this.#connectionOf(frame).rejoinable = true;
    } else if (packetId === PID_BATTLE_LOAD_REQ) {
      this.#onLoadRequest(frame);
    }
  }

  claimEnd(frame: FrameEvent, ranked: RankedView): boolean {
    const connection = this.#connectionOf(frame);
    const isOurs = this.#onEnd(connection, frame, ranked);
    connection.strays = noStrays();
    return isOurs;
  }

  claimed(frame: FrameEvent): boolean {
    return this.#claimed.has(frame);
  }

  claimedHeadless(connKey: string): boolean {
    const connection = this.#connections.get(connKey);
    if (connection === undefined) return false;
    const isOurs = connection.headless === 'joined';
    connection.headless = isOurs ? null : 'reported';
    return isOurs;
  }

  lost(frame: FrameEvent): void {
    const draft = this.#connections.get(connKeyOf(frame))?.battle?.draft;
    if (draft && isServerFrame(frame)) draft.lost += 1;
  }

  /** The attempt on this connection stays open: the fight can go on over another connection, or over this one. */
  expired(connKey: string): void {
    const connection = this.#connections.get(connKey);
    if (connection === undefined) return;
    connection.opening = null;
    connection.strays = noStrays();
    connection.headless = null;
    connection.rejoinable = false;
    connection.gone = true;
    this.#recording?.dropHeldInfos(connection);
    this.#forgetIfDone(connection);
  }

  tick(interfaceId: number, nowTicks: bigint): void {
    for (const attempt of this.#attempts) {
      if (attempt.interfaceId !== interfaceId) continue;
      const quiet = ticksBetween(attempt.lastTicks, nowTicks, attempt.tsResolution);
      if (quiet > this.#attemptSeconds) this.#closeAttempt(attempt, 'timeout');
    }
  }

  close(): void {
    for (const attempt of this.#attempts) this.#closeAttempt(attempt, 'stream-end');
    for (const connection of this.#connections.values()) this.#recording?.dropHeldInfos(connection);
    this.#connections.clear();
  }

  counts(): PveTrackerCounts {
    return structuredClone({ ...this.#counts, recording: this.#recording?.counts ?? null });
  }

  retained(): { connections: number; openAttempts: number } {
    return { connections: this.#connections.size, openAttempts: this.#attempts.size };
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

  #onDeck(frame: FrameEvent): void {
    const deckType = this.#noted(readDeckType(frame.packetId, this.#decode(frame), this.#schema));
    if (deckType === null) return;
    if (this.#modes.some((mode) => mode.deckTypeValue === deckType.value)) this.#claim(frame, 'deck');
  }

  #onStartRequest(mode: PveMode, frame: FrameEvent): void {
    const connection = this.#connectionOf(frame);
    connection.opening = { mode, step: 'asked', frames: this.#recording?.startFrames(mode, frame) ?? null };
    this.#recording?.ownConnection(connection);
    this.#counts.modes[mode.name].starts += 1;
  }

  #onStartAck(mode: PveMode, frame: FrameEvent): void {
    const connection = this.#connectionOf(frame);
    const { opening } = connection;
    if (opening?.mode !== mode || opening.step !== 'asked') return;
    const result = this.#noted(readStartResult(this.#decode(frame), this.#schema));
    this.#recording?.keepOpening(opening, frame);
    if (result?.name === NEC_OK) {
      opening.step = 'accepted';
      return;
    }
    connection.opening = null;
    this.#counts.modes[mode.name].refused += 1;
    this.#recording?.orphan(opening, 'refused', frame, result);
  }

  /** Whatever the load leads to, it ends the fight that the connection carried before. */
  #onLoadRequest(frame: FrameEvent): void {
    const connection = this.#connectionOf(frame);
    const { opening } = connection;
    connection.opening = null;
    connection.battle = null;
    connection.strays = noStrays();
    // 'joined' stays: the session may still call `claimedHeadless` for the fight before this one.
    if (connection.headless === 'reported') connection.headless = null;
    connection.rejoinable = false;
    if (opening?.step === 'asked') {
      connection.strays.load = { mode: opening.mode, uid: null, opening: [frame], frames: [], bytes: 0 };
    } else if (opening?.step === 'accepted') {
      opening.step = 'loading';
      connection.opening = opening;
      this.#claim(frame, 'load');
      this.#recording?.ownConnection(connection);
      this.#recording?.keepOpening(opening, frame);
    }
  }

  #onLoadAck(frame: FrameEvent): void {
    const connection = this.#connectionOf(frame);
    const { opening, strays } = connection;
    if (opening?.step === 'loading') {
      connection.opening = null;
      this.#openAttempt(connection, opening, frame);
    } else if (strays.load !== null && strays.load.uid === null) {
      const { uid, battleType } = readLoad(this.#decode(frame), this.#schema);
      this.#noted(battleType);
      if (uid === null || battleType?.value !== strays.load.mode.battleTypeValue) return;
      strays.load.uid = uid;
      strays.load.opening.push(frame);
    }
  }

  #openAttempt(connection: Connection, opening: Opening, frame: FrameEvent): void {
    const packet = this.#decode(frame);
    if (packet === null) return;
    const { mode } = opening;
    const { uid, battleType } = readLoad(packet, this.#schema);
    this.#noted(battleType);
    if (uid === null || battleType?.value !== mode.battleTypeValue) {
      this.#counts.modes[mode.name].tagMismatches += 1;
      this.#recording?.orphan(opening, 'tag-mismatch', frame, battleType);
      return;
    }
    this.#claim(frame, 'load');
    this.#counts.modes[mode.name].attempts += 1;
    const { arrivalTicks: lastTicks, interfaceId, tsResolution } = frame;
    const draft = this.#recording?.attemptDraft(opening, uid, frame, packet, battleType) ?? null;
    this.#carry({ mode, uid, connection, lastTicks, interfaceId, tsResolution, draft });
  }

  /** A ranked match has begun: from here on, the connection's battle frames belong to it. */
  #onRankedOpen(frame: FrameEvent): void {
    const connection = this.#connectionOf(frame);
    connection.opening = null;
    connection.battle = null;
    connection.strays = noStrays();
  }

  // ---- The fight. ----

  #onBattleFrame(frame: FrameEvent, ranked: RankedView): void {
    const connection = this.#connectionOf(frame);
    const { packetId } = frame;
    if (connection.battle === null && packetId === PID_BATTLE_LOAD_COMPLETE_REQ && !isServerFrame(frame)) {
      this.#rejoin(connection, frame, ranked);
    }
    const { battle, strays } = connection;
    if (battle !== null) {
      this.#claim(frame, 'battle');
      connection.gone = false;
      battle.lastTicks = frame.arrivalTicks;
      this.#recording?.keepBattleFrame(battle, frame);
      return;
    }
    strays.count += 1;
    if (strays.load !== null && hasRoom(strays.load, this.#maxAttemptFrames)) {
      strays.load.frames.push(frame);
      strays.load.bytes += frame.body.length;
    }
    if (packetId === PID_BATTLE_GIVEUP_ACK && isServerFrame(frame)) {
      strays.giveUp = this.#recording?.held(frame, 0) ?? null;
    }
  }

  /**
   * Goes on with a fight whose connection was lost a short while ago. If two were lost, nothing tells which one this
   * is, and neither goes on.
   */
  #rejoin(connection: Connection, frame: FrameEvent, ranked: RankedView): void {
    if (!connection.rejoinable || connection.opening !== null || ranked.busy()) return;
    const [attempt, another] = [...this.#attempts].filter(
      (lost) =>
        lost.connection.gone &&
        lost.connection.battle === lost &&
        lost.interfaceId === frame.interfaceId &&
        ticksBetween(lost.lastTicks, frame.arrivalTicks, lost.tsResolution) <= REJOIN_SECONDS,
    );
    if (attempt === undefined || another !== undefined) return;
    this.#counts.rejoins += 1;
    this.#recording?.ownConnection(connection);
    connection.strays = noStrays();
    this.#release(attempt);
    attempt.connection = connection;
    this.#carry(attempt);
  }

  // ---- The end of a fight. ----

  #onEnd(connection: Connection, frame: FrameEvent, ranked: RankedView): boolean {
    const packet = this.#decode(frame);
    if (packet === null) {
      const { battle } = connection;
      // An end that does not decode ends the fight on its connection, unless a ranked match waits for its end.
      if (battle === null || ranked.busy()) return false;
      this.#endAttempt(battle, frame, 'undecodableEnds');
      return true;
    }
    const { uid, battleType } = readEnd(packet, this.#schema);
    this.#noted(battleType);
    // A fight that was loaded twice has two attempts: the end belongs to the later one.
    const attempt = [...this.#attempts].findLast((open) => open.uid === uid);
    if (attempt !== undefined) {
      this.#endAttempt(attempt, frame, 'complete');
      return true;
    }
    const mode = this.#modes.find(({ battleTypeValue }) => battleTypeValue === battleType?.value);
    if (mode === undefined || (uid === null ? ranked.busy() : ranked.hasId(uid))) return false;
    this.#claim(frame, 'end');
    this.#counts.modes[mode.name].endOnly += 1;
    if (uid !== null) this.#recording?.recordEndOnly(mode, uid, frame, connection.strays.giveUp);
    this.#explainStrays(connection, mode, uid);
    return true;
  }

  #endAttempt(attempt: OpenAttempt, frame: FrameEvent, kind: 'complete' | 'undecodableEnds'): void {
    this.#claim(frame, 'end');
    this.#counts.modes[attempt.mode.name][kind] += 1;
    this.#recording?.keepEnd(attempt, frame);
    this.#closeAttempt(attempt, null);
  }

  /** If the capture missed the start of an attempt, the attempt's end tells what the battle frames before it were. */
  #explainStrays(connection: Connection, mode: PveMode, uid: bigint | null): void {
    const { count, load } = connection.strays;
    if (load?.mode === mode) {
      if (uid !== null && load.uid === uid) for (const frame of load.opening) this.#claim(frame, 'load');
      for (const frame of load.frames) this.#claim(frame, 'battle');
    } else if (connection.battle === null && count > 0) {
      if (connection.headless === 'reported') {
        connection.headless = null;
        this.#counts.joinsReported += 1;
      } else {
        connection.headless = 'joined';
        this.#counts.joinedFrames += count;
      }
    }
  }

  // ---- Open attempts and their connections. ----

  /** Makes the attempt the one that its connection carries, and the newest of all. */
  #carry(attempt: OpenAttempt): void {
    const { connection } = attempt;
    connection.battle = attempt;
    this.#attempts.add(attempt);
    const carried = this.#carriedBy(connection);
    if (carried.length > MAX_OF_CONNECTION) this.#closeAttempt(carried[0]!, 'capped');
    else if (this.#attempts.size > MAX_OF_ALL) this.#closeAttempt([...this.#attempts][0]!, 'capped');
  }

  #release(attempt: OpenAttempt): void {
    const { connection } = attempt;
    this.#attempts.delete(attempt);
    if (connection.battle === attempt) connection.battle = null;
    if (connection.gone) this.#forgetIfDone(connection);
  }

  /** `reason` is null if the attempt has come to its end. */
  #closeAttempt(attempt: OpenAttempt, reason: PveCloseReason | null): void {
    this.#release(attempt);
    if (reason === null) attempt.connection.lastEnded = String(attempt.uid);
    else this.#counts.modes[attempt.mode.name].unfinished += 1;
    if (reason === 'capped') this.#counts.capped += 1;
    this.#recording?.recordAttempt(attempt, reason);
  }

  #connectionOf(frame: FrameEvent): Connection {
    return this.#connections.getOrInsertComputed(connKeyOf(frame), newConnection);
  }

  #carriedBy(connection: Connection): OpenAttempt[] {
    return [...this.#attempts].filter((attempt) => attempt.connection === connection);
  }

  /**
   * Forgets a lost connection once it carries no attempt: a later one on the same addresses and ports must find nothing
   * of it.
   */
  #forgetIfDone(connection: Connection): void {
    if (this.#carriedBy(connection).length > 0) return;
    this.#connections.delete(connection.key);
    this.#recording?.forget(connection.key);
  }

  // ---- Frames. ----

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
