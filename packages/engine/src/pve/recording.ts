// Records boss attempts: copies their frames out of the capture, and gives the finished records to the sink. It has no
// say in which frames are claimed.
import { errorMessage } from '@orvane/base';
import {
  type DecodedObject,
  type EnumValue,
  type FrameEvent,
  PID_BATTLE_END_NOT,
  PID_BATTLE_GIVEUP_ACK,
  PID_BATTLE_GIVEUP_REQ,
  PID_BATTLE_LOAD_COMPLETE_ACK,
  PID_BATTLE_LOAD_COMPLETE_REQ,
  PID_BATTLE_LOAD_REQ,
  type ProtocolSchema,
} from '@orvane/capture';
import { packetClassForId } from '../match/readers.ts';
import { BATTLE_ACTION_IDS } from '../packet-ids.ts';
import type { ServerFloods } from '../server-floods.ts';
import { derivePveAttempt } from './derive.ts';
import { read, readInfo, readLoadFacts, readStartRequest } from './readers.ts';
import {
  type AttemptDraft,
  type Connection,
  connKeyOf,
  hasRoom,
  type OpenAttempt,
  type Opening,
} from './state.ts';
import type {
  HeldFrame,
  PveCloseReason,
  PveInfo,
  PveLoad,
  PveMode,
  PveOrphan,
  PveRecordingCounts,
  PveSink,
} from './types.ts';

const KEPT_BATTLE_IDS: ReadonlySet<number> = new Set([
  ...BATTLE_ACTION_IDS,
  PID_BATTLE_LOAD_REQ,
  PID_BATTLE_LOAD_COMPLETE_REQ,
  PID_BATTLE_LOAD_COMPLETE_ACK,
  PID_BATTLE_GIVEUP_REQ,
  PID_BATTLE_GIVEUP_ACK,
  PID_BATTLE_END_NOT,
]);

const MAX_HELD_INFOS = 8;

export class Recording {
  readonly counts: PveRecordingCounts = {
    attempts: 0,
    infos: 0,
    orphans: 0,
    infosDropped: 0,
    overflow: 0,
    failed: 0,
    failure: null,
  };
  readonly #sink: PveSink;
  readonly #schema: ProtocolSchema;
  readonly #maxAttemptFrames: number;
  readonly #floods: ServerFloods | null;
  /**
   * The number of each connection in this run. Copied frames name their connection by this number, never by address.
   */
  readonly #numbers = new Map<string, number>();
  #nextNumber = 0;

  constructor(sink: PveSink, schema: ProtocolSchema, maxAttemptFrames: number, floods: ServerFloods | null) {
    this.#sink = sink;
    this.#schema = schema;
    this.#maxAttemptFrames = maxAttemptFrames;
    this.#floods = floods;
  }

  held(frame: FrameEvent, ordinal: number): HeldFrame {
    const { packetId, direction, sequence, arrivalTicks, tsResolution, compressed } = frame;
    const number = this.#numbers.getOrInsertComputed(connKeyOf(frame), () => this.#nextNumber++);
    return {
      ordinal,
      packetId,
      direction,
      flowKey: `${number}${direction === 'client-to-server' ? '>' : '<'}`,
      sequence,
      arrivalTicks,
      tsResolution,
      compressed,
      // A copy, since a view would keep the whole captured packet in memory.
      body: new Uint8Array(frame.body),
    };
  }

  /**
   * Forgets the number of a connection that has ended: a later one on the same addresses and ports gets a new number.
   */
  forget(connKey: string): void {
    this.#numbers.delete(connKey);
  }

  // ---- The opening. ----

  /** The first frame of an attempt, its start request; null if the attempt will not be recorded. */
  startFrames(mode: PveMode, request: FrameEvent): HeldFrame[] | null {
    return !mode.record || this.#isFlood(request) ? null : [this.held(request, 0)];
  }

  keepOpening({ frames }: Opening, frame: FrameEvent): void {
    frames?.push(this.held(frame, frames.length));
  }

  /** Records a start that led to no attempt, for example because the server refused it. */
  orphan(
    { mode, frames }: Opening,
    kind: PveOrphan['kind'],
    frame: FrameEvent,
    code: EnumValue | null,
  ): void {
    if (frames === null || this.#isFlood(frame)) return;
    const { raidGroup } = readStartRequest(read(frames[0]!, this.#schema), this.#schema);
    const { arrivalTicks, tsResolution } = frame;
    this.#handOn('orphans', () =>
      this.#sink.orphan({ mode: mode.name, kind, raidGroup, arrivalTicks, tsResolution, code }),
    );
  }

  /**
   * Begins the record of an attempt. The load acknowledgement names the player, so its facts are kept, but not its
   * frame.
   */
  attemptDraft(
    { mode, frames }: Opening,
    uid: bigint,
    { arrivalTicks: startedTicks }: FrameEvent,
    load: DecodedObject,
    battleType: EnumValue,
  ): AttemptDraft | null {
    if (frames === null) return null;
    return newDraft(mode, uid, frames, { ...readLoadFacts(load, this.#schema), battleType, startedTicks });
  }

  // ---- The fight. ----

  keepBattleFrame({ draft }: OpenAttempt, frame: FrameEvent): void {
    if (draft === null) return;
    const { packetId } = frame;
    if (packetClassForId(this.#schema, packetId) === null) draft.unknownIds += 1;
    if (!KEPT_BATTLE_IDS.has(packetId)) {
      draft.otherIds[packetId] = (draft.otherIds[packetId] ?? 0) + 1;
      return;
    }
    // The frame that gives up the fight is kept even if there is no more room, since it tells how the fight ended.
    const isFirstGiveUp =
      packetId === PID_BATTLE_GIVEUP_ACK && draft.frames.at(-1)?.packetId !== PID_BATTLE_GIVEUP_ACK;
    if (isFirstGiveUp || hasRoom(draft, this.#maxAttemptFrames)) this.#keep(draft, frame);
    else draft.overflow += 1;
  }

  keepEnd({ draft }: OpenAttempt, frame: FrameEvent): void {
    if (draft !== null) this.#keep(draft, frame);
  }

  #keep(draft: AttemptDraft, frame: FrameEvent): void {
    draft.frames.push(this.held(frame, draft.frames.length));
    draft.bytes += frame.body.length;
  }

  recordAttempt({ draft }: OpenAttempt, closeReason: PveCloseReason | null): void {
    if (draft === null) return;
    this.counts.overflow += draft.overflow;
    this.#handOnAttempt({ ...draft, closeReason });
  }

  /** Records an attempt of which the capture saw only the end, and perhaps the frame that gave it up. */
  recordEndOnly(mode: PveMode, uid: bigint, end: FrameEvent, giveUp: HeldFrame | null): void {
    if (!mode.record || this.#isFlood(end)) return;
    const frames = giveUp === null ? [this.held(end, 0)] : [giveUp, this.held(end, 1)];
    this.#handOnAttempt(newDraft(mode, uid, frames, null));
  }

  #handOnAttempt(draft: AttemptDraft): void {
    this.#handOn('attempts', () => this.#sink.attempt(derivePveAttempt(draft, this.#schema)));
  }

  // ---- The player's standing. ----

  onInfo(mode: PveMode, frame: FrameEvent, connection: Connection): void {
    if (!mode.record || this.#isFlood(frame)) return;
    const packet = read(frame, this.#schema);
    if (packet === null) {
      this.counts.infosDropped += 1;
      return;
    }
    const info: PveInfo = {
      mode: mode.name,
      arrivalTicks: frame.arrivalTicks,
      tsResolution: frame.tsResolution,
      ...readInfo(packet, this.#schema),
      afterBattleUid: connection.lastEnded,
    };
    if (connection.own) this.#handOnInfo(info);
    else if (connection.heldInfos.length < MAX_HELD_INFOS) connection.heldInfos.push(info);
    else this.counts.infosDropped += 1;
  }

  ownConnection(connection: Connection): void {
    connection.own = true;
    for (const info of connection.heldInfos.splice(0)) this.#handOnInfo(info);
  }

  dropHeldInfos(connection: Connection): void {
    this.counts.infosDropped += connection.heldInfos.splice(0).length;
  }

  #handOnInfo(info: PveInfo): void {
    this.#handOn('infos', () => this.#sink.info(info));
  }

  // ---- Passing records to the sink. ----

  /** Hands a record to the sink. If that fails, the record is counted as lost, and the session goes on. */
  #handOn(kind: 'attempts' | 'infos' | 'orphans', hand: () => void): void {
    try {
      hand();
      this.counts[kind] += 1;
    } catch (error) {
      this.#noteFailure(errorMessage(error));
    }
  }

  #isFlood(frame: FrameEvent): boolean {
    if (this.#floods?.count(frame) !== 'refused') return false;
    this.#noteFailure(`too many packets ${frame.packetId} from one server`);
    return true;
  }

  #noteFailure(failure: string): void {
    this.counts.failed += 1;
    this.counts.failure ??= failure;
  }
}

function newDraft(mode: PveMode, uid: bigint, frames: HeldFrame[], load: PveLoad | null): AttemptDraft {
  return {
    mode: mode.name,
    battleUid: String(uid),
    frames,
    bytes: 0,
    load,
    otherIds: {},
    unknownIds: 0,
    overflow: 0,
    lost: 0,
    closeReason: null,
  };
}
