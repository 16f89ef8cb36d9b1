import { beforeEach, describe, expect, test } from 'vitest';
import type { FightSummaryInput } from '../../types.ts';
import type { Store } from '../store.ts';
import { MATCH_PLAN, memoryStore, sessionMatch } from '../test-matches.ts';
import { aggregateFights, type FightUnitOf } from './fight-tallies.ts';
import { fightUnit as unit } from './test-fights.ts';

const { matchId } = MATCH_PLAN;

let store: Store;
let clock = 0;
beforeEach(() => {
  store = memoryStore({ now: () => `now ${++clock}` });
  store.ingest(sessionMatch());
  clock = 0;
});

const opposing = unit({ side: 'Bteam', battleUnitId: 5, templateId: 1201, damage: 0, biggestHit: null });
const FIGHT: FightSummaryInput = {
  matchId,
  state: 'summarised',
  units: [unit(), opposing],
  revision: 2,
  turns: 9,
  opening: { turnOneTeam: 'Bteam', ateamChance: 0.25, flipped: true },
};

describe('a fight', () => {
  test('is read back as it was recorded', () => {
    store.recordFight(FIGHT);
    expect(store.fightUnits(matchId)).toEqual([unit(), opposing].map((totals) => ({ matchId, ...totals })));
    expect(store.fightState(matchId)).toEqual({
      matchId,
      state: 'summarised',
      turns: 9,
      unexplainedHits: null,
      sharedHits: null,
      opening: { turnOne: 'opponent', selfChance: 0.25, flipped: true },
      detail: null,
      schemaVersion: null,
      revision: 2,
      checkedRevision: 2,
      summarisedAt: 'now 1',
    });
    store.driver.exec("UPDATE matches SET self_team = 'Bteam'");
    expect(store.fightState(matchId)!.opening).toEqual({ turnOne: 'self', selfChance: 0.75, flipped: true });
    store.driver.exec('UPDATE matches SET self_team = NULL, self_attribution = NULL');
    expect(store.fightState(matchId)!.opening).toBeNull();
  });

  test('that could not be read replaces what was stored before', () => {
    store.recordFight(FIGHT);
    store.recordFight({ ...FIGHT, state: 'no-fight', revision: 3 });
    expect(store.fightUnits(matchId)).toEqual([]);
    expect(store.fightState(matchId)).toMatchObject({ state: 'no-fight', opening: null, checkedRevision: 3 });
    expect(store.driver.prepare('SELECT opening_flipped FROM match_fight_state').get()).toEqual({
      opening_flipped: null,
    });
  });

  test.each<[Partial<FightSummaryInput>, string]>([
    [{ matchId: 'x' }, 'matchId must be a decimal string'],
    [{ matchId: '12' }, 'no match 12 to record a fight for'],
    [{ state: 'lost' as never }, 'unknown fight state lost'],
    [{ units: null }, 'a summarised fight needs its units'],
    [{ revision: 0 }, 'revision must be a positive integer'],
    [{ sharedHits: -1 }, 'sharedHits must be a non-negative integer'],
    [{ turns: 1.5 }, 'turns must be a non-negative integer'],
    [{ opening: { ...FIGHT.opening!, turnOneTeam: 'C' as never } }, 'unknown opening team C'],
    [
      { opening: { ...FIGHT.opening!, ateamChance: Number.NaN } },
      'opening.ateamChance must be between 0 and 1',
    ],
    [{ units: [unit({ side: 'C' as never })] }, 'unknown side C'],
    [{ units: [unit({ healingGiven: -1 })] }, 'healingGiven must be a non-negative integer'],
    [{ units: [unit({ falls: undefined as never })] }, 'falls must be a non-negative integer'],
    [
      { units: [unit({ biggestHit: { damage: 0.5, targetUnitId: 1, skillId: null, turn: null } })] },
      'biggestHit.damage must be a non-negative integer',
    ],
    [{ units: [unit(), unit()] }, 'UNIQUE constraint failed'],
  ])('with %j is refused and leaves the stored one', (changes, refusal) => {
    store.recordFight(FIGHT);
    const before = [store.fightState(matchId), store.fightUnits(matchId)];
    expect(() => store.recordFight({ ...FIGHT, ...changes })).toThrow(refusal);
    expect([store.fightState(matchId), store.fightUnits(matchId)]).toEqual(before);
  });
});

test('fights to read again: the unread ones first, then those of older revisions, each by start', () => {
  for (const day of [1, 2, 3]) {
    store.ingest(sessionMatch({ matchId: `${10 + day}`, startedAt: `2026-09-2${4 - day}T18:00:00.000Z` }));
  }
  store.recordFight(FIGHT);
  store.recordFight({ ...FIGHT, matchId: '11', revision: 3 });
  const due = (revision: number) => store.listFightsToRefresh(revision);
  expect(due(3)).toEqual(['13', '12', matchId]);
  expect(store.fightProjectionCounts(3)).toEqual({
    states: { summarised: 2, 'no-evidence': 0, 'no-fight': 0, unreadable: 0, pending: 2 },
    belowRevision: 1,
    unchecked: 1,
    sharedHits: 0,
    sharedMatches: 0,
  });
  expect(store.markFightChecked(matchId, 3)).toBe(true);
  expect(store.markFightChecked('12', 3)).toBe(false);
  expect(due(3)).toEqual(['13', '12']);
  expect(store.fightProjectionCounts(3)).toMatchObject({ belowRevision: 1, unchecked: 0 });
  expect(() => due(0)).toThrow('revision must be a positive integer');
});

test('the figures are the same from the store and from records', () => {
  store.ingest(sessionMatch({ matchId: '2' }));
  const units = [
    unit(),
    unit({ battleUnitId: 2, templateId: null, damage: 300 }),
    unit({ battleUnitId: 3, templateId: 1102, damage: 0, unknownHealsGiven: 2, falls: null }),
    opposing,
  ];
  store.recordFight({ ...FIGHT, units });
  store.recordFight({
    ...FIGHT,
    matchId: '2',
    units: [unit({ unknownHealsGiven: null, damage: 300 }), opposing],
  });
  const records = ['2', matchId]
    .flatMap((id) => store.fightUnits(id))
    .map((row): FightUnitOf => ({ ...row, who: row.side === 'Ateam' ? 'self' : 'opponent' }));
  const name = (templateId: number) => `Unit ${templateId}`;
  for (const side of ['self', 'opponent', 'both'] as const) {
    expect(store.fightStats({ side }).rows).toEqual(aggregateFights(records, side, name));
  }
  const [first, second] = store.fightStats({ side: 'self' }).rows;
  expect(first).toMatchObject({
    templateId: 1101,
    fights: 2,
    avgDamage: 600,
    avgHealingGiven: 60,
    healingUnknown: 1,
    avgDamageShare: (900 / 1200 + 1) / 2,
    critRate: 0.4,
    biggestHit: { damage: 300, targetTemplateId: 1201, skillId: 110_101 },
  });
  expect(second).toMatchObject({
    templateId: 1102,
    healingBounded: 1,
    avgDamageShare: 0,
    falls: 0,
    fallsUnknown: 1,
  });
  // A team without damage gives nobody a share of it.
  expect(store.fightStats({ side: 'opponent' }).rows).toMatchObject([
    { templateId: 1201, avgDamageShare: null, biggestHit: null },
  ]);
});
