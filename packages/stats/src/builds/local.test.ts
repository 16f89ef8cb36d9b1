/*
 * Runs stored builds through the whole local fold and checks the cards, the skipped units and the
 * report that come out. Rows are made by helpers that fill in a complete default build, and each
 * test overrides only the fields it is about. The fold first keeps one build per player, then
 * groups the rows by season and unit, and last applies the gates, so the expected numbers follow
 * from row counts, season weights and band votes together.
 */
import type { StoredUnitBuild } from '@orvane/store/types';
import { describe, expect, test } from 'vitest';
import { GATES } from './gates.ts';
import { foldLocalBuilds, keptBuilds, type LocalFoldOptions } from './local.ts';
import { equipSetContext } from './set-context.ts';
import { ATK_RATE, buildRow, CRIT_RATE, gearOf, rowsFrom, setContext, TOP } from './test-rows.ts';

/**
 * Folds with the shared set table unless a test brings its own catalog or seasons.
 */
const fold = (rows: StoredUnitBuild[], options: Partial<LocalFoldOptions> = {}) =>
  foldLocalBuilds(rows, { catalog: setContext, ...options });

describe('the number of players decides what a card may claim', () => {
  // All rows fall into the one season "local" with weight 1, so `ess` equals the number of
  // players. 10 is `thinMinN` and 30 is `fullCardEss`; a single season with enough rows makes the
  // full card `currentOnly`.
  test.each([
    [9, undefined],
    [10, 'thin'],
    [29, 'thin'],
    [30, 'currentOnly'],
  ])('%i players: %s', (players, tier) => {
    const { cards, skipped } = fold(rowsFrom(players));
    expect(cards.map((card) => card.tier)).toEqual(tier ? [tier] : []);
    const tooFew = { key: 'g:1001', gameId: 1001, n: { all: 9, top: 0 }, ess: 9, reason: 'below-thin-min-n' };
    expect(skipped).toEqual(tier ? [] : [tooFew]);
  });

  test('one player counts once, with the newest build', () => {
    // The matches are a minute apart and the sigil varies, so the last row is the newest and its
    // build can be told from the one before it.
    const rows = Array.from({ length: 30 }, (_, match) =>
      buildRow({ matchId: `${match}`, playedAt: `2026-10-22T10:${10 + match}:00.000Z`, sigil: match % 8 }),
    );
    const { report, skipped } = fold(rows);
    // Matches and sides count everything that was stored, rows only what is left after keeping one
    // build per player.
    expect(report).toMatchObject({ matches: 30, fieldedUnits: 30, players: 1, rows: 1, sides: 30 });
    expect(skipped[0]?.n.all).toBe(1);
    expect(keptBuilds(rows)).toEqual([{ unit: rows[29], band: 'field' }]);
  });
});

describe('patterns rank by votes, of which a top-band row has three', () => {
  const A = { equipment: gearOf(5, CRIT_RATE) };
  const B = { equipment: gearOf(8, ATK_RATE) };

  test('a frequent field pattern of one season stays behind', () => {
    // The 20 top rows of A vote three times each, 60 in all, against 30 votes for B. That gives A
    // 60 / 90 = 0.6667, and B's 30 / 90 turns up as `otherShare`. Unweighted, A has only 20 of 50
    // rows, hence `uniform` 0.4.
    const [card] = fold([...rowsFrom(20, { ...A, ...TOP }, 'a'), ...rowsFrom(30, B, 'b')]).cards;
    expect(card).toMatchObject({ n: { all: 50, top: 20, ess: 50 }, otherShare: 0.3333 });
    expect(card?.patterns).toEqual([
      {
        id: 'set:5|ring:critRate',
        anchor: { setId: 5, pieces: { 4: 20 } },
        ring: 'critRate',
        order: 1,
        vote: 60,
        n: { all: 20, top: 20 },
        share: { weighted: 0.6667, uniform: 0.4, newestAll: 0.4, newestTop: 1 },
        niche: null,
        bySeason: { local: { all: 20, top: 20 } },
        byBoss: { 0: { all: 20, top: 20 } },
        twoPiece: { 2: 20 },
        mains: { necklace: { critDmg: 20 }, shoes: { spd: 20 } },
      },
    ]);
  });

  test('the favourite of the top band is shown beside that of the field', () => {
    // A gets 10 * 3 + 10 = 40 votes and B 50, so B leads although every top row wears A. The 10
    // top rows just reach `nicheMinTop`.
    const rows = [...rowsFrom(10, { ...A, ...TOP }, 'a'), ...rowsFrom(10, A, 'c'), ...rowsFrom(50, B, 'b')];
    const [card] = fold(rows).cards;
    expect(card?.patterns.map(({ id, vote, niche }) => [id, vote, niche])).toEqual([
      ['set:8|ring:nvRateAtk', 50, null],
      ['set:5|ring:critRate', 40, 'topFavourite'],
    ]);
    expect(card?.otherShare).toBe(0);
  });

  test('four top rows are too few to vote for more', () => {
    const [card] = fold([...rowsFrom(4, { ...A, ...TOP }, 'a'), ...rowsFrom(20, B, 'b')]).cards;
    expect(card?.n).toMatchObject({ all: 24, top: 4 });
    // B has no top rows, so its vote is simply its number of rows.
    expect(card?.patterns[0]).toMatchObject({ vote: 20, n: { all: 20, top: 0 } });
  });
});

test('a card sums up the builds behind it', () => {
  // The 6 builds with these values and the single one with two trajectories break the invariants
  // and are dropped, which leaves 20 + 4 of the unit's 31 rows.
  const rare = { limitBreak: 1, sigil: 2, skillLevels: [0, 1, 1, null], journey: null };
  // Made with the same match ids and players as the first 20 rows, so the two units stand in the
  // same lineups and name each other in `teamedWith`.
  const mates = rowsFrom(20, { templateId: 1002 });
  const trajectory = { potentials: [20001, 40105, 40002].map((id) => ({ id, level: 1 })) };
  const { cards, report } = fold([
    ...rowsFrom(20),
    ...mates,
    ...rowsFrom(6, rare, 'q'),
    ...rowsFrom(
      4,
      {
        potentials: [
          { id: 20001, level: 2 },
          { id: 40105, level: 1 },
        ],
      },
      't',
    ),
    ...rowsFrom(1, trajectory, 'x'),
  ]);
  const [card, mate] = cards;
  expect(report.dropped.invariant).toBe(7);
  // The level sum is 20 * 5 + 4 * 2 = 108. The trajectory 40105 is listed on its own and does not
  // appear among the potentials.
  expect(card).toMatchObject({
    key: 'g:1001',
    gameId: 1001,
    schemaVersion: 1,
    builtAt: null,
    n: { all: 24, bySeason: { local: { all: 24, top: 0 } }, newest: { seasonKey: 'local', all: 24, top: 0 } },
    displaySeasonKey: 'local',
    provenanceLabel: { seasons: ['local'], gapped: false },
    sourceSeasons: [
      { seasonKey: 'local', seasonId: 2000, live: true, sourceCapturedAt: '2026-10-22T10:00:00.000Z' },
    ],
    trajectories: [{ potenId: 40105, code: 'BX5', count: 4 }],
    potentials: {
      core: [20001],
      common: [],
      top: [{ potenId: 20001, count: 24, levelSum: 108, share: 1, rising: false }],
    },
    skills: { attack: { dist: { 5: 24 } }, modalTuple: { tuple: '5/4/3', share: 1 } },
    limitBreak: { dist: { 3: 24 }, mode: 3, modeShare: 1 },
    sigil: { dist: { 7: 24 }, avg: 7 },
    journey: { atCap: true },
    teamedWith: [{ gameId: 1002, count: 20 }],
    substats: { band: 'all', n: 24, avg: { hp: 60, spd: 60 }, lineMix: { hp: 0.25 }, p25: { atk: 60 } },
  });
  expect(card?.trajectoryBossSplit).toBeUndefined();
  expect(mate).toMatchObject({ key: 'g:1002', teamedWith: [{ gameId: 1001, count: 20 }] });
});

describe('several seasons', () => {
  const seasons = ['S1', 'S2', 'S3'];
  // The month of `playedAt` carries the season number, which `seasonOf` below reads back. The
  // season is also the prefix of the rows, so players of different seasons are not merged into
  // one.
  const inSeason = (season: string, players: number, changes: Partial<StoredUnitBuild> = {}) =>
    rowsFrom(players, { playedAt: `2026-0${season.slice(1)}-01T00:00:00.000Z`, ...changes }, season);
  const options = { seasonOrder: seasons, seasonOf: (playedAt: string) => `S${playedAt.slice(6, 7)}` };

  test('weigh half as much one back, and a gap between them shows', () => {
    // Another unit's row makes S2 a source season, in which this unit has no rows. S1 is therefore
    // two steps back and weighs 0.25, which gives 25.8; if S2 were absent it would weigh 0.5 and
    // `ess` would be 35.7.
    const elsewhere = inSeason('S2', 1, { templateId: 1002 });
    const [card] = fold([...inSeason('S1', 30), ...elsewhere, ...inSeason('S3', 10)], options).cards;
    expect(card).toMatchObject({
      n: { all: 40, ess: 25.8 },
      tier: 'established',
      displaySeasonKey: 'S3',
      seasonsWithData: ['S1', 'S3'],
      provenanceLabel: { seasons: ['S1', 'S3'], gapped: true },
    });
  });

  test('a card without new rows describes an older season', () => {
    // S2 has no rows at all here and is no source season, so S1 weighs 0.5 and `ess` is 29 * 29 /
    // 19 = 44.3, enough for a full card. The 9 rows of S3 are one too few to describe it.
    const [card] = fold([...inSeason('S1', 40), ...inSeason('S3', 9)], options).cards;
    expect(card).toMatchObject({ tier: 'asOf', displaySeasonKey: 'S1', asOfSeasonKey: 'S1' });
    expect(card?.sourceSeasons.map(({ live }) => live)).toEqual([false, true]);
  });

  test('a potential rises when hardly anyone took it before', () => {
    const taking = (id: number) => ({ potentials: [{ id, level: 1 }] });
    const rows = [
      ...inSeason('S2', 30, taking(20001)),
      ...inSeason('S3', 20, taking(20001)),
      ...rowsFrom(10, { playedAt: '2026-03-02T00:00:00.000Z', ...taking(20002) }, 'n'),
    ];
    const [card] = fold(rows, options).cards;
    // 20001 has (30 * 0.5 + 20) / 45 = 0.7778. The share of 20002 is taken only over the seasons
    // since it was first seen, 10 / 30, and not over all 45 weighted rows. It rises because 0.3333
    // is above `risingNewest` and 0 is below `risingPrev`. Season ids are 2000 plus the place in
    // `seasonOrder`.
    expect(card?.potentials.top).toEqual([
      {
        potenId: 20001,
        count: 50,
        levelSum: 50,
        share: 0.7778,
        firstSeenSeasonId: 2001,
        newestShare: 0.6667,
        prevShare: 1,
        rising: false,
      },
      {
        potenId: 20002,
        count: 10,
        levelSum: 10,
        share: 0.3333,
        firstSeenSeasonId: 2002,
        newestShare: 0.3333,
        prevShare: 0,
        rising: true,
      },
    ]);
  });

  test('one without a place in their order is named and not folded', () => {
    // The rows still count in the report, but `invariants.total` stays 0 because none of them got
    // as far as those checks.
    const { report, cards } = fold(inSeason('S1', 10), { ...options, seasonOrder: ['S2'] });
    expect(report).toMatchObject({ rows: 10, unknownSeasons: ['S1'], invariants: { total: 0 } });
    expect(cards).toEqual([]);
  });
});

test('players without a pseudonym are told apart by their gear and potentials', () => {
  const anonymous = { player: null };
  const other = gearOf(5, CRIT_RATE);
  // A single raised substat value is enough to make another player.
  other[0]!.substats[0]!.valueRaw++;
  const rows = [
    ...rowsFrom(3, anonymous),
    ...rowsFrom(1, { ...anonymous, equipment: other }, 'q'),
    ...rowsFrom(
      1,
      {
        ...anonymous,
        potentials: [
          { id: 20001, level: 5 },
          { id: null, level: 1 },
        ],
      },
      'r',
    ),
  ];
  // The potential without an id is counted as unknown but does not tell players apart, so the "r"
  // row belongs to the same player as the first three.
  expect(fold(rows).report).toMatchObject({
    players: 2,
    rows: 2,
    sidesWithoutPlayer: 5,
    unknownPotentials: 1,
  });
  expect(keptBuilds(rows).map(({ unit }) => unit.matchId)).toEqual(['r0', 'q0']);
});

// 3200 is the lowest rating of the top band, and it counts whether it was observed or is only a
// candidate. A missing rating means the field.
test.each([
  [3250, 'observed', 'top'],
  [3200, 'candidate', 'top'],
  [3199, 'candidate', 'field'],
  [null, null, 'field'],
] as const)('a rating of %s (%s) is in the band %s', (rating, ratingSource, band) => {
  // The second row is given no rating, yet it gets the band of the first, since both units are on
  // one side of the same match.
  const rows = [buildRow({ rating, ratingSource }), buildRow({ templateId: 1002 })];
  expect(keptBuilds(rows).map((kept) => kept.band)).toEqual([band, band]);
  expect(fold(rows).skipped.map(({ n }) => n.top)).toEqual(band === 'top' ? [1, 1] : [0, 0]);
});

test('nothing stored gives an empty report', () => {
  // The thresholds are part of every result, even when there is nothing to apply them to.
  expect(fold([])).toEqual({
    report: {
      matches: 0,
      used: 0,
      excluded: {},
      fieldedUnits: 0,
      rows: 0,
      players: 0,
      unknownSeasons: [],
      dropped: { pieces: 0, board: 0, filler: 0, invariant: 0 },
      invariants: { total: 0, violating: 0, hard: 0, byKind: {}, fuse: false },
      sides: 0,
      sidesWithoutPlayer: 0,
      unknownPotentials: 0,
    },
    cards: [],
    skipped: [],
    gates: GATES,
    topMinRating: 3200,
    percentileMinN: 20,
  });
});

test('the gear table goes before the recorded sets', () => {
  // Each part holds entries of the wrong type: an item whose set is a text, a set that is null and
  // a `needParts` that is a text. Those are left out, as are fields the fold does not use, such as
  // `name` and `model`.
  const table = {
    items: { [gearOf(5, 0)[0]!.templateId!]: 8, 7: 'x' },
    sets: { 5: { needParts: 4, name: {} }, 8: { needParts: '4' }, 9: null },
    itemInfo: { 7: { tier: 2, model: 'm' }, 8: {}, 9: 1 },
  };
  const catalog = equipSetContext(table);
  expect(catalog).toEqual({
    itemToSet: { 410000005: 8 },
    sets: { 5: { needParts: 4 }, 8: {} },
    itemInfo: { 7: { tier: 2 }, 8: {} },
  });
  // The table puts one piece of set 5 into set 8, so at most three of set 5 remain, one short of
  // an anchor.
  const [card] = fold(rowsFrom(10), { catalog }).cards;
  expect(card?.patterns[0]).toMatchObject({
    id: 'set:none|ring:critRate',
    anchor: null,
    twoPiece: { none: 10 },
  });
  // A list is not a table and gives an empty catalog rather than an error.
  expect(equipSetContext([])).toEqual({ itemToSet: {}, sets: {}, itemInfo: null });
});
