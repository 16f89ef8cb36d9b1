// Makes stores and plausible session matches for tests. Unless told otherwise, a match is complete, placed and without
// any quality issue.
import { tmpdir } from 'node:os';
import {
  type DecodedMatch,
  type DraftParticipant,
  type GearRecord,
  type MatchStatus,
  otherTeam,
  type SelfAttribution,
  type SessionMatch,
  type SideRecord,
  type StatRecord,
  type TeamName,
  type UnitRecord,
} from '@orvane/engine';
import { Store, type StoreOptions } from './store.ts';

/** The bytes 00 to 1f. */
export const TEST_IDENTITY_KEY = Uint8Array.from({ length: 32 }, (_, byte) => byte);

/** A store in memory, with nothing written to the disk. */
export function memoryStore(options: Partial<StoreOptions> = {}): Store {
  return Store.open({
    dataDir: tmpdir(),
    databasePath: ':memory:',
    identityKey: TEST_IDENTITY_KEY,
    ...options,
  });
}

/** Every row of the named tables, to show that a step changed nothing. */
export function rowsOf({ driver }: Store, ...tables: string[]): unknown[] {
  return tables.map((table) => driver.prepare(`SELECT * FROM ${table}`).all());
}

interface PlayerPlan {
  uid: bigint;
  name: string;
  /** The draft roster, as unit templates. The first four fight, the others were banned. */
  roster: readonly number[];
}

export interface MatchPlan {
  /** Decimal text, beyond what a number can hold. */
  matchId: string;
  startedAt: string;
  status: MatchStatus;
  /** Null for a match in which the collecting player was not found. */
  selfTeam: TeamName | null;
  selfAttribution: SelfAttribution;
  /** Null when the end was not seen. */
  winner: TeamName | null;
  mode: string;
  players: Record<TeamName, PlayerPlan>;
  firstPicker: TeamName;
  /** The collecting player's own rating, as the lobby showed it around the match. */
  rating: number | null;
  rotation: readonly { game_id: number; level: number }[];
  frames: number;
  /** The evidence slice's path. */
  slice: string | null;
}

export const MATCH_PLAN: MatchPlan = {
  matchId: '9107199254740993001',
  startedAt: '2026-09-23T18:00:00.000Z',
  status: 'complete',
  selfTeam: 'Ateam',
  selfAttribution: 'verify',
  winner: 'Ateam',
  mode: 'NBT_PVP_RANK_SINGLE',
  players: {
    Ateam: { uid: 9207199254740993011n, name: 'Ilse', roster: [1101, 1102, 1103, 1104, 1105] },
    Bteam: { uid: 9207199254740993022n, name: 'Ömer', roster: [1201, 1202, 1203, 1204, 1205] },
  },
  firstPicker: 'Ateam',
  rating: 2417,
  rotation: [
    { game_id: 1102, level: 2 },
    { game_id: 1204, level: 1 },
  ],
  frames: 120,
  slice: null,
};

/** The match of a plan, as the session hands it over when it has closed. */
export function sessionMatch(changes: Partial<MatchPlan> = {}): SessionMatch {
  const plan = { ...MATCH_PLAN, ...changes };
  const sawEnd = plan.status !== 'unfinished';
  const timing = {
    startedAt: plan.startedAt,
    battleStartedAt: later(plan.startedAt, 95),
    endedAt: sawEnd ? later(plan.startedAt, 400) : null,
    closedAt: later(plan.startedAt, 402),
  };
  const none = { self: null, opponent: null };
  const breakSkills = {
    Ateam: { skillId: 301, level: 3, templateId: 1101 },
    Bteam: { skillId: 0, level: 0, templateId: null },
  };
  const { selfTeam } = plan;
  return {
    matchId: plan.matchId,
    status: plan.status,
    decoded: document(plan),
    holds: [],
    warnings: [],
    timing,
    connections: {
      battle: { clientPort: 50_123, serverPort: 9310, ipVersion: 4 },
      lobby: { clientPort: 50_100, serverPort: 9300 },
      endTransport: sawEnd ? 'battle-connection' : null,
    },
    evidence: plan.slice === null ? NO_SLICE : { path: plan.slice, bytes: 4096, packets: plan.frames },
    schemaVersion: 'live-2026-09-01',
    counts: { frames: plan.frames, unknownPacketIds: 0, matchFrames: plan.frames - 10 },
    extras: {
      battleEndReason: sawEnd ? 'Normal' : null,
      giveUpAckSeen: false,
      surrendered: sawEnd ? false : null,
      starLinkLevels: selfTeam ? { self: 61, opponent: 58 } : none,
      breakSkills: selfTeam
        ? { self: breakSkills[selfTeam], opponent: breakSkills[otherTeam(selfTeam)] }
        : none,
      breakSkillsByTeam: breakSkills,
      playerInfoCandidates: { self: {}, opponent: {} },
      rankHistory: [
        { raw: { f0: BigInt(plan.matchId) - 1n, f1: 1 }, matchId: null, capturedAt: timing.closedAt },
      ],
      selfAttribution: selfTeam && plan.selfAttribution,
      enumValues: {
        battleType: 7,
        sideTeams: { Ateam: 1, Bteam: 2 },
        winner: plan.winner === null ? null : plan.winner === 'Ateam' ? 1 : 2,
        battleEndReason: sawEnd ? 0 : null,
      },
      unnamedEnumValues: [],
    },
  };
}

const NO_SLICE = { path: null, bytes: 0, packets: 0 };

function document(plan: MatchPlan): DecodedMatch {
  const { selfTeam, winner } = plan;
  const sides = { Ateam: side(plan, 'Ateam'), Bteam: side(plan, 'Bteam') };
  const sawEnd = plan.status !== 'unfinished';
  const lastDraft = {
    phase: 'Finish',
    active_team: null,
    participants: [participant(plan, 'Ateam'), participant(plan, 'Bteam')],
  };
  return {
    format: 'dadadureva-match-v0.3',
    source: 'capture.pcapng',
    opponent_rating_candidate: { value: 2395, source: 'PVP_START_BATTLE_NOT f0.f6', verified: false },
    draft_evidence: {
      verified: false,
      snapshots: [
        {
          sequence: 11n,
          stream_offset: 900,
          direction: 'server',
          snapshot: { phase: 'PickUnit_1', active_team: plan.firstPicker, participants: [] },
        },
      ],
      final_snapshot: lastDraft,
      pre_ban_requests: [{ sequence: 12n, stream_offset: 120, direction: 'client', values: [1301] }],
      draft_ban_requests: [{ sequence: 13n, stream_offset: 160, direction: 'client', value: 4 }],
      acknowledgments: [
        { sequence: 14n, stream_offset: 1900, direction: 'server', packet_id: 1636, result: 'NEC_OK' },
      ],
      issues: [],
    },
    rotation_evidence: {
      verified: false,
      scope: 'observed-list-only',
      observations: [
        {
          packet_id: 1673,
          sequence: 8n,
          server_port: 9300,
          temporal_relation: 'before-battle',
          entries: plan.rotation.map((entry) => ({ ...entry })),
        },
      ],
      issues: [],
    },
    match: {
      match_id: BigInt(plan.matchId),
      battle_type: plan.mode,
      map: 'NM_ARENA_01',
      winner_team: winner,
      self_won: winner && selfTeam && winner === selfTeam,
    },
    self: selfTeam && sides[selfTeam],
    opponent: selfTeam && sides[otherTeam(selfTeam)],
    sides,
    battle_events: [
      {
        event_id: 1,
        type_id: 4,
        type: 'NBE_USE_SKILL',
        frame_sequence: 40n,
        payload_slot: 2,
        payload: { f0: 1, f1: 110_101, f2: [{ f0: 5, f1: -1834, f2: true }], f3: 0n },
      },
    ],
    battle_event_counts: new Map([['NBE_USE_SKILL', 1]]),
    ranked_rating: {
      before: null,
      after: null,
      change: null,
      observations: plan.rating === null ? [] : [{ sequence: 9n, rating: plan.rating }],
      data_ack_count: 1,
    },
    rank_history: { history_ack_seen: true, entries_in_ack: 1 },
    capture: {
      game_frames: plan.frames,
      packet_counts: new Map([
        ['1687', plan.selfAttribution === 'verify' && selfTeam ? 1 : 0],
        ['1609', 1],
        ['612', sawEnd ? 1 : 0],
      ]),
      tcp_streams: 2,
      observed_server_ports: [9300, 9310],
      battle_server_port: 9310,
      battle_end_server_port: sawEnd ? 9310 : null,
      battle_end_attribution: sawEnd ? 'match-id' : null,
      battle_end_transport: sawEnd ? 'battle-connection' : null,
      warnings: [],
      decode_failures: [],
    },
    notes: { gear_stat_values: '', unit_raw_ints: '', privacy: '' },
    lookup: { source: 'bundled lookup snapshot, 2026-09-01; unknown IDs remain numeric' },
  };
}

function side(plan: MatchPlan, team: TeamName): SideRecord {
  const { uid, name, roster } = plan.players[team];
  return {
    team,
    profile: { uid, name, profile_text: '', region: 'EU', guild: `${name}'s guild` },
    units: roster.slice(0, 4).map((templateId, slot) => unit(templateId, slot, team)),
  };
}

function participant({ players }: MatchPlan, team: TeamName): DraftParticipant {
  return {
    team,
    f2: [players[otherTeam(team)].roster[0]! + 100],
    f5: 0,
    f6: 0,
    f3: players[team].roster.map((templateId) => ({
      f0: templateId,
      f1: 60,
      f2: 5,
      f3: 2,
      f4: 0,
      f5: [10, 10],
    })),
    f4: [],
  };
}

function unit(templateId: number, slot: number, team: TeamName): UnitRecord {
  const vector = Array.from({ length: 93 }, (_, stat) => stat * 10 + slot);
  return {
    unit_kind: 'NUK_CHAMPION',
    template_id: templateId,
    raw_fields: { f18: { f0: vector }, f24: false },
    raw_ints: { f2: 60, f3: 5, f4: 2, f5: 3, f6: 10 },
    progression: {
      level: 60,
      limit_break: 5,
      stellar_sigil_stage: 2,
      resonance_stage: 3,
      affection_level: 10,
    },
    skill_levels: [10, 8, 7],
    equipment: GEAR_SLOTS.map((slotName, index) => gear(slotName, templateId * 10 + index)),
    stellar_archive_journey_stats: {
      strength: 1500,
      vitality: 900,
      endurance: 300,
      focus: 0,
      protection: 120,
      raw: [1500, 900, 300, 0, 120],
    },
    potentials_raw: [
      { f0: 41, f1: 5, f2: 0, f3: 1 },
      { f0: 17, f1: 3, f2: 1, f3: 0 },
    ],
    battle_unit_id: (team === 'Ateam' ? 1 : 5) + slot,
    battle_flags: { is_leader: slot === 0, is_boss: false, is_elite: false, is_ai_controlled: false },
    team_side: null,
    adjust_type: null,
    derived_stat_vector: {
      hp: vector[0]!,
      atk: vector[2]!,
      def: vector[3]!,
      hp_rate: 1,
      atk_rate: 1,
      def_rate: 1,
      hp_rate_raw: 10_000,
      atk_rate_raw: 10_000,
      def_rate_raw: 10_000,
      raw: vector,
    },
    unmapped: {},
    name: `unit-${templateId}`,
    display_name: `Unit ${templateId}`,
    character: { role: 'striker', adjust_type: 'sun' },
  };
}

const GEAR_SLOTS = ['Weapon', 'Gloves', 'Armor', 'Shoes', 'Necklace', 'Ring'];

function gear(slot: string, templateId: number): GearRecord {
  return {
    uid: BigInt(templateId) + 2n ** 60n,
    template_id: templateId,
    level: 15,
    level_raw: 15,
    state_long_raw: 0n,
    flag_raw: true,
    main_stat: stat(2, 'NST_ATK', 512),
    substats: [
      stat(0, 'NST_HP', 930),
      stat(3, 'NST_DEF', 41),
      stat(1, 'NST_TURN_SPEED', 12),
      stat(4, 'NST_RATE_CRITICAL', 800),
    ],
    linked_unit_template_id: 0,
    tail_int_raw: 0,
    name: `Aurora ${slot}`,
    slot,
    family: 'Aurora',
    grade: 'Legendary',
    set: { id: 12, name: 'Aurora', pieces_required: 4 },
  };
}

function stat(id: number, key: string, raw: number): StatRecord {
  return { stat_id: id, stat: key, name: key, value: raw, unit: null, value_raw: raw };
}

function later(at: string, seconds: number): string {
  return new Date(Date.parse(at) + seconds * 1000).toISOString();
}
