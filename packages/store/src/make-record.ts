// Makes the stored record of a match from its document. Every value is checked and limited, and a pseudonym stands in
// place of each player's uid.
import { INT32_MIN, integer, number } from '@orvane/base';
import { ValueError } from '@orvane/engine';
import { boolean, isObject, items, type JsonObject, member, obj, or, truthy } from './document-values.ts';
import { hmacPseudonym, PSEUDONYM_NAMESPACE } from './identity.ts';
import { gameIdText } from './ids.ts';
import { type Core, contentHash } from './match-core.ts';
import { RATING_MAX } from './observations.ts';
import {
  ARCHIVE_KEYS,
  EQUIPMENT_SLOTS,
  FORMATS,
  type MatchIssue,
  PROGRESSION_KEYS,
  type ProtocolContext,
  type QualityIssue,
  RANKED_TYPES,
  SCHEMA_VERSION,
  type SideIssue,
  type StatEvidence,
  type StoredGear,
  type StoredMatchRecord,
  type StoredPotential,
  type StoredSide,
  type StoredStat,
  type StoredUnit,
} from './stored-record.ts';

const PORT_MAX = 65_535;
const STAT_VECTOR_SIZE = 93;

/** Reduces a match document to its record, or fails with `ValueError`: the match is then stored without one. */
export function normalize(document: unknown, identityKey: Uint8Array): StoredMatchRecord {
  const root = obj(document);
  const format = FORMATS.find((known) => known === root.format);
  if (format === undefined) {
    throw new ValueError('Unsupported match format; expected a full or clean match JSON');
  }
  const match = obj(root.match);
  const matchId = gameIdText(match.match_id);
  if (matchId === null) {
    throw new ValueError('Match ID must be an exact positive 64-bit integer or decimal string');
  }
  const facts = {
    match_id: matchId,
    mode: label(match.battle_type),
    map: label(match.map),
    self_won: boolean(match.self_won),
    winner_team: label(match.winner_team),
  };
  const sides = {
    self: recordSide(root.self, identityKey),
    opponent: recordSide(root.opponent, identityKey),
  };
  const core: Core = { ...facts, ...sides };
  const capture = obj(root.capture);
  const issues = new Set<QualityIssue>([
    ...sideIssues(sides.self).map((issue) => `self_${issue}` as const),
    ...sideIssues(sides.opponent).map((issue) => `opponent_${issue}` as const),
    ...matchIssues(core),
    ...captureIssues(capture),
  ]);
  return {
    schema_version: SCHEMA_VERSION,
    ...facts,
    issues: [...issues].sort(),
    ...sides,
    collector_rating_observations: items(obj(root.ranked_rating).observations, 1000)
      .map((entry) => integer(obj(entry).rating, 0, RATING_MAX))
      .filter((rating) => rating !== null),
    opponent_rating_candidate: integer(obj(root.opponent_rating_candidate).value, 0, RATING_MAX),
    protocol_context: protocolContext(obj(root.draft_evidence), obj(root.rotation_evidence), capture),
    capture_window: captureWindow(obj(capture.local_window)),
    source_format: format,
    content_hash: contentHash(core),
  };
}

function sideIssues(side: StoredSide): SideIssue[] {
  const issues: SideIssue[] = [];
  if (side.player_key === null) issues.push('identity_unknown');
  if (new Set(side.units.map((entry) => entry.template_id)).size < side.units.length) {
    issues.push('duplicate_units');
  }
  if (side.units.length !== 4) issues.push('team_incomplete');
  for (const entry of side.units) {
    if (entry.template_id === null) issues.push('unit_unknown');
    issues.push(...unitEquipmentIssues(entry.equipment));
    const levels = [
      ...Object.values(entry.progression),
      ...Object.values(entry.stellar_archive),
      ...entry.skill_levels,
    ];
    if (entry.skill_levels.length === 0 || levels.includes(null)) issues.push('progression_incomplete');
  }
  return issues;
}

function matchIssues({ self, opponent, mode, self_won, winner_team }: Core): MatchIssue[] {
  const issues: MatchIssue[] = [];
  if (!isTeam(self.team) || !isTeam(opponent.team) || self.team === opponent.team) {
    issues.push('team_perspective_unknown');
  }
  // Two unknown players are a conflict as well: nothing tells them apart.
  if (self.player_key === opponent.player_key) issues.push('player_identity_conflict');
  if (!RANKED_TYPES.some((type) => type === mode)) issues.push('not_ranked');
  if (self_won === null || !isTeam(winner_team)) issues.push('result_unknown');
  else if ((self.team === winner_team) !== self_won) issues.push('result_conflict');
  return issues;
}

function captureIssues(capture: JsonObject): MatchIssue[] {
  if (!truthy(capture)) return ['capture_diagnostics_missing'];
  const counts = obj(capture.packet_counts);
  const issues: MatchIssue[] = [];
  if (integer(counts['1609']) !== 1) issues.push('battle_start_count_invalid');
  if (integer(counts['612']) !== 1) issues.push('battle_end_count_invalid');
  if (items(capture.warnings, 10_000).length > 0) issues.push('capture_warnings');
  if (items(capture.decode_failures, 10_000).length > 0) issues.push('decode_failures');
  return issues;
}

function protocolContext(
  draft: JsonObject,
  rotation: JsonObject,
  capture: JsonObject,
): ProtocolContext | null {
  if (!truthy(draft) && !truthy(rotation)) return null;
  const rotationObservations = items(rotation.observations, 16).map(rotationObservation);
  return {
    verified: false,
    snapshot_count: items(draft.snapshots, 256).length,
    final_snapshot_present: isObject(draft.final_snapshot),
    pre_ban_requests: items(draft.pre_ban_requests, 16).map((request) =>
      items(obj(request).values, 10).map((value) => integer(value)),
    ),
    draft_ban_requests: items(draft.draft_ban_requests, 16).map((request) => integer(obj(request).value)),
    issues: items(draft.issues).map((issue) => label(issue)),
    rotation_observations: rotationObservations,
    rotation_issues: items(rotation.issues).map((issue) => label(issue)),
    battle_server_port: integer(capture.battle_server_port, 1, PORT_MAX),
    battle_end_server_port: integer(capture.battle_end_server_port, 1, PORT_MAX),
    battle_end_transport: label(capture.battle_end_transport, 40),
    battle_end_attribution: label(capture.battle_end_attribution, 40),
    observed_server_ports: items(capture.observed_server_ports).map((port) => integer(port, 1, PORT_MAX)),
  };
}

function rotationObservation(value: unknown): ProtocolContext['rotation_observations'][number] {
  const source = obj(value);
  if (!Array.isArray(source.entries)) {
    throw new ValueError('Observed rotation entries must be an explicit list; missing is not empty');
  }
  const seen = new Set<number>();
  const entries = items(source.entries, 16).map((row) => {
    const gameId = integer(obj(row).game_id, 1);
    const level = integer(obj(row).level, 1, 4);
    if (gameId === null || level === null || seen.has(gameId)) {
      throw new ValueError('Invalid or duplicate observed rotation entry');
    }
    seen.add(gameId);
    return { game_id: gameId, level };
  });
  return {
    entries,
    temporal_relation: label(source.temporal_relation, 30),
    server_port: integer(source.server_port, 1, PORT_MAX),
  };
}

function captureWindow(window: JsonObject): StoredMatchRecord['capture_window'] {
  if (!truthy(window)) return null;
  return { started_at: label(window.started_at, 60), finished_at: label(window.finished_at, 60) };
}

export function recordSide(value: unknown, identityKey: Uint8Array): StoredSide {
  const side = obj(value);
  const profile = obj(side.profile);
  return {
    team: label(side.team),
    player_key: hmacPseudonym(identityKey, PSEUDONYM_NAMESPACE, gameIdText(profile.uid)),
    name: label(profile.name),
    units: items(side.units, 4).map(unit),
  };
}

function unit(value: unknown): StoredUnit {
  const source = obj(value);
  const progression = obj(source.progression);
  // Documents have one of these two names, depending on their format.
  const archive = obj(or(source.stellar_archive, source.stellar_archive_journey_stats));
  const character = obj(source.character);
  return {
    template_id: integer(source.template_id, 1),
    name: label(or(source.display_name, source.name)),
    role: label(character.role),
    element: label(character.adjust_type),
    progression: integers(PROGRESSION_KEYS, progression),
    skill_levels: items(source.skill_levels, 20).map((level) => integer(level)),
    stellar_archive: integers(ARCHIVE_KEYS, archive),
    potentials: items(potentialList(source), 30).map(potential),
    stat_evidence: statEvidence(source),
    equipment: items(source.equipment, 6).map(gear),
  };
}

/**
 * Cleaned documents have `potentials` with named members; the engine's own have `potentials_raw` with numbered ones.
 */
function potentialList(source: JsonObject): unknown {
  return 'potentials' in source ? source.potentials : source.potentials_raw;
}

function potential(value: unknown): StoredPotential {
  const source = obj(value);
  const read = (key: keyof StoredPotential, numbered: string) =>
    integer(key in source ? source[key] : source[numbered]);
  return {
    potential_id: read('potential_id', 'f0'),
    level: read('level', 'f1'),
    sale_index: read('sale_index', 'f2'),
    standard_blessing_level: read('standard_blessing_level', 'f3'),
  };
}

export function gear(value: unknown): StoredGear {
  const source = obj(value);
  const set = obj(source.set);
  return {
    template_id: integer(source.template_id, 1),
    name: label(source.name),
    slot: label(source.slot),
    family: label(source.family),
    grade: label(source.grade),
    // Documents without `level` have `level_raw`.
    level: integer('level' in source ? source.level : source.level_raw),
    set: {
      id: integer(set.id),
      name: label(set.name),
      pieces_required: integer(set.pieces_required, 1, 6),
    },
    main_stat: stat(source.main_stat),
    substats: items(source.substats, 20).map(stat),
  };
}

function stat(value: unknown): StoredStat {
  const source = obj(value);
  return {
    stat_id: integer(source.stat_id),
    stat: label(source.stat),
    name: label(source.name),
    value: number(source.value),
    unit: source.unit === '%' ? '%' : null,
    value_raw: number(source.value_raw),
  };
}

function statEvidence(source: JsonObject): StatEvidence {
  const issues = new Set<string>();
  const rawFields = member(source, 'raw_fields');
  // The document may hold the vector twice: in `derived_stat_vector`, and in the raw fields.
  const observations: unknown[] = [];
  if (source.derived_stat_vector != null) observations.push(member(source.derived_stat_vector, 'raw'));
  if (member(rawFields, 'f18') != null) observations.push(member(member(rawFields, 'f18'), 'f0'));
  let vector: number[] | null = null;
  for (const observation of observations) {
    const valid = validVector(observation);
    if (!valid) issues.add('derived_vector_invalid');
    else if (!vector) vector = valid;
    else if (valid.some((entry, index) => entry !== vector![index])) issues.add('derived_vector_conflict');
  }
  const bloom = member(rawFields, 'f24');
  if (bloom != null && typeof bloom !== 'boolean') issues.add('bloom_flag_invalid');
  const equipment = source.equipment;
  return {
    version: 1,
    mapping_status: 'unverified',
    progression_scope: 'battle_observed',
    derived_stat_vector: vector,
    bloom_flag_candidate: boolean(bloom),
    potentials_observed: Array.isArray(potentialList(source)),
    substats_observed:
      Array.isArray(equipment) &&
      equipment.length === 6 &&
      equipment.every((piece) => Array.isArray(member(piece, 'substats'))),
    issues: [...issues].sort(),
  };
}

function validVector(value: unknown): number[] | null {
  if (!Array.isArray(value) || value.length !== STAT_VECTOR_SIZE) return null;
  const vector = value.map((entry) => integer(entry, INT32_MIN));
  return vector.every((entry) => entry !== null) ? vector : null;
}

export function unitEquipmentIssues(pieces: readonly StoredGear[]): SideIssue[] {
  const issues: SideIssue[] = [];
  const slots = pieces.map((piece) => piece.slot).filter((slot) => slot);
  const distinct = new Set<string | null>(slots);
  if (
    pieces.length !== 6 ||
    pieces.some((piece) => piece.template_id === null || piece.main_stat.value_raw === null)
  ) {
    issues.push('equipment_incomplete');
  }
  if (distinct.size !== EQUIPMENT_SLOTS.length || !EQUIPMENT_SLOTS.every((slot) => distinct.has(slot))) {
    issues.push('equipment_slots_unknown');
  }
  if (pieces.some(hasUnknownFields)) issues.push('equipment_fields_unknown');
  if (distinct.size < slots.length) issues.push('duplicate_equipment_slot');
  return issues;
}

function hasUnknownFields({ set, level, main_stat, substats }: StoredGear): boolean {
  return (
    set.id === null ||
    set.pieces_required === null ||
    level === null ||
    main_stat.stat_id === null ||
    substats.some((substat) => substat.stat_id === null || substat.value_raw === null)
  );
}

function integers<Key extends string>(keys: readonly Key[], source: JsonObject): Record<Key, number | null> {
  const values = {} as Record<Key, number | null>;
  for (const key of keys) values[key] = integer(source[key]);
  return values;
}

/** A text without its unprintable characters, cut off after `limit` characters. */
function label(value: unknown, limit = 160): string | null {
  if (typeof value !== 'string') return null;
  // A shortcut for short ASCII texts, which are by far the most: they need no look at each character.
  if (value.length <= limit && /^[\x20-\x7e]*$/.test(value)) return value;
  let kept = '';
  let count = 0;
  for (const character of value) {
    if (!isPrintable(character)) continue;
    kept += character;
    if (++count === limit) break;
  }
  return kept;
}

function isPrintable(character: string): boolean {
  return character === ' ' || !/[\p{C}\p{Z}]/u.test(character);
}

function isTeam(team: string | null): boolean {
  return team === 'Ateam' || team === 'Bteam';
}
