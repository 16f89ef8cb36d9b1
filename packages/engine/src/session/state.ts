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
  /** `lobbyFramesDropped` is counted by the look-back (`pending`). */
  readonly stats: Omit<SessionStats, 'lobbyFramesDropped'>;
  readonly ranked: RankedView;
  /** The packet ids that the schema has a class for. */
  readonly knownIds: ReadonlySet<number>;
  /** The latest capture time of each interface: the times of different ones cannot be compared. */
  readonly clocks: Map<number, Clock>;
  readonly packets: PacketBuffer;
  readonly flows: Map<string, TrackedFlow>;
  readonly connections: Map<string, TrackedConnection>;
  /** The matches that are not finalised, in opening order. Replaced whole when one leaves, so a walk stays safe. */
  matches: TrackedMatch[];
  /** The match that opened last owns the lobby: its window takes the lobby's frames until it is finalised. */
  owner: TrackedMatch | null;
  /** The lobby's frames while no match owns the lobby. */
  readonly pending: LookBack;
  parked: ParkedEnd[];
  keptQueue: KeptQueue | null;
  /** The uids that the client named itself by, on any connection. */
  readonly verifiedUids: Set<string>;
  /** What was read in packets so far, and how many bytes those had. */
  readings: WeakMap<Attributed, Reading>;
  readBytes: number;
  /** What the current call has to tell. */
  events: SessionEvent[];
}

/** A capture time, as an interface counts it. */
export interface Clock {
  readonly interfaceId: number;
  readonly tsResolution: number;
  readonly ticks: bigint;
}

/** A decoded packet, and what was made of it. */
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
  /** The warnings about it that came since its last frame. */
  notes: readonly FlowNote[];
  /** When its latest frames with unknown packet ids came. */
  unknown: bigint[];
}

/**
 * A connection is unclassified until its frames tell what it carries: the lobby, a match, or a fight that no match
 * takes, which is headless. It can be one after the other.
 */
export interface TrackedConnection {
  readonly key: string;
  kind: 'unclassified' | 'lobby' | 'match' | 'headless';
  match: TrackedMatch | null;
  /** Frames that wait until the connection is classified. */
  held: Attributed[];
  /** What it gave the lobby, so that a connection found to be a battle's can take it back. */
  readonly routed: LookBack;
  /** The battle frames that no match takes: they are only counted, and told of once. */
  untaken: { frames: number; readonly first: FrameEvent } | null;
  lobbyTraffic: boolean;
  heartbeat: boolean;
  /** The flows that carried frames and have not ended. */
  readonly flows: Set<string>;
}

export interface TrackedMatch {
  readonly key: string;
  state: MatchState;
  readonly connKey: string;
  /** The server's flow on its battle connection. */
  readonly flow: Flow;
  readonly flowKey: string;
  readonly interfaceId: number;
  readonly tsResolution: number;
  /** The frames of its own connection. */
  frames: Attributed[];
  /** The lobby's frames while the match owns the lobby. */
  lobby: Attributed[];
  /** The memory that the match's frames take, but for those it began with: there are never many of these. */
  bytes: number;
  /** Whether frames were passed over because there were too many. */
  isFull: boolean;
  end: Attributed | null;
  matchId: Integer | null;
  readonly startedTicks: bigint;
  /** When the battle began, as far as the capture shows; null before it. */
  battleTicks: bigint | null;
  /** Whether the capture has the packet that starts the battle. */
  hasStart: boolean;
  /** When the server let the match's connection go, or sent the next battle over it. The match may have closed earlier. */
  battleOverTicks: bigint | null;
  /** The connection that took the fight up when the match's own was lost. */
  reconnectKey: string | null;
  closedTicks: bigint | null;
  /** Since when it settles: since its close, or since the other connection ended over which its fight went on. */
  settleTicks: bigint | null;
  /** When its latest frame came. */
  lastTicks: bigint;
  closeReason: CloseReason | null;
  readonly holds: string[];
  readonly warnings: string[];
  /** Bytes that its flows lack, besides those that the notes of its frames tell of. */
  readonly gaps: FlowNote[];
  /** The match before it on the same connection took the connection's verify request. */
  verifyWithEarlier: boolean;
  /** Where the record builder placed the collecting player. */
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
