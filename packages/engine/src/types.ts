// The types of match records, of what a session reports, and of what it is given.
import type {
  Decoded,
  Flow,
  FrameEvent,
  InterfaceDescription,
  Numbered,
  ProtocolSchema,
} from '@orvane/capture';
import type { DriftKind } from './hold-kinds.ts';
import type { ServerFloods } from './server-floods.ts';

// ---- The match record document. ----
// The document is stored in this form, so the order of its members counts. Some members always have the same value, or
// repeat the value of another.

/** A whole number as the game sends it: 32-bit values are numbers, a `long` is a bigint. */
export type Integer = number | bigint;

export interface ProfileRecord {
  uid: Decoded;
  name: Decoded;
  profile_text: Decoded;
  region: Decoded;
  guild: Decoded;
}

export interface StatRecord {
  stat_id: Decoded;
  stat: string | null;
  name: string | null;
  value: Decoded;
  unit: '%' | null;
  value_raw: Decoded;
}

/** The fields of a side, unit or piece of gear that has too few of them to be read by position. */
export interface RawRecord {
  raw: Numbered;
}

export interface GearRecord {
  uid: Decoded;
  template_id: Decoded;
  level: Decoded;
  level_raw: Decoded;
  state_long_raw: Decoded;
  flag_raw: Decoded;
  main_stat: StatRecord | null;
  substats: StatRecord[];
  linked_unit_template_id: Decoded;
  tail_int_raw: Decoded;
  /** `enrichMatch` adds the members from here on. */
  name?: unknown;
  slot?: string | null;
  family?: string | null;
  grade?: unknown;
  set?: { id: unknown; name: unknown; pieces_required: unknown };
}

export interface UnitRecord {
  unit_kind: string | null;
  template_id: Decoded;
  raw_fields: Record<string, Numbered>;
  raw_ints: Record<'f2' | 'f3' | 'f4' | 'f5' | 'f6', Decoded>;
  progression: {
    level: Decoded;
    limit_break: Decoded;
    stellar_sigil_stage: Decoded;
    resonance_stage: Decoded;
    affection_level: Decoded;
  };
  skill_levels: Decoded[];
  equipment: (GearRecord | RawRecord)[];
  stellar_archive_journey_stats: {
    strength: Decoded;
    vitality: Decoded;
    endurance: Decoded;
    focus: Decoded;
    protection: Decoded;
    raw: Decoded[];
  } | null;
  potentials_raw: Numbered[];
  battle_unit_id: Decoded;
  battle_flags: { is_leader: Decoded; is_boss: Decoded; is_elite: Decoded; is_ai_controlled: Decoded };
  team_side: EnumLike | null;
  adjust_type: EnumLike | null;
  derived_stat_vector: {
    hp: Decoded;
    atk: Decoded;
    def: Decoded;
    hp_rate: number | null;
    atk_rate: number | null;
    def_rate: number | null;
    hp_rate_raw: Decoded;
    atk_rate_raw: Decoded;
    def_rate_raw: Decoded;
    raw: Decoded[];
  } | null;
  unmapped: Record<string, Numbered>;
  /** `enrichMatch` adds the members from here on. */
  name?: unknown;
  display_name?: unknown;
  character?: unknown;
}

export interface EnumLike {
  value: Decoded;
  name: string | null;
}

export interface SideRecord {
  team: string | null;
  profile: ProfileRecord | null;
  units: (UnitRecord | RawRecord)[];
}

export interface BattleEventRecord {
  event_id: Decoded;
  type_id: Decoded;
  type: string | null;
  frame_sequence: bigint;
  payload_slot: number | null;
  payload: Numbered;
}

/** A unit that a player brings to the draft. */
export interface DraftCandidate {
  /** The unit's template id. */
  f0?: number | null;
  /** The player's Star Link level. */
  f1?: number | null;
  /** Limit break. */
  f2?: number | null;
  /** The stage of the Stellar Sigil. */
  f3?: number | null;
  /** The unit's form. Nothing reads it. */
  f4?: number | null;
  /** Skill levels. */
  f5?: number | null | (number | null)[];
}

export interface DraftParticipant {
  team: string | null;
  /** The template ids that the player named in the pre-ban. */
  f2: (number | null)[];
  /** The place in the roster of the unit that was banned, -1 before the ban. Nothing reads it. */
  f5: number | null;
  /** The leader. Nothing reads it, and whether it is a place or an id is not known. */
  f6: number | null;
  /** The roster. */
  f3: DraftCandidate[];
  /** Other units that are shown. What for is not known: only their Star Link level is read. */
  f4: DraftCandidate[];
}

export interface DraftSnapshotRecord {
  phase: string | null;
  active_team: string | null;
  participants: DraftParticipant[];
}

export interface RotationEntry {
  game_id: number;
  level: number;
}

export type ObservedRelation = 'before-battle' | 'after-battle-start' | 'unknown';

export type TeamName = 'Ateam' | 'Bteam';

/** The match record document, format "dadadureva-match-v0.3". */
export interface DecodedMatch {
  format: string;
  /** Null only in the copy that the store hashes: the hash must be the same from every source. */
  source: string | null;
  opponent_rating_candidate: { value: number; source: string; verified: false } | null;
  draft_evidence: {
    verified: false;
    snapshots: {
      sequence: bigint;
      stream_offset: number;
      direction: 'server';
      snapshot: DraftSnapshotRecord | null;
    }[];
    final_snapshot: DraftSnapshotRecord | null;
    pre_ban_requests: {
      sequence: bigint;
      stream_offset: number;
      direction: 'client';
      values: number[];
    }[];
    draft_ban_requests: {
      sequence: bigint;
      stream_offset: number;
      direction: 'client';
      value: number;
    }[];
    acknowledgments: {
      sequence: bigint;
      stream_offset: number;
      direction: 'server';
      packet_id: number;
      result: string | null;
    }[];
    issues: string[];
  };
  rotation_evidence: {
    verified: false;
    scope: 'observed-list-only';
    observations: {
      packet_id: number;
      sequence: bigint;
      server_port: number;
      temporal_relation: ObservedRelation;
      entries: RotationEntry[];
    }[];
    issues: string[];
  };
  match: {
    match_id: Decoded;
    battle_type: string | null;
    map: Decoded;
    winner_team: TeamName | null;
    self_won: boolean | null;
  };
  self: SideRecord | RawRecord | null;
  opponent: SideRecord | RawRecord | null;
  sides: Record<TeamName, SideRecord | RawRecord>;
  battle_events: BattleEventRecord[];
  /**
   * A map, not an object: an event type without a name is keyed by its number, and objects move such keys to the front.
   */
  battle_event_counts: Map<string, number>;
  ranked_rating: {
    before: null;
    after: null;
    change: null;
    observations: { sequence: bigint; rating: Integer | boolean }[];
    data_ack_count: number;
  };
  rank_history: { history_ack_seen: boolean; entries_in_ack: number | null };
  capture: {
    game_frames: number;
    packet_counts: Map<string, number>;
    tcp_streams: number;
    observed_server_ports: number[];
    battle_server_port: number;
    battle_end_server_port: number | null;
    battle_end_attribution: 'match-id' | 'transport-and-time' | null;
    battle_end_transport: EndTransport | null;
    warnings: string[];
    decode_failures: { packet_id: number; sequence: bigint; error: string }[];
  };
  notes: { gear_stat_values: string; unit_raw_ints: string; privacy: string };
  lookup: { source: string } | { warning: string };
}

export type EndTransport = 'battle-connection' | 'separate-server-connection';

/**
 * How the side of the collecting player (who runs the capture) was found: by the verify request on the battle
 * connection, or by a uid that was known before.
 */
export type SelfAttribution = 'verify' | 'known-uid';

export interface PlacedMatch {
  result: DecodedMatch;
  selfAttribution: SelfAttribution | null;
}

/** The two lookup files that ship with the protocol: names of units, and the equipment table. */
export interface MatchLookups {
  units: Record<string, unknown>;
  equipment: unknown;
}

export interface MatchBuildOptions {
  source: string;
  lookups: MatchLookups;
  /** Warnings of the capture about these frames, such as missing bytes. The record repeats them. */
  warnings?: string[];
  /**
   * The uids that are known to be the collecting player's. They are read only if no verify request names the player.
   */
  knownSelfUids?: Iterable<string>;
  /**
   * Whether a battle end also counts if it went to another client address, or has an earlier time than the start. The
   * match ids must then agree.
   */
  endByMatchId?: boolean;
  /** How many TCP streams the whole capture had. By default, the streams of the given frames are counted. */
  tcpStreams?: number;
}

// ---- Digests of a match's start and end. ----

export interface BreakSkillValue {
  skillId: number;
  level: number;
  templateId: number | null;
}

export interface SideDigest {
  team: string | null;
  uid: Integer | null;
  starLinkLevel: number | null;
  breakSkill: BreakSkillValue | null;
  breakSkillDraftDiffers: BreakSkillValue | null;
  /** The integers in the player's information, by their path, for whoever wants to find out what they mean. */
  candidates: Record<string, Integer>;
}

export interface UnnamedEnumValue {
  packetId: number;
  field: string;
  enumType: string;
  value: number;
  count: number;
  role?: 'battleType' | 'winner' | 'battleEndReason';
}

export interface StartDigest {
  /** For callers that have only the digest. The session reads the id from the packet itself. */
  matchId: string | null;
  sides: SideDigest[];
  battleType: number | null;
  sideTeams: Record<TeamName, number | null>;
  unnamed: UnnamedEnumValue[];
}

export type EndReason = 'Normal' | 'SessionRelease' | 'GiveUpBattle';

export interface EndDigest {
  reason: EndReason | null;
  reasonValue: number | null;
  winnerValue: number | null;
  unnamed: UnnamedEnumValue[];
}

export interface RankHistoryEntry {
  raw: Numbered;
  matchId: string | null;
  capturedAt: string;
}

/** What is known of a match besides its record document. */
export interface MatchExtras {
  battleEndReason: EndReason | null;
  giveUpAckSeen: boolean;
  /** Whether the player gave up and the server acknowledged it; null while that can still happen. */
  surrendered: boolean | null;
  starLinkLevels: { self: number | null; opponent: number | null };
  breakSkills: { self: BreakSkillValue | null; opponent: BreakSkillValue | null };
  /** The same by team, which is known even when the player's side is not. */
  breakSkillsByTeam: Record<TeamName, BreakSkillValue | null>;
  playerInfoCandidates: { self: Record<string, Integer>; opponent: Record<string, Integer> };
  rankHistory: RankHistoryEntry[] | null;
  selfAttribution: SelfAttribution | null;
  enumValues: {
    battleType: number | null;
    sideTeams: Record<TeamName, number | null>;
    winner: number | null;
    battleEndReason: number | null;
  };
  unnamedEnumValues: UnnamedEnumValue[];
}

// ---- What the session reports. ----

export type MatchStatus = 'complete' | 'unfinished' | 'held';

/** A match as the session's events describe it. The store keeps the description in the event that closes the match. */
export interface SessionMatch {
  matchId: string | null;
  status: MatchStatus;
  decoded: DecodedMatch | null;
  holds: string[];
  warnings: string[];
  timing: {
    startedAt: string;
    battleStartedAt: string | null;
    endedAt: string | null;
    closedAt: string | null;
  };
  connections: {
    battle: { clientPort: number; serverPort: number; ipVersion: 4 | 6 };
    lobby: { clientPort: number; serverPort: number } | null;
    endTransport: EndTransport | null;
  };
  evidence: { path: string | null; bytes: number; packets: number };
  schemaVersion: string;
  /**
   * `matchFrames` counts the match's own frames without verify requests. The store compares copies of a match by this
   * count.
   */
  counts: { frames: number; unknownPacketIds: number; matchFrames: number };
  extras: MatchExtras;
}

/**
 * A rating, a week's rotation list or a rank history that the server sent. Members for another kind are null. `flow`
 * and `sequence` identify the frame in the capture.
 */
export interface LobbyObservation {
  kind: 'rotation-list' | 'rating' | 'rank-history';
  at: string;
  arrivalTicks: bigint;
  tsResolution: number;
  interfaceId: number;
  flow: Flow;
  flowKey: string;
  serverPort: number;
  packetId: number;
  sequence: bigint;
  matchKey: string | null;
  matchId: string | null;
  entries: RotationEntry[] | null;
  rating: Integer | boolean | null;
  entriesInAck: number | null;
  historyEntries: readonly RankHistoryEntry[] | null;
  raw: Numbered;
}

/** One shape for each kind of drift. */
export type DriftDetails =
  // build-failure
  | { error: string; frames: number }
  // decode-failure
  | { packet_id: number; sequence: bigint; error: string }[]
  // unknown-burst
  | { flow: string; count: number; last_packet_id: number }
  // shape-gate
  | string[]
  // unknown-enum
  | UnnamedEnumValue[];

/** Reports that the traffic no longer fits the protocol files with which it is read. What is unknown is null. */
export interface DriftReport {
  kind: DriftKind;
  at: string | null;
  matchKey: string | null;
  matchId: string | null;
  flowKey: string | null;
  reasons: string[];
  /** Every finding behind the `reasons`, as values: a long list of reasons is shortened. */
  details: DriftDetails;
}

export interface SessionWarning {
  kind: 'frame' | 'stream' | 'match' | 'evidence' | 'duplicate-end' | 'orphan-end';
  message: string;
  at: string | null;
  flowKey: string | null;
  matchKey: string | null;
  matchId: string | null;
  frame: FrameEvent | null;
}

export type MatchState = 'queueing' | 'matched' | 'drafting' | 'in-battle' | 'ended' | 'closed' | 'abandoned';

/** '1694' is the id of the packet with which the server releases the battle's connection. */
export type CloseReason =
  'connection-expired' | '1694' | 'restarted' | 'unfinished-timeout' | 'session-closed';

export type SessionEvent =
  | { kind: 'match-opened'; key: string; match: SessionMatch; state: MatchState; at: string }
  | {
      kind: 'match-updated';
      key: string;
      match: SessionMatch;
      state: MatchState;
      reason: Exclude<MatchState, 'queueing'>;
      at: string;
    }
  | {
      kind: 'match-closed';
      key: string;
      match: SessionMatch;
      state: 'closed';
      closeReason: CloseReason;
      at: string;
    }
  | { kind: 'lobby-observation'; observation: LobbyObservation }
  | { kind: 'drift'; drift: DriftReport }
  | { kind: 'warning'; warning: SessionWarning };

export interface EvidenceSliceWrite {
  matchKey: string;
  matchId: string | null;
  bytes: Uint8Array;
  packets: number;
  interfaces: InterfaceDescription[];
  missingPackets: number;
}

/** What a `Claimer` can ask about the ranked matches: whether one has this id, and whether one waits for its end. */
export interface RankedView {
  hasId(id: Integer): boolean;
  busy(): boolean;
}

/**
 * Tells the session which frames belong to other game modes. A frame that was claimed stays claimed. A claimer that
 * only claims frames, and records nothing, can leave out the optional methods.
 */
export interface Claimer {
  /** Called before `observe` if bytes of the connection were lost before this frame. */
  lost?(frame: FrameEvent): void;
  observe(frame: FrameEvent, ranked: RankedView): void;
  /**
   * Whether a battle's end belongs to another game mode. If so, no ranked match takes it, and `claimed` is true for it.
   */
  claimEnd(frame: FrameEvent, ranked: RankedView): boolean;
  claimed(frame: FrameEvent): boolean;
  /** Whether a fight that no ranked match carries belongs to another game mode. If not, the session warns of it. */
  claimedHeadless?(connKey: string): boolean;
  /** Called when a connection has ended. */
  expired?(connKey: string): void;
  /** Tells the capture time of an interface. `tsResolution` is the number of ticks in a second. */
  tick?(interfaceId: number, nowTicks: bigint, tsResolution: number): void;
  close?(): void;
}

/** All times are seconds of capture time. The application uses the defaults of all times and numbers. */
export interface SessionSettings {
  schema: ProtocolSchema;
  lookups: MatchLookups;
  source: string;
  writeEvidence: ((slice: EvidenceSliceWrite) => string) | null;
  /** How long a battle's end waits for the start of its match. */
  parkSeconds: number;
  /** The longest time that a battle can last. After it, the match is closed even without its end. */
  unfinishedSeconds: number;
  /** How long a closed match waits for late frames, such as its battle's end. */
  settleSeconds: number;
  /** How many seconds of lobby traffic before a match are kept with it. */
  lobbyLookbackSeconds: number;
  maxLobbyFrames: number;
  /**
   * How many frames of a new connection are held. If it has not opened a match by then, it counts as a lobby
   * connection.
   */
  maxUnclassifiedFrames: number;
  /** How long the frames of a queue are kept after its connection fell silent, in case it still opens a match. */
  expiredQueueSeconds: number;
  /** How many of the latest packets are kept, so that a frame can find those that carried it. */
  maxPacketBuffer: number;
  /**
   * More than this many frames with unknown packet ids, within `unknownBurstSeconds`, mean that the game has changed.
   */
  unknownBurstThreshold: number;
  unknownBurstSeconds: number;
  knownSelfUids: (() => Iterable<string>) | null;
  claimer: Claimer | null;
  /** Only for live captures: in a file whose clock stood still, a whole evening would look like a flood. */
  floods: ServerFloods | null;
}

/** `schema` and `lookups` are required. Every other option has a default, which null selects too. */
export type SessionOptions = Pick<SessionSettings, 'schema' | 'lookups'> & {
  [Name in keyof SessionSettings]?: SessionSettings[Name] | null;
};

export interface SessionStats {
  packets: number;
  frames: number;
  matchesOpened: number;
  matchesClosed: number;
  complete: number;
  unfinished: number;
  held: number;
  abandoned: number;
  observations: number;
  /** Battle ends that belong to no match. */
  orphanEnds: number;
  drift: number;
  warnings: number;
  /** Lobby frames that became too old, or too many, to be kept for the next match. */
  lobbyFramesDropped: number;
  /** Frames of fights that no open match carried. */
  headlessFramesDropped: number;
  /** Battle frames on a lobby connection while no match was in battle. */
  lobbyBattleFramesDropped: number;
  /** Ratings that belong to another account. */
  foreignObservations: number;
}

export interface OpenMatchView {
  key: string;
  state: MatchState;
  matchId: string | null;
  startedAt: string;
  battle: { clientPort: number; serverPort: number; ipVersion: 4 | 6 };
}
