import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { Store } from '../store.ts';
import { MATCH_PLAN, memoryStore, sessionMatch } from '../test-matches.ts';
import type { MatchListOptions } from './matches.ts';

let store: Store;
beforeEach(() => {
  store = memoryStore({ dataDir: '/data' });
});

const { matchId } = MATCH_PLAN;
const change = (sql: string) => store.driver.exec(sql);
const unitAt = (slot: number) => `side = 'Ateam' AND slot = ${slot}`;

describe('pages', () => {
  /** Inserts matches that have nothing but an id and a start. */
  const insert = (starts: readonly (string | null)[]) => {
    const row = store.driver.prepare(
      `INSERT INTO matches (match_id, started_at, schema_version, status, imported_at, updated_at)
       VALUES (?, ?, 'live', 'complete', '', '')`,
    );
    for (const [index, start] of starts.entries()) row.run(index + 1, start);
  };
  const ids = (options?: MatchListOptions) =>
    store.listMatches(options).map((match) => Number(match.matchId));

  test('reach every match, whichever starts are equal or missing', () => {
    // Each of ten instants has five matches, and 75 have no start. So pages end in the middle of both.
    const instant = (index: number) => `2026-09-23T18:0${index % 10}:00.000Z`;
    insert(Array.from({ length: 125 }, (_, index) => (index < 50 ? instant(index) : null)));
    const pagesOf = (limit: number) => {
      const pages: number[][] = [];
      let page = ids({ limit });
      while (page.length > 0) {
        pages.push(page);
        page = ids({ limit, beforeId: `${page.at(-1)}` });
      }
      return pages;
    };
    const pages = pagesOf(50);
    const reached = pages.flat();
    expect(pages.map(({ length }) => length)).toEqual([50, 50, 25]);
    expect(new Set(reached).size).toBe(125);
    expect(reached).toEqual(ids({ limit: 125 }));
    expect(reached.slice(0, 6)).toEqual([50, 40, 30, 20, 10, 49]);
    expect(pagesOf(7).flat()).toEqual(reached);
  });

  test('go on from an instant, or from a match that is gone', () => {
    insert(['2026-09-23T18:00:00.000Z', '2026-09-23T18:01:00.000Z', '2026-09-23T18:01:00.000Z', null]);
    expect(ids({ before: '2026-09-23T18:01:00.000Z' })).toEqual([1]);
    expect(ids({ before: '2026-09-23T18:01:00.000Z', beforeId: 3 })).toEqual([2, 1, 4]);
    change('DELETE FROM matches WHERE match_id = 3');
    expect(ids({ before: '2026-09-23T18:01:00.000Z', beforeId: 3 })).toEqual([2, 1, 4]);
    expect(ids({ beforeId: 3 })).toEqual([]);
    expect(ids({ beforeId: 'none' })).toEqual([]);
    expect(ids({ beforeId: 4 })).toEqual([]);
  });

  test('have 50 matches unless a whole number is asked for', () => {
    insert(Array(60).fill(null));
    expect([0, -1, 2.5, Number.NaN].map((limit) => ids({ limit }).length)).toEqual([50, 50, 50, 50]);
    expect(ids({ limit: 3 })).toEqual([60, 59, 58]);
  });
});

describe('a match', () => {
  beforeEach(() => {
    store.ingest(sessionMatch({ slice: join('/data', 'evidence', '1.pcapng') }));
  });
  const match = () => store.getMatch(matchId)!;

  test('is shown with everything that was recorded', () => {
    const { self, opponent, sides, ...rest } = match();
    expect(rest).toMatchObject({
      matchId,
      playedAt: MATCH_PLAN.startedAt,
      status: 'complete',
      selfWon: true,
      surrendered: false,
      opponentRating: 2395,
      holds: [],
      weekOf: '2026-09-20T19:00:00.000Z',
      selfTeam: 'Ateam',
      selfAttribution: 'verify',
      winnerTeam: 'Ateam',
      battleEndReason: 'Normal',
      giveUpAckSeen: false,
      rotation: {
        weekOf: '2026-09-20T19:00:00.000Z',
        entries: [
          { gameId: 1102, level: 2 },
          { gameId: 1204, level: 1 },
        ],
      },
      timing: { startedAt: MATCH_PLAN.startedAt, closedAt: '2026-09-23T18:06:42.000Z' },
      capture: { evidencePath: join('/data', 'evidence', '1.pcapng'), schemaVersion: 'live-2026-09-01' },
    });
    expect(self).toMatchObject({
      uid: '9207199254740993011',
      pseudonym: store.pseudonym('9207199254740993011'),
      displayName: 'Ilse',
      firstPick: true,
      level: 61,
      team: 'Ateam',
    });
    expect(self.roster.map(({ templateId, fielded }) => [templateId, fielded])).toEqual([
      [1101, true],
      [1102, true],
      [1103, true],
      [1104, true],
      [1105, false],
    ]);
    expect(opponent).toMatchObject({ displayName: 'Ömer', team: 'Bteam', firstPick: false });
    expect(sides.self.breakSkill).toEqual({ skillId: 301, level: 3 });
    expect(sides.opponent.breakSkill).toEqual({ skillId: 0, level: 0 });
    expect(sides.self.units.map(({ templateId }) => templateId)).toEqual([1101, 1102, 1103, 1104]);
    expect(sides.self.units[0]).toMatchObject({
      resonance: 3,
      skillLevels: [10, 8, 7],
      journey: { strength: 1500, vitality: 900, endurance: 300, focus: 0, protection: 120 },
      potentials: [
        { potentialId: 41, level: 5 },
        { potentialId: 17, level: 3 },
      ],
      isLeader: true,
    });
    expect(sides.self.units[0]!.statVector).toHaveLength(93);
    expect(sides.self.units[0]!.equipment).toHaveLength(6);
    expect(sides.self.units[0]!.equipment[0]).toMatchObject({
      slot: 'Weapon',
      templateId: 11010,
      setId: 12,
      mainStat: { statId: 2, stat: 'NST_ATK', value: 512, valueRaw: 512 },
    });
    expect(match()).toMatchObject(store.listMatches()[0]!);
  });

  test('shows what was not observed as such', () => {
    change(`
      UPDATE matches SET mode = NULL, map = NULL, self_attribution = NULL, conflict = 1,
        holds = '["b"]', issues = '["b", "a"]', evidence_path = NULL;
      UPDATE rotation_weeks SET entries = NULL;
      UPDATE match_players SET break_skill_id = NULL, break_skill_level = NULL WHERE side = 'Ateam';
      DELETE FROM match_players WHERE side = 'Bteam';
      UPDATE match_units SET limit_break = NULL, template_id = NULL, stat_vector = '[]', journey = '[1, "x", 3]'
        WHERE ${unitAt(0)};
      UPDATE match_equipment SET main_stat_id = NULL, main_stat = NULL, main_value = NULL, main_value_raw = NULL;
    `);
    const { sides, opponent, ...rest } = match();
    expect(rest).toMatchObject({
      mode: 'unknown',
      map: 'unknown',
      selfAttribution: 'verify',
      holds: ['a', 'b', 'conflicting_imports'],
      issues: ['b', 'a'],
      rotation: { entries: null },
      capture: { evidencePath: null },
    });
    expect(opponent).toMatchObject({ pseudonym: '', uid: null, firstPick: null, level: null });
    expect(opponent.roster).toHaveLength(5);
    expect([sides.self.breakSkill, sides.opponent.breakSkill]).toEqual([null, null]);
    const [unit] = sides.self.units;
    expect(unit).toMatchObject({ templateId: 0, limitBreak: null, statVector: null });
    expect(unit!.journey).toEqual({ strength: 1, endurance: 3 });
    expect(unit!.equipment[0]!.mainStat).toBeNull();
  });

  test('without a side for the player lists Ateam first', () => {
    change('UPDATE matches SET self_team = NULL, self_attribution = NULL');
    expect(match()).toMatchObject({
      selfTeam: null,
      selfAttribution: null,
      self: { team: 'Ateam' },
      sides: { opponent: { team: 'Bteam' } },
    });
  });

  test('levels a banned unit like the fielded ones only when these agree', () => {
    const banned = () => match().self.roster.at(-1)!;
    change(`UPDATE match_units SET level = NULL WHERE ${unitAt(8)}`);
    expect(banned()).toMatchObject({ level: 60, levelObserved: false });
    change(`UPDATE match_units SET level = 59 WHERE ${unitAt(0)}`);
    expect(banned()).toMatchObject({ level: 0, levelObserved: false });
  });

  test('lists drafted units in draft order, then fielded ones without a place in it', () => {
    change(`
      UPDATE match_units SET roster_index = 3 - slot WHERE side = 'Ateam' AND slot < 4;
      UPDATE match_units SET roster_index = NULL WHERE ${unitAt(3)} OR ${unitAt(8)};
    `);
    const roster = () => match().self.roster.map(({ templateId }) => templateId);
    expect(roster()).toEqual([1103, 1102, 1101, 1104]);
    change('UPDATE match_units SET roster_index = NULL');
    expect(roster()).toEqual([1101, 1102, 1103, 1104]);
  });

  test('with a damaged list cannot be read', () => {
    change("UPDATE matches SET holds = '['");
    expect(() => store.listMatches()).toThrow(SyntaxError);
    expect(() => match()).toThrow(SyntaxError);
  });

  test('is found by its id alone', () => {
    const none = ['0', '-1', '1.5', '', 'x', `${2n ** 63n}`, 2n ** 64n, 12];
    expect(none.map((id) => store.getMatch(id))).toEqual(none.map(() => null));
    expect(store.getMatch(BigInt(matchId))).toEqual(match());
  });
});

test('a match is read in one state, even if another connection changes it meanwhile', () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'orvane-match-'));
  const [reader, writer] = [Store.open({ dataDir }), Store.open({ dataDir })];
  reader.ingest(sessionMatch());
  const before = reader.getMatch(matchId);
  const { prepare } = reader.driver;
  let queries = 0;
  vi.spyOn(reader.driver, 'prepare').mockImplementation((sql) => {
    if (++queries === 2) writer.driver.exec('DELETE FROM match_units');
    return prepare.call(reader.driver, sql) as never;
  });
  expect(reader.getMatch(matchId)).toEqual(before);
  expect(reader.getMatch(matchId)).not.toEqual(before);
  reader.close();
  writer.close();
  rmSync(dataDir, { recursive: true });
});

test('the newest build of a unit is that of another match', () => {
  const play = (id: string, day: number, roster: number[]) =>
    store.ingest(
      sessionMatch({
        matchId: id,
        startedAt: `2026-09-2${day}T18:00:00.000Z`,
        players: {
          ...MATCH_PLAN.players,
          Ateam: { ...MATCH_PLAN.players.Ateam, roster: [...roster, 1105] },
        },
      }),
    );
  play('11', 1, [1101, 1102, 1103, 1104]);
  play('12', 2, [1101, 1102, 1103, 1201]);
  play('13', 3, [1301, 1102, 1103, 1104]);
  const latest = (templateId: number, side: 'self' | 'opponent', excludeMatchId?: string) =>
    store.latestUnitBuild({ templateId, side, ...(excludeMatchId && { excludeMatchId }) })?.matchId ?? null;
  expect(latest(1101, 'self')).toBe('12');
  expect(latest(1101, 'self', '12')).toBe('11');
  expect(latest(1101, 'self', 'x')).toBe('12');
  expect(latest(1101, 'opponent')).toBeNull();
  // The unit was banned in the draft, so it was never fielded.
  expect(latest(1105, 'self')).toBeNull();
  expect(store.latestUnitBuild({ templateId: 1201, side: 'opponent' })).toEqual({
    matchId: '13',
    playedAt: '2026-09-23T18:00:00.000Z',
    team: 'Bteam',
  });
  expect(latest(3.5, 'self')).toBeNull();
});

test('an opponent is a player on the other side of a placed match', () => {
  store.ingest(sessionMatch());
  const { Ateam, Bteam } = MATCH_PLAN.players;
  const [self, opponent] = [Ateam, Bteam].map(({ uid }) => store.pseudonym(uid)) as [string, string];
  expect(store.opponentRecords()).toMatchObject([
    {
      pseudonym: opponent,
      matches: 1,
      wins: 1,
      newest: { starLinkLevel: 58, rating: 2395 },
      fielded: [1201, 1202, 1203, 1204].map((templateId) => ({ templateId, count: 1 })),
    },
  ]);
  expect(store.opponentHistory(opponent)).toMatchObject({ wins: 1, starLinkLevel: 60 });
  const nobody = { matches: [], firstSeen: '', lastSeen: '', wins: 0, losses: 0, undecided: 0 };
  expect(store.opponentHistory(self)).toMatchObject(nobody);
  expect(store.opponentHistory('x')).toBeNull();
  change('UPDATE matches SET self_team = NULL, self_attribution = NULL');
  expect(store.opponentHistory(opponent)).toMatchObject(nobody);
  expect(store.opponentRecords()).toEqual([]);
});

test('the counts of a store', () => {
  expect(new Set(Object.values(store.counts()))).toEqual(new Set([0]));
  store.ingest(sessionMatch());
  store.ingest(sessionMatch({ matchId: '2', status: 'unfinished', winner: null }));
  const counts = { matches: 2, complete: 1, unfinished: 1, players: 2, rotationWeeks: 1 };
  expect(store.counts()).toMatchObject(counts);
  store.driver.exec('UPDATE matches SET started_at = NULL WHERE match_id = 2');
  expect(store.counts()).toMatchObject(counts);
});
