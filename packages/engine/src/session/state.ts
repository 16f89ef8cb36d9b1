// What a session remembers: its connections, the matches it follows and the frames it still needs.
import type { CapturedPacket, DecodedObject, Flow, FrameEvent, PayloadCut } from '@orvane/capture';
import type {
  CloseReason,
  DecodedMatch,
  EndDigest,
  Integer,
  MatchState,
  RankedView,
  RankHistoryEntry,
  SelfAttribution,
  SessionEvent,
  SessionOptions,
  SessionStats,
  StartDigest,
} from '../types.ts';
import type { LookBack } from './look-back.ts';
import type { PacketBuffer } from './packet-buffer.ts';
import type { StreamRuns } from './stream-runs.ts';

/** The options with their defaults filled in. Only these may still be absent. */
export type SessionSettings = {
  readonly [Name in keyof SessionOptions]-?: Name extends
    | 'writeEvidence'
    | 'knownSelfUids'
    | 'claimer'
    | 'floods'
    ? Exclude<SessionOptions[Name], undefined>
    : NonNullable<SessionOptions[Name]>;
};

export interface SessionState {
  readonly settings: SessionSettings;
  readonly stats: SessionStats;
  readonly ranked: RankedView;
  /** The packet ids that the schema has a class for. */
  readonly knownIds: ReadonlySet<number>;
  readonly packets: PacketBuffer;
  readonly connections: Map<string, TrackedConnection>;
  /** The connection key of each open flow, since building one for every frame costs more than all its routing. */
  readonly connKeys: Map<string, string>;
  /** The matches that are not finalised, in opening order. Replaced whole when one leaves, so a walk stays safe. */
  matches: TrackedMatch[];
  /** The match whose lobby window is open. */
  owner: TrackedMatch | null;
  /** The lobby's frames while no match owns the lobby. */
  readonly pending: LookBack<Attributed>;
  parked: ParkedEnd[];
  readonly keptQueues: Map<string, KeptQueue>;
  /** The arrival ticks of each flow's recent frames with unknown packet ids. */
  readonly bursts: Map<string, bigint[]>;
  /** What was declared on a flow since its last frame. */
  readonly flowNotes: Map<string, FlowNote[]>;
  readonly clocks: Map<number, InterfaceClock>;
  nextOrdinal: number;
  /** The uids that the client named itself by, on any connection. */
  readonly verifiedUids: Set<string>;
  /** Where each flow's bytes lie in its packets; kept only beside a claimer. */
  readonly runs: StreamRuns | null;
  readonly openPackets: Map<string, OpenPacket>;
  readonly decoded: DecodedMemo;
  waiting: SliceJob[];
  /** Every frame that a packet carried; kept only for checking runs. */
  readonly strictPackets: Map<number, Attributed[]> | null;
  /** What the current call has to tell. */
  events: SessionEvent[];
}

export interface InterfaceClock {
  ticks: bigint;
  tsResolution: number;
  /** The end that has been parked longest on this interface, so that most steps need not look at the others. */
  oldestParked: ParkedEnd | null;
}

/** A frame with all that belongs to it. Every list that holds the frame holds this one record. */
export interface Attributed {
  readonly frame: FrameEvent;
  readonly connKey: string;
  /** The packets that carried it, as far as they were still buffered when it arrived. */
  readonly packets: readonly CapturedPacket[];
  readonly missing: number;
  readonly notes: readonly FlowNote[];
  /** Its bytes in its flow's TCP sequence space, or null when some could not be placed. */
  readonly runs: readonly PayloadCut[] | null;
  /** Frames of other game modes that lie in one packet with it, a list for each such packet. */
  shared: readonly (readonly Attributed[])[];
  /** Undefined until it is decoded, or once it was let go; null when that failed or its packet id is unknown. */
  packet: DecodedObject | null | undefined;
  decodeError: string | null;
  startDigest: StartDigest | null | undefined;
  endDigest: EndDigest | null | undefined;
  historyEntries: readonly RankHistoryEntry[] | null | undefined;
  /** A battle frame on a connection that carries lobby traffic. */
  outsideRanked: boolean;
  /** A battle end that a lobby connection carried, which lies in a lobby window. */
  windowEnd: boolean;
  /** A rating of another account. */
  foreignRating: boolean;
  /** A battle end of another game mode. */
  claimedEnd: boolean;
}

/** The frames whose packets are kept decoded, the oldest first, and how many bytes those came from. */
interface DecodedMemo {
  frames: { att: Attributed; bytes: number }[];
  bytes: number;
}

export interface FlowNote {
  text: string;
  gap: { flow: Flow; flowKey: string; text: string } | null;
  /** Bytes of the flow were lost. */
  lost: boolean;
}

export const NO_NOTES: readonly FlowNote[] = [];

export interface TrackedConnection {
  readonly key: string;
  kind: 'unclassified' | 'lobby' | 'match' | 'headless';
  match: TrackedMatch | null;
  /** Frames that wait until the connection is classified. */
  held: Attributed[];
  /** The client named itself while the connection was unclassified. */
  verified: boolean;
  /** What it gave the lobby, so that a connection found to be a battle's can take it back. */
  readonly routed: LookBack<Attributed>;
  headless: FrameRun | null;
  lobbyTraffic: boolean;
  lobbyBattle: FrameRun | null;
  heartbeat: boolean;
  /** Whether each of its flows has ended. */
  readonly flows: Map<string, boolean>;
}

/** Frames that no match takes: they are only counted, and told of once. */
interface FrameRun {
  frames: number;
  readonly first: FrameEvent;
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
  frames: Attributed[];
  /** The lobby's frames while the match owns the lobby. */
  lobby: Attributed[];
  end: Attributed | null;
  matchId: Integer | null;
  startedTicks: bigint | null;
  battleTicks: bigint | null;
  /** The first battle frame, when the capture lost the battle's start. */
  startMissingTicks: bigint | null;
  battleOverTicks: bigint | null;
  reconnectKey: string | null;
  endedTicks: bigint | null;
  closedTicks: bigint | null;
  settleTicks: bigint | null;
  lastTicks: bigint;
  closeReason: CloseReason | null;
  readonly holds: string[];
  readonly warnings: string[];
  readonly gaps: FlowGaps;
  /** The memory that its frames take, without those that it began with: the look-back keeps these few. */
  bytes: number;
  /** Whether frames were passed over because there were too many. */
  isFull: boolean;
  finalized: boolean;
  /** The match before it on the same connection took the connection's verify request. */
  verifyWithEarlier: boolean;
  /** Where the record builder placed the collecting player. */
  placed: { selfUid: Integer | null; attribution: SelfAttribution | null } | null;
}

/** By flow key: which bytes a flow lacks, in words. */
export type FlowGaps = Map<string, { flow: Flow; texts: string[] }>;

/** A battle end that waits for the start of the match it names. */
export interface ParkedEnd {
  readonly att: Attributed;
  readonly matchId: Integer;
  /** The end is another game mode's: it waits only to have its notes settled. */
  readonly claimed: boolean;
}

/** The frames of a queue whose connection idled out, kept for the match that the same connection may yet open. */
interface KeptQueue {
  readonly frames: Attributed[];
  readonly ticks: bigint;
  readonly interfaceId: number;
  readonly tsResolution: number;
}

/** The packet in which a flow's latest frame ends, with the frames that end in it. */
export interface OpenPacket {
  readonly index: number;
  readonly frames: Attributed[];
}

/** A finalised match whose evidence slice is to be written. */
export interface SliceJob {
  readonly match: TrackedMatch;
  readonly matchId: string | null;
  readonly decoded: DecodedMatch | null;
  readonly all: readonly Attributed[];
  readonly claimed: readonly Attributed[];
  /** The frames whose packets the slice carries. */
  readonly sliced: readonly Attributed[];
  readonly packets: CapturedPacket[];
  readonly missingPackets: number;
  readonly selected: ReadonlySet<number>;
  readonly flows: ReadonlySet<string>;
  /** Bytes that it no longer waits for: they are cut out. */
  readonly settled: PayloadCut[];
  readonly settledFlows: Set<string>;
  readonly since: bigint;
}
