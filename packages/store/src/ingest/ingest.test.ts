import { createHash } from 'node:crypto';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { GearRecord, SessionMatch, SideRecord, StatRecord, UnitRecord } from '@orvane/engine';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import type { SqlRow } from '../driver.ts';
import type { Store } from '../store.ts';
import { MATCH_PLAN, type MatchPlan, memoryStore, rowsOf, sessionMatch } from '../test-matches.ts';

let dataDir: string;
let store: Store;
let clock: number;

beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'orvane-ingest-'));
  mkdirSync(join(dataDir, 'evidence'));
  clock = 0;
  store = memoryStore({ dataDir, now: () => `now ${++clock}` });
});

afterEach(() => {
  store.close();
  rmSync(dataDir, { recursive: true });
});

const MATCH_TABLES = [
  'matches',
  'players',
  'match_players',
  'match_units',
  'match_equipment',
  'match_potentials',
  'draft_events',
  'evidence_files',
  'rotation_weeks',
  'rotation_observations',
  'rating_observations',
  'history_entries',
  'orphans',
  'settings',
];

const snapshot = () => rowsOf(store, ...MATCH_TABLES);
const rows = (sql: string) => store.driver.prepare(sql).all();
const match = (): SqlRow => rows('SELECT * FROM matches')[0]!;
const statusOf = (session: SessionMatch) => store.ingest(session).status;

/** Writes a slice file into the evidence folder. */
function slice(name: string, bytes = name): string {
  const path = join(dataDir, 'evidence', name);
  writeFileSync(path, bytes);
  return path;
}

describe('a new match', () => {
  test('is stored with everything below it', () => {
    const path = slice('1.pcapng');
    expect(store.ingest(sessionMatch({ slice: path }))).toEqual({
      status: 'imported',
      matchId: MATCH_PLAN.matchId,
      contentHash: expect.stringMatching(/^[0-9a-f]{64}$/),
      issues: [],
    });
    expect(match()).toMatchObject({
      match_id: BigInt(MATCH_PLAN.matchId),
      self_team: 'Ateam',
      self_attribution: 'verify',
      winner_team: 'Ateam',
      self_won: 1,
      surrendered: 0,
      queue_seconds: 95,
      battle_seconds: 305,
      issues: '[]',
      holds: '[]',
      warnings: '[]',
      week_of: '2026-09-20T19:00:00.000Z',
      evidence_path: 'evidence/1.pcapng',
      match_frames: 110,
      conflict: 0,
      imported_at: 'now 1',
    });
    const counts = [
      'match_players',
      'match_units',
      'match_equipment',
      'match_potentials',
      'draft_events',
    ].map((table) => rows(`SELECT count(*) AS n FROM ${table}`)[0]!.n);
    expect(counts).toEqual([2, 10, 48, 16, 5]);
    expect(rows("SELECT * FROM match_units WHERE side = 'Bteam' AND fielded = 0")).toMatchObject([
      {
        slot: 8,
        template_id: 1205,
        roster_index: 4,
        banned_in_draft: 1,
        skill_levels: '[10,10]',
        level: null,
      },
    ]);
    expect(rows('SELECT * FROM match_players')).toMatchObject([
      {
        side: 'Ateam',
        rating_candidate: null,
        first_pick: 1,
        draft_ban_slot: 4,
        star_link_level: 61,
        break_skill_id: 301,
      },
      {
        side: 'Bteam',
        rating_candidate: 2395,
        first_pick: 0,
        draft_ban_slot: null,
        star_link_level: 58,
        break_skill_id: 0,
      },
    ]);
    expect(rows('SELECT snapshot FROM draft_events WHERE ordinal IN (1, 3)')).toEqual([
      { snapshot: '[1301]' },
      { snapshot: '{"packet_id": 1636, "result": "NEC_OK"}' },
    ]);
    const sum = createHash('sha256').update(readFileSync(path)).digest('hex');
    expect(rows('SELECT path, sha256 FROM evidence_files')).toEqual([
      { path: 'evidence/1.pcapng', sha256: sum },
    ]);
    expect(rows('SELECT rating, ingest_copy FROM rating_observations')).toEqual([
      { rating: 2417, ingest_copy: 1 },
    ]);
    expect(rows('SELECT source FROM rotation_weeks')).toEqual([{ source: 'match-evidence' }]);
    expect(rows('PRAGMA foreign_key_check')).toEqual([]);
  });

  test('without a document is stored with what the session knew', () => {
    const session = { ...sessionMatch({ status: 'held' }), decoded: null, holds: ['build-failure: x'] };
    expect(store.ingest(session)).toMatchObject({ status: 'imported', contentHash: null, issues: [] });
    expect(match()).toMatchObject({
      status: 'held',
      self_team: null,
      content_hash: null,
      evidence_hash: null,
    });
    expect(rows('SELECT * FROM match_players')).toEqual([]);
  });

  test('whose document gives no record is stored with a warning that says why', () => {
    const session = sessionMatch();
    session.decoded!.draft_evidence.issues = Array(101).fill('x');
    expect(statusOf(session)).toBe('imported');
    expect(match()).toMatchObject({
      content_hash: null,
      self_team: null,
      self_attribution: null,
      warnings: '["record normalisation failed: Invalid or oversized list"]',
    });
    expect(rows('SELECT count(*) AS n FROM match_units')).toEqual([{ n: 10 }]);
  });

  test('gets a warning for each side and unit that could not be decoded', () => {
    const session = sessionMatch({ selfTeam: null });
    const { Bteam } = session.decoded!.sides;
    Object.assign(session.decoded!.sides, { Ateam: { raw: {} } });
    if ('units' in Bteam) Bteam.units[2] = { raw: {} };
    store.ingest(session);
    expect(match().warnings).toBe(
      '["Ateam side kept as raw fallback; not stored","Bteam unit 2 kept as raw fallback; not stored"]',
    );
    expect(rows('SELECT side, slot, fielded FROM match_units ORDER BY side, slot')).toEqual([
      ...[4, 5, 6, 7, 8].map((slot) => ({ side: 'Ateam', slot, fielded: 0 })),
      ...[0, 1, 3].map((slot) => ({ side: 'Bteam', slot, fielded: 1 })),
      ...[6, 8].map((slot) => ({ side: 'Bteam', slot, fielded: 0 })),
    ]);
  });

  test('of endless lists of units and gear, only the beginning is stored', () => {
    const session = sessionMatch();
    const { units } = session.decoded!.sides.Ateam as SideRecord;
    const unit = units[0] as UnitRecord;
    const piece = unit.equipment[0] as GearRecord;
    const endless = { ...piece, substats: Array<StatRecord>(5000).fill(piece.substats[0]!) };
    const gear = [endless, ...Array<GearRecord>(4999).fill(piece)];
    units.splice(0, 4, { ...unit, equipment: gear }, ...Array<UnitRecord>(4999).fill(unit));
    store.ingest(session);
    expect(rows("SELECT count(*) AS units FROM match_units WHERE side = 'Ateam' AND fielded = 1")).toEqual([
      { units: 100 },
    ]);
    expect(rows("SELECT count(*) AS pieces FROM match_equipment WHERE side = 'Ateam' AND slot = 0")).toEqual([
      { pieces: 100 },
    ]);
    expect(
      rows("SELECT max(json_array_length(substats)) AS substats FROM match_equipment WHERE side = 'Ateam'"),
    ).toEqual([{ substats: 100 }]);
    expect(match().warnings).toContain('Ateam has 5000 units; those after the first 100 are not stored');
  });

  test('gives its week a rotation list only when all its traffic lies in that week', () => {
    const starts = ['2026-09-27T18:55:00.000Z', '2026-09-27T19:05:00.000Z'];
    for (const [index, startedAt] of starts.entries()) {
      store.ingest(sessionMatch({ matchId: `${index + 1}`, startedAt }));
    }
    expect(rows('SELECT week_of, entries FROM rotation_weeks')).toEqual([
      { week_of: '2026-09-20T19:00:00.000Z', entries: null },
      { week_of: '2026-09-27T19:00:00.000Z', entries: null },
    ]);
  });

  test.each([
    [60, 60],
    [0, null],
    [-1, null],
  ])('of players whose units are all of level %i: %s', (f1, level) => {
    const session = sessionMatch();
    for (const { f3 } of session.decoded!.draft_evidence.final_snapshot!.participants)
      for (const candidate of f3) candidate.f1 = f1;
    store.ingest(session);
    expect(rows('SELECT DISTINCT level FROM players')).toEqual([{ level }]);
  });

  test('is not stored at all when its ids differ or a row breaks a rule', () => {
    const before = snapshot();
    const other = { ...sessionMatch(), matchId: '42' };
    expect(() => store.ingest(other)).toThrow(
      `SessionMatch.matchId 42 does not match the decoded match id ${MATCH_PLAN.matchId}`,
    );
    const broken = sessionMatch();
    broken.decoded!.draft_evidence.acknowledgments[0]!.direction = 'nowhere' as 'server';
    expect(() => store.ingest(broken)).toThrow(/CHECK/);
    expect(snapshot()).toEqual(before);
  });
});

describe('another copy', () => {
  test('of the same capture changes no row', () => {
    const session = sessionMatch({ slice: slice('1.pcapng') });
    session.evidence.bytes = '1.pcapng'.length;
    store.ingest(session);
    const before = snapshot();
    expect(statusOf(structuredClone(session))).toBe('duplicate');
    expect(snapshot()).toEqual(before);
  });

  test.each<[string, string, 'updated' | 'duplicate']>([
    ['is gone', '', 'updated'],
    [
      'could not be written',
      `evidence_path = NULL, warnings = '["evidence slice for a not written: b", "c"]'`,
      'updated',
    ],
    ['was deleted to make room', 'evidence_path = NULL', 'duplicate'],
  ])('brings its slice to a match whose own %s: %s', (_, columns, status) => {
    store.ingest(sessionMatch({ slice: join(dataDir, 'evidence/1.pcapng') }));
    store.recordFight({ matchId: MATCH_PLAN.matchId, revision: 3, state: 'no-evidence' });
    if (columns !== '') store.driver.exec(`UPDATE matches SET ${columns}`);
    expect(store.awaitsSlice(MATCH_PLAN.matchId)).toBe(status === 'updated');
    const copy = sessionMatch({ slice: slice('2.pcapng', 'x'.repeat(4096)) });
    expect(statusOf(copy)).toBe(status);
    const isTaken = status === 'updated';
    expect(match().evidence_path).toBe(isTaken ? 'evidence/2.pcapng' : null);
    expect(match().warnings).not.toContain('not written');
    expect(store.listFightsToRefresh(3)).toHaveLength(isTaken ? 1 : 0);
    expect(store.awaitsSlice(MATCH_PLAN.matchId)).toBe(false);
    expect(statusOf(copy)).toBe('duplicate');
  });

  test('that saw the end replaces an unfinished one, which is kept among the orphans', () => {
    const path = slice('1.pcapng');
    store.ingest(sessionMatch({ status: 'unfinished', winner: null, slice: path }));
    const first = match();
    expect(statusOf(sessionMatch())).toBe('updated');
    expect(match()).toMatchObject({
      status: 'complete',
      imported_at: first.imported_at,
      evidence_path: 'evidence/1.pcapng',
      warnings:
        '["evidence slice incomplete: the slice kept is the stored unfinished observation\'s; this complete one\'s was not written"]',
    });
    const [orphan, ...more] = rows('SELECT * FROM orphans');
    expect(more).toEqual([]);
    expect(orphan).toMatchObject({
      kind: 'superseded',
      reason: 'superseded-by-complete',
      content_hash: first.content_hash,
    });
    expect(JSON.parse(orphan!.payload as string).stored.status).toBe('unfinished');
    expect(rows('SELECT count(*) AS n FROM match_equipment')).toEqual([{ n: 48 }]);
    expect(rows('SELECT count(*) AS n FROM rating_observations')).toEqual([{ n: 1 }]);
    expect(rows('SELECT count(*) AS n FROM rotation_observations')).toEqual([{ n: 1 }]);
    expect(rows('SELECT count(*) AS n FROM history_entries')).toEqual([{ n: 1 }]);
  });

  test('rewriting a slice with the same bytes keeps the time it was recorded', () => {
    const path = slice('1.pcapng');
    const recordedAt = () => rows('SELECT recorded_at FROM evidence_files')[0]!.recorded_at;
    store.ingest(sessionMatch({ status: 'unfinished', winner: null, slice: path }));
    const first = recordedAt();
    store.ingest(sessionMatch({ status: 'held', winner: null, slice: path }));
    store.ingest(sessionMatch({ slice: path }));
    expect(recordedAt()).toBe(first);
    store.driver.exec("UPDATE matches SET status = 'held'");
    slice('1.pcapng', 'other bytes');
    store.ingest(sessionMatch({ slice: path }));
    expect(recordedAt()).not.toBe(first);
  });

  test('without Break Skills keeps those that were read later', () => {
    const bare = (status: 'unfinished' | 'complete') => {
      const session = sessionMatch({ status, winner: status === 'complete' ? 'Ateam' : null });
      session.extras.breakSkills = { self: null, opponent: null };
      session.extras.breakSkillsByTeam = { Ateam: null, Bteam: null };
      return session;
    };
    store.ingest(bare('unfinished'));
    const teams = { Ateam: { skillId: 7, level: 2 }, Bteam: { skillId: 0, level: 9 } };
    store.recordBreakSkillBackfill({ matchId: MATCH_PLAN.matchId, teams });
    expect(statusOf(bare('complete'))).toBe('updated');
    expect(rows('SELECT break_skill_id AS id, break_skill_level AS level FROM match_players')).toEqual([
      { id: 7, level: 2 },
      { id: 0, level: 0 },
    ]);
    expect(match().break_skill_backfill).toBeNull();
  });

  test('that contradicts the stored one is recorded once as a conflict, with its slice', () => {
    store.ingest(sessionMatch({ slice: slice('1.pcapng') }));
    const stored = match();
    const other = sessionMatch({ winner: 'Bteam', slice: slice('2.pcapng') });
    expect(statusOf(other)).toBe('conflict');
    expect(match()).toEqual({ ...stored, conflict: 1, updated_at: 'now 2' });
    const [orphan] = rows('SELECT * FROM orphans');
    expect(orphan).toMatchObject({ kind: 'conflict', reason: 'content-hash-conflict' });
    expect(orphan!.payload).toContain(`"matchId": "${MATCH_PLAN.matchId}"`);
    expect(orphan!.payload).toContain(`"match_id": ${MATCH_PLAN.matchId},`);
    expect(rows('SELECT path FROM evidence_files')).toEqual([
      { path: 'evidence/1.pcapng' },
      { path: 'evidence/2.pcapng' },
    ]);

    const before = snapshot();
    expect(statusOf(other)).toBe('conflict');
    expect(snapshot()).toEqual(before);
  });

  test('that only missed the end, or has no document, is no conflict', () => {
    store.ingest(sessionMatch({ winner: 'Bteam' }));
    const before = snapshot();
    expect(statusOf({ ...sessionMatch(), decoded: null })).toBe('duplicate');
    expect(statusOf(sessionMatch({ status: 'unfinished', winner: null }))).toBe('duplicate');
    expect(statusOf(sessionMatch({ winner: 'Bteam', selfTeam: null }))).toBe('duplicate');
    expect(snapshot()).toEqual(before);
  });
});

describe('the collecting player', () => {
  test('found on the other side gets the issues and the rank history of that side', () => {
    /** A copy in which the skill levels of an Ateam unit are unknown. */
    const copy = (changes: Partial<MatchPlan>) => {
      const session = sessionMatch(changes);
      const { units } = session.decoded!.sides.Ateam as SideRecord;
      (units[0] as UnitRecord).skill_levels = [];
      return session;
    };
    store.ingest(copy({ selfAttribution: 'known-uid' }));
    expect(match()).toMatchObject({
      issues: '["self_progression_incomplete"]',
      self_attribution: 'known-uid',
    });
    store.driver.exec('UPDATE matches SET conflict = 1');

    expect(statusOf(copy({ selfTeam: 'Bteam' }))).toBe('updated');
    expect(match()).toMatchObject({
      self_team: 'Bteam',
      self_attribution: 'verify',
      issues: '["opponent_progression_incomplete"]',
      conflict: 0,
    });
    expect(rows('SELECT uid FROM history_entries')).toEqual([{ uid: MATCH_PLAN.players.Bteam.uid }]);
    expect(store.knownSelfUids()).toEqual([MATCH_PLAN.players.Bteam.uid.toString()]);
  });

  test('is remembered from a verified copy of an unplaced match, even if the copy is not stored', () => {
    store.ingest(sessionMatch({ selfTeam: null, frames: 200 }));
    expect(store.knownSelfUids()).toEqual([]);
    expect(statusOf(sessionMatch({ frames: 150 }))).toBe('duplicate');
    expect(store.knownSelfUids()).toEqual([MATCH_PLAN.players.Ateam.uid.toString()]);
    expect(match().self_team).toBeNull();
    expect(statusOf(sessionMatch({ frames: 200 }))).toBe('updated');
  });
});

test('a player has the name of the latest match, whatever order matches are stored in', () => {
  const named = (name: string, matchId: string, startedAt: string) => {
    const { Ateam, Bteam } = MATCH_PLAN.players;
    store.ingest(sessionMatch({ matchId, startedAt, players: { Ateam: { ...Ateam, name }, Bteam } }));
  };
  named('new', '2', '2026-02-02T00:00:00.000Z');
  named('old', '1', '2026-01-01T00:00:00.000Z');
  expect(rows('SELECT display_name, first_seen, last_seen FROM players LIMIT 1')).toEqual([
    { display_name: 'new', first_seen: '2026-01-01T00:00:00.000Z', last_seen: '2026-02-02T00:00:00.000Z' },
  ]);
});
