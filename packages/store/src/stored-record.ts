// The form of a stored match record, and the words and issues that it can hold.
import { TEAMS, type TeamName } from '@orvane/engine';

export const SCHEMA_VERSION = 'quillmot-pvp-match-v1';

/**
 * The database keeps only a few values of a record, such as its issues and its hash. The record is made whole all the
 * same: a match whose document is damaged anywhere has no record, and counts in no statistics.
 */
export interface StoredMatchRecord {
  schema_version: typeof SCHEMA_VERSION;
  match_id: string;
  mode: string | null;
  map: string | null;
  self_won: boolean | null;
  winner_team: string | null;
  issues: string[];
  self: StoredSide;
  opponent: StoredSide;
  collector_rating_observations: number[];
  opponent_rating_candidate: number | null;
  protocol_context: ProtocolContext | null;
  capture_window: { started_at: string | null; finished_at: string | null } | null;
  source_format: string;
  content_hash: string;
}

/** The collecting player's team; null when the player could not be placed. */
export function selfTeamOf(record: StoredMatchRecord | null): TeamName | null {
  return TEAMS.find((team) => team === record?.self.team) ?? null;
}

export interface StoredSide {
  team: string | null;
  player_key: string | null;
  name: string | null;
  units: StoredUnit[];
}

export interface StoredUnit {
  template_id: number | null;
  name: string | null;
  role: string | null;
  element: string | null;
  progression: Record<(typeof PROGRESSION_KEYS)[number], number | null>;
  skill_levels: (number | null)[];
  stellar_archive: Record<(typeof ARCHIVE_KEYS)[number], number | null>;
  potentials: StoredPotential[];
  stat_evidence: StatEvidence;
  equipment: StoredGear[];
}

export type StoredPotential = Record<(typeof POTENTIAL_KEYS)[number], number | null>;

export interface StoredGear {
  template_id: number | null;
  name: string | null;
  slot: string | null;
  family: string | null;
  grade: string | null;
  level: number | null;
  set: { id: number | null; name: string | null; pieces_required: number | null };
  main_stat: StoredStat;
  substats: StoredStat[];
}

export interface StoredStat {
  stat_id: number | null;
  stat: string | null;
  name: string | null;
  value: number | null;
  unit: '%' | null;
  value_raw: number | null;
}

/**
 * What was seen of a unit's stats. With it, `packages/stats` can make a stat sheet of the record's unit as it is. The
 * database does not keep this object: the unit's own row has the stat vector.
 */
export interface StatEvidence {
  version: 1;
  mapping_status: 'unverified';
  progression_scope: 'battle_observed';
  derived_stat_vector: number[] | null;
  bloom_flag_candidate: boolean | null;
  potentials_observed: boolean;
  substats_observed: boolean;
  issues: string[];
}

export interface ProtocolContext {
  verified: false;
  snapshot_count: number;
  final_snapshot_present: boolean;
  pre_ban_requests: (number | null)[][];
  draft_ban_requests: (number | null)[];
  issues: (string | null)[];
  rotation_observations: {
    entries: { game_id: number; level: number }[];
    temporal_relation: string | null;
    server_port: number | null;
  }[];
  rotation_issues: (string | null)[];
  battle_server_port: number | null;
  battle_end_server_port: number | null;
  battle_end_transport: string | null;
  battle_end_attribution: string | null;
  observed_server_ports: (number | null)[];
}

/** The formats of match documents that can be read. The engine writes "dadadureva-match-v0.3". */
export const FORMATS = [
  'dadadureva-match-v0.1',
  'dadadureva-match-v0.3',
  'dadadureva-match-clean-v0.3',
] as const;
export const RANKED_TYPES = ['NBT_PVP_RANK_SINGLE', 'NBT_PVP_RANK_DUAL'] as const;
export const EQUIPMENT_SLOTS = ['Weapon', 'Gloves', 'Armor', 'Shoes', 'Necklace', 'Ring'] as const;
const POTENTIAL_KEYS = ['potential_id', 'level', 'sale_index', 'standard_blessing_level'] as const;
export const PROGRESSION_KEYS = [
  'level',
  'limit_break',
  'stellar_sigil_stage',
  'resonance_stage',
  'affection_level',
] as const;
export const ARCHIVE_KEYS = ['strength', 'vitality', 'endurance', 'focus', 'protection'] as const;

export const SIDE_ISSUES = [
  'identity_unknown',
  'duplicate_units',
  'team_incomplete',
  'unit_unknown',
  'equipment_incomplete',
  'equipment_slots_unknown',
  'equipment_fields_unknown',
  'progression_incomplete',
  'duplicate_equipment_slot',
] as const;
export const MATCH_ISSUES = [
  'team_perspective_unknown',
  'player_identity_conflict',
  'not_ranked',
  'result_unknown',
  'result_conflict',
  'capture_diagnostics_missing',
  'battle_start_count_invalid',
  'battle_end_count_invalid',
  'capture_warnings',
  'decode_failures',
] as const;
export type SideIssue = (typeof SIDE_ISSUES)[number];
export type MatchIssue = (typeof MATCH_ISSUES)[number];
export type QualityIssue = `self_${SideIssue}` | `opponent_${SideIssue}` | MatchIssue;

/**
 * Every issue that a record can have. A match with any issue counts in no statistics, but it is shared, together with
 * its issues.
 */
export const QUALITY_ISSUES: readonly QualityIssue[] = [
  ...SIDE_ISSUES.map((issue) => `self_${issue}` as const),
  ...SIDE_ISSUES.map((issue) => `opponent_${issue}` as const),
  ...MATCH_ISSUES,
];

/** The hold that a match in conflict is shown with. It is not among the record's issues. */
export const REASON_CONFLICTING_IMPORTS = 'conflicting_imports';
