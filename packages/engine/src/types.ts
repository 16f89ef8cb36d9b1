// The records that match assembly hands to the store, the capture runtime and the readers of its documents.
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
// Its form is stored: the order of the members counts, and some never change, or say again what another one says.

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

/** Something that had too few fields to be read by position. */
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
  /** The rest is added by lookup enrichment. */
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
  /** The rest is added by lookup enrichment. */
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
  /** Null only while the evidence is hashed: the hash must be the same from every source. */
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
  /** A map keeps the order, which counts: an object would put event types without a name, keyed by number, first. */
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

/** How the collecting player's side was found: by its own verify request, or by a uid known from before. */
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
  /** What the capture says of these frames. */
  warnings?: string[];
  /** Read only where no verify request names the collecting player. */
  knownSelfUids?: Iterable<string>;
  /** Lets the match ids prove an end that went to another address, or that came before the start by its clock. */
  endByMatchId?: boolean;
  /** How many streams the whole capture had. Without it, those of these frames count. */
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
  /** The integers of the player's information by their path, for whoever finds out what they mean. */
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
  /** The session reads the id from the packet itself; this is for whoever has only the digest. */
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
  /** Whether the server acknowledged that the player gave up; null while it still may. */
  surrendered: boolean | null;
  starLinkLevels: { self: number | null; opponent: number | null };
  breakSkills: { self: BreakSkillValue | null; opponent: BreakSkillValue | null };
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

// ---- What the session hands on. ----

export type MatchStatus = 'complete' | 'unfinished' | 'held';

/** What the session tells the world about a match; the one of its closing is what the store keeps. */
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
  /** `matchFrames` tell how much of the match was seen, whether or not the player was named: copies are compared by them. */
  counts: { frames: number; unknownPacketIds: number; matchFrames: number };
  extras: MatchExtras;
}

/**
 * A rating, a week's rotation list or a rank history that the lobby showed. Fields of other kinds are null. The flow and
 * the sequence lead back to its frame in the capture.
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

/** The traffic no longer fits the protocol generation it is read with. Null is what nothing tells. */
export interface DriftReport {
  kind: DriftKind;
  at: string | null;
  matchKey: string | null;
  matchId: string | null;
  flowKey: string | null;
  reasons: string[];
  /** All that the reasons sum up, as values. */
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

/** '1694' is the packet with which the server lets the battle's connection go. */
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

/** What the tracker of other game modes sees of the ranked matches. */
export interface RankedView {
  hasId(id: Integer): boolean;
  busy(): boolean;
}

/**
 * The tracker of other game modes, as the session asks it. A claim is never withdrawn; an end that it takes is `claimed`.
 * One that only claims frames, and keeps nothing of them, can leave out the methods with a question mark.
 */
export interface Claimer {
  /** Bytes are missing before this frame. Told before it is observed. */
  lost?(frame: FrameEvent): void;
  observe(frame: FrameEvent, ranked: RankedView): void;
  /** Whether a battle's end is another mode's, so that no ranked match takes it. */
  claimEnd(frame: FrameEvent, ranked: RankedView): boolean;
  claimed(frame: FrameEvent): boolean;
  /** Whether the fight on a connection, which no match carries, is another mode's. If not, the player is told of it. */
  claimedHeadless?(connKey: string): boolean;
  /** A connection has ended. */
  expired?(connKey: string): void;
  /** The resolution makes a time of the ticks, for a claimer that has not got it from its frames. */
  tick?(interfaceId: number, nowTicks: bigint, tsResolution: number): void;
  close?(): void;
}

/** Times are seconds of the capture's own clock. The application keeps to the defaults of all times and numbers. */
export interface SessionSettings {
  schema: ProtocolSchema;
  lookups: MatchLookups;
  source: string;
  writeEvidence: ((slice: EvidenceSliceWrite) => string) | null;
  /** How long a battle's end waits for the start of its match. */
  parkSeconds: number;
  /** How long a battle can last. */
  unfinishedSeconds: number;
  /** How long a closed match waits for what may still come of it. */
  settleSeconds: number;
  /** How much of the lobby's traffic before a match belongs to it. */
  lobbyLookbackSeconds: number;
  maxLobbyFrames: number;
  /** How many frames a connection can bring before it must have shown what it is. */
  maxUnclassifiedFrames: number;
  /** How long a queue whose connection fell silent can still open its match. */
  expiredQueueSeconds: number;
  /** How many packets are kept for the frames that they carry. */
  maxPacketBuffer: number;
  /** More frames than this of unknown packet ids, within this time, mean that the game has changed. */
  unknownBurstThreshold: number;
  unknownBurstSeconds: number;
  knownSelfUids: (() => Iterable<string>) | null;
  claimer: Claimer | null;
  /** For live captures only: where a file's clock stands still, a whole evening seems to come at once. */
  floods: ServerFloods | null;
}

/** All but the first two have defaults, which null stands for, too. */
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
  orphanEnds: number;
  drift: number;
  warnings: number;
  lobbyFramesDropped: number;
  headlessFramesDropped: number;
  lobbyBattleFramesDropped: number;
  foreignObservations: number;
}

export interface OpenMatchView {
  key: string;
  state: MatchState;
  matchId: string | null;
  startedAt: string;
  battle: { clientPort: number; serverPort: number; ipVersion: 4 | 6 };
}
