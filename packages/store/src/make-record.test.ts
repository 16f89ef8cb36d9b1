import type { DecodedMatch } from '@orvane/engine';
import { describe, expect, test } from 'vitest';
import { or } from './document-values.ts';
import { sidesHash, swappedContentHash, visibilityHashes, winnersSeen } from './hashes.ts';
import { normalize } from './make-record.ts';
import { contentHash } from './match-core.ts';
import { QUALITY_ISSUES } from './stored-record.ts';
import { type MatchPlan, sessionMatch, TEST_IDENTITY_KEY } from './test-matches.ts';

/** A match document that tests may change in any way. */
// biome-ignore lint/suspicious/noExplicitAny: the readers must stand any shape.
type Document = any;

const documentOf = (plan: Partial<MatchPlan> = {}): Document => sessionMatch(plan).decoded;
const recordOf = (change: (document: Document) => void = () => {}, plan: Partial<MatchPlan> = {}) => {
  const document = documentOf(plan);
  change(document);
  return normalize(document, TEST_IDENTITY_KEY);
};

test('`or` returns the second value if the first one is false in Python', () => {
  expect([or(0, 1), or('', 'b'), or([], null), or('a', 'b'), or([0], 1)]).toEqual([1, 'b', null, 'a', [0]]);
});

describe('the record of a match', () => {
  test("of a clean capture has no issue, and no player's uid", () => {
    const record = recordOf();
    expect(record).toMatchObject({
      match_id: '9107199254740993001',
      issues: [],
      opponent_rating_candidate: 2395,
      collector_rating_observations: [2417],
      self: { team: 'Ateam', name: 'Ilse' },
    });
    expect(record.self.player_key).toMatch(/^[0-9a-f]{64}$/);
    expect(record.self.units[0]?.potentials[0]).toEqual({
      potential_id: 41,
      level: 5,
      sale_index: 0,
      standard_blessing_level: 1,
    });
    expect(JSON.stringify(record)).not.toContain('9207199254740993011');
    expect(QUALITY_ISSUES).toHaveLength(28);
  });

  test.each<[string, (document: Document) => void, string[]]>([
    ['three units', (d) => d.self.units.pop(), ['self_team_incomplete']],
    [
      'a unit without gear',
      (d) => (d.opponent.units[1].equipment = []),
      ['opponent_equipment_incomplete', 'opponent_equipment_slots_unknown'],
    ],
    [
      'two rings',
      (d) => (d.self.units[0].equipment[0].slot = 'Ring'),
      ['self_duplicate_equipment_slot', 'self_equipment_slots_unknown'],
    ],
    ['gear of no set', (d) => (d.self.units[0].equipment[0].set = {}), ['self_equipment_fields_unknown']],
    ['an unknown skill level', (d) => (d.self.units[3].skill_levels = []), ['self_progression_incomplete']],
    ['the same unit twice', (d) => (d.self.units[1] = d.self.units[0]), ['self_duplicate_units']],
    ['a result that contradicts itself', (d) => (d.match.winner_team = 'Bteam'), ['result_conflict']],
    ['no result', (d) => (d.match.self_won = null), ['result_unknown']],
    ['another game mode', (d) => (d.match.battle_type = 'NBT_STORY'), ['not_ranked']],
    ['two starts', (d) => d.capture.packet_counts.set('1609', 2), ['battle_start_count_invalid']],
    ['no end', (d) => (d.capture.packet_counts = { 1609: 1 }), ['battle_end_count_invalid']],
    ['warnings', (d) => d.capture.warnings.push('a gap'), ['capture_warnings']],
    ['no word on the capture', (d) => (d.capture = null), ['capture_diagnostics_missing']],
    [
      'no self side',
      (d) => (d.self = null),
      ['result_conflict', 'self_identity_unknown', 'self_team_incomplete', 'team_perspective_unknown'],
    ],
  ])('with %s carries the issues that say so', (_name, change, issues) => {
    expect(recordOf(change).issues).toEqual(issues);
  });

  test.each<[string, (document: Document) => void]>([
    ['Unsupported match format; expected a full or clean match JSON', (d) => (d.format = 'v9')],
    ['Expected an object', (d) => (d.self = [])],
    ['Invalid or oversized list', (d) => d.self.units.push(d.self.units[0])],
    ['Invalid or oversized list', (d) => (d.draft_evidence.issues = Array(101).fill('x'))],
    [
      'Observed rotation entries must be an explicit list; missing is not empty',
      (d) => (d.rotation_evidence.observations[0].entries = null),
    ],
    [
      'Invalid or duplicate observed rotation entry',
      (d) => d.rotation_evidence.observations[0].entries.push({ game_id: 1102, level: 1 }),
    ],
  ])('fails with "%s"', (message, change) => {
    expect(() => recordOf(change)).toThrow(expect.objectContaining({ name: 'ValueError', message }));
  });

  test('takes any positive 64-bit id, and no other', () => {
    const idOf = (id: unknown) => recordOf((d) => (d.match.match_id = id)).match_id;
    expect(idOf('000123')).toBe('123');
    expect(idOf(2n ** 64n - 1n)).toBe('18446744073709551615');
    for (const id of [2n ** 64n, 0, -1, 1.5, '12a', '', null]) expect(() => idOf(id)).toThrow(/^Match ID/);
  });

  test('keeps the printable characters of a text, up to its bound', () => {
    const mapOf = (map: unknown) => recordOf((d) => (d.match.map = map)).map;
    expect(mapOf('a\tb\u00a0c \u200bd\ud800é')).toBe('abc dé');
    expect(mapOf(`\n${'😀'.repeat(200)}`)).toBe('😀'.repeat(160));
    expect(mapOf(7)).toBeNull();
  });

  test('takes the first valid stat vector and says when another one disagrees', () => {
    const evidenceOf = (change: (unit: Document) => void) =>
      recordOf((d) => change(d.self.units[0])).self.units[0]!.stat_evidence;
    const short = evidenceOf((unit) => (unit.derived_stat_vector = { raw: [1] }));
    expect(short).toMatchObject({ issues: ['derived_vector_invalid'] });
    expect(short.derived_stat_vector).toHaveLength(93);
    const other = evidenceOf((unit) => (unit.derived_stat_vector = { raw: Array(93).fill(5) }));
    expect(other).toMatchObject({
      issues: ['derived_vector_conflict'],
      derived_stat_vector: Array(93).fill(5),
    });
    expect(evidenceOf((unit) => (unit.raw_fields.f24 = 1)).issues).toEqual(['bloom_flag_invalid']);
  });
});

describe('the hashes of a match', () => {
  test('are those of the compact core text', () => {
    const side = { team: null, player_key: null, units: [] };
    const core = {
      match_id: '5',
      mode: null,
      map: null,
      self_won: null,
      winner_team: null,
      self: side,
      opponent: side,
    };
    expect(contentHash(core)).toBe('5d37b7acaa59674cd034a2347d2bcfa6764331adc60d832c229cb4c2c70fce23');
  });

  test('do not depend on names, the capture or the order of gear', () => {
    const { content_hash } = recordOf();
    const same = recordOf((d) => {
      d.self.name = 'renamed';
      d.self.units[0].display_name = 'renamed';
      d.self.units[0].equipment.reverse();
      d.self.units[0].equipment[0].name = 'renamed';
      d.self.units[0].equipment[1].substats.reverse();
      d.self.units[1].potentials_raw.reverse();
      d.ranked_rating.observations = [];
      d.capture.warnings.push('a gap');
    });
    expect(same.content_hash).toBe(content_hash);
    expect(recordOf((d) => d.self.units.reverse()).content_hash).not.toBe(content_hash);
    expect(recordOf((d) => (d.self.units[0].equipment[0].level = 14)).content_hash).not.toBe(content_hash);
  });

  test('recognise a match that was seen from either side, or from none', () => {
    const [asA, asB, asNone] = (['Ateam', 'Bteam', null] as const).map((selfTeam) =>
      documentOf({ selfTeam }),
    );
    const record = normalize(asA, TEST_IDENTITY_KEY);
    expect(swappedContentHash(record)).toBe(normalize(asB, TEST_IDENTITY_KEY).content_hash);
    const sides = [asA, asB, asNone].map((document) => sidesHash(document, TEST_IDENTITY_KEY));
    expect(new Set(sides).size).toBe(1);
    expect(sidesHash(documentOf({ winner: 'Bteam' }), TEST_IDENTITY_KEY)).not.toBe(sides[0]);
  });

  test('of a copy that saw less include the hash of the copy that saw everything', () => {
    const hashes = (plan: Partial<MatchPlan>, end = { self: true, other: true }) =>
      visibilityHashes(documentOf(plan) as DecodedMatch, TEST_IDENTITY_KEY, end);
    for (const winner of ['Ateam', 'Bteam'] as const) {
      const whole = recordOf(undefined, { winner, selfTeam: 'Bteam' }).content_hash;
      const noEnd = hashes({ winner: null, selfTeam: 'Bteam' }, { self: false, other: true });
      expect(noEnd.core).toHaveLength(3);
      expect(noEnd.core).toContain(whole);
      const unplaced = hashes({ winner, selfTeam: null });
      expect(unplaced.core).toHaveLength(2);
      expect(unplaced.core).toContain(whole);
      expect(unplaced.sides).toEqual([sidesHash(documentOf({ winner }), TEST_IDENTITY_KEY)]);
    }
    expect(winnersSeen('Bteam', { self: false, other: null })).toEqual(['Bteam', null, 'Ateam']);
    expect(winnersSeen('Bteam', { self: true, other: false })).toEqual(['Bteam', null]);
    expect(winnersSeen(null, { self: true, other: false })).toEqual([null]);
  });
});
