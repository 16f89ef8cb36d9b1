// What a session remembers: its connections, the matches it follows and the frames it still needs.
import type { DecodedObject, Flow, FrameEvent } from '@orvane/capture';
import type {
  CloseReason,
  EndDigest,
  Integer,
  MatchState,
  RankedView,
  RankHistoryEntry,
  SelfAttribution,
  SessionEvent,
  SessionSettings,
  SessionStats,
  StartDigest,
} from '../types.ts';
import type { Attributed, FlowNote } from './attributed.ts';
import type { LookBack } from './look-back.ts';
import type { PacketBuffer } from './packet-buffer.ts';

export interface SessionState {
  readonly settings: SessionSettings;
  /** Without `lobbyFramesDropped`, which `pending` counts. */
  readonly stats: Omit<SessionStats, 'lobbyFramesDropped'>;
  readonly ranked: RankedView;
  /** The packet ids that the schema has a class for. */
  readonly knownIds: ReadonlySet<number>;
  /** The latest capture time of each interface. Times of different interfaces cannot be compared. */
  readonly clocks: Map<number, Clock>;
  readonly packets: PacketBuffer;
  readonly flows: Map<string, TrackedFlow>;
  readonly connections: Map<string, TrackedConnection>;
  /**
   * The matches that are not finalised, in opening order. Every change makes a new array, so that a loop over the old
   * one is safe.
   */
  matches: TrackedMatch[];
  /** The match that opened last owns the lobby: until it is finalised, lobby frames are kept with it. */
  owner: TrackedMatch | null;
  /** The lobby's frames while no match owns the lobby. */
  readonly pending: LookBack;
  parked: ParkedEnd[];
  keptQueue: KeptQueue | null;
  /** The uids in the client's verify requests, on any connection. */
  readonly verifiedUids: Set<string>;
  /** The packets that were decoded. They are forgotten once their unpacked bytes, `readBytes`, are too many. */
  readings: WeakMap<Attributed, Reading>;
  readBytes: number;
  /** The events that the current call will return. */
  events: SessionEvent[];
}

/** A capture time, in the ticks of one interface. */
export interface Clock {
  readonly interfaceId: number;
  readonly tsResolution: number;
  readonly ticks: bigint;
}

/** A decoded packet, with the digests that were made from it so far. */
export interface Reading {
  readonly packet: DecodedObject;
  start?: StartDigest;
  end?: EndDigest;
  history?: readonly RankHistoryEntry[];
}

/** One direction of a connection. */
export interface TrackedFlow {
  readonly connKey: string;
  /** The TCP sequence number of the byte at stream offset 0. */
  firstSequence: number;
  /** The warnings about the flow that came since its last frame. */
  notes: readonly FlowNote[];
  /** The times of the flow's latest frames with unknown packet ids. */
  unknown: bigint[];
}

/**
 * A connection is unclassified until its frames tell what it carries: the lobby, a match, or a fight without a match
 * (headless). What it carries can change.
 */
export interface TrackedConnection {
  readonly key: string;
  kind: 'unclassified' | 'lobby' | 'match' | 'headless';
  match: TrackedMatch | null;
  /** Frames that wait until the connection is classified. */
  held: Attributed[];
  /**
   * The frames that the lobby got from this connection. If it turns out to be a match's connection, the match takes
   * them back.
   */
  readonly routed: LookBack;
  /** The battle frames that no match takes. They are only counted, for one warning. */
  untaken: { frames: number; readonly first: FrameEvent } | null;
  /** Whether it carried a packet that only the lobby has. Without one, the kind `lobby` is only assumed. */
  lobbyTraffic: boolean;
  heartbeat: boolean;
  /** The flows that carried frames and have not ended. */
  readonly flows: Set<string>;
}

export interface TrackedMatch {
  readonly key: string;
  state: MatchState;
  readonly connKey: string;
  /** The server's flow on the match's battle connection. */
  readonly flow: Flow;
  readonly flowKey: string;
  readonly interfaceId: number;
  readonly tsResolution: number;
  /** The frames of the match's own connection, with one battle start at most: a second one is never kept here. */
  frames: Attributed[];
  /** The lobby's frames while the match owns the lobby. */
  lobby: Attributed[];
  /** The memory that the match's frames take, without the few from before it opened. */
  bytes: number;
  /** Whether frames were passed over because there were too many. */
  isFull: boolean;
  /** The packet that starts the battle; null if the capture lacks it. */
  start: Attributed | null;
  end: Attributed | null;
  matchId: Integer | null;
  readonly startedTicks: bigint;
  /** When the battle began, as far as the capture shows; null before it. */
  battleTicks: bigint | null;
  /** When the server let the match's connection go, or sent the next battle over it. The match may have closed earlier. */
  battleOverTicks: bigint | null;
  /**
   * The connection on which the fight went on after the match's own was lost. It can be the match's own, forgotten after
   * a long silence and recorded anew.
   */
  reconnectKey: string | null;
  closedTicks: bigint | null;
  /**
   * From when the match settles: from its close, or from the end of the other connection on which its fight went on.
   */
  settleTicks: bigint | null;
  /** When the match's latest frame came. */
  lastTicks: bigint;
  closeReason: CloseReason | null;
  readonly holds: string[];
  readonly warnings: string[];
  /** Lost bytes that concern the match, besides those noted on its frames. */
  readonly gaps: FlowNote[];
  /** Whether the verify request of this connection is among the frames of the match before. */
  verifyWithEarlier: boolean;
  /** The uid of the collecting player, as the record's builder found it; null before the record is built. */
  placed: { selfUid: Integer | null; attribution: SelfAttribution | null } | null;
}

/** A battle end that waits for the start of the match it names. */
export interface ParkedEnd {
  readonly att: Attributed;
  readonly matchId: Integer;
}

/** The frames of the last queue whose connection fell silent, kept for the match that it may yet open. */
interface KeptQueue {
  readonly connKey: string;
  readonly frames: Attributed[];
  readonly ticks: bigint;
}
