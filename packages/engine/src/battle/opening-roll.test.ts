import { describe, expect, it } from 'vitest';
import type { TeamName } from '../types.ts';
import { leaderOptions, openingSpeedRoll, turnOneChances } from './opening-roll.ts';
import type { BattleLogRecord, TeamSnapshot } from './types.ts';

interface Opening {
  unitId: number;
  team?: TeamName;
  speed: number;
  /** Null for a unit that the first turn does not show. */
  gauge: number | null;
  leader?: boolean;
}

/** A fight in which the first of these units takes turn one. */
function opening(units: Opening[], turn: number | null = 1): BattleLogRecord {
  const board = (shown: Opening[], gauge: (unit: Opening) => number) =>
    (['Ateam', 'Bteam'] as const).map((team) => ({
      team,
      units: shown
        .filter((unit) => (unit.team ?? 'Ateam') === team)
        .map((unit) => ({ unitId: unit.unitId, speed: unit.speed, actionGauge: gauge(unit) })),
    })) as TeamSnapshot[];
  const shown = units.filter(({ gauge }) => gauge !== null);
  return {
    mode: 'pvp',
    units: units.map(({ unitId, team = 'Ateam', leader = false }) => ({ unitId, team, leader })),
    actions: [
      { kind: 'spawn', after: board(units, () => 0) },
      { kind: 'turn', turn, unitId: units[0]?.unitId, after: board(shown, ({ gauge }) => gauge ?? 0) },
    ],
  } as unknown as BattleLogRecord;
}

const pair = [
  { unitId: 1, speed: 100, gauge: 0 },
  { unitId: 2, speed: 100, gauge: 9900 },
];

describe('the rolls', () => {
  it('fit both gauges of two equally fast units', () => {
    expect(openingSpeedRoll(opening(pair))).toMatchObject({
      fits: true,
      spread: 403,
      units: [
        { unitId: 1, gauge: 10000, rollLow: 9847, rollHigh: 10250, roll: 10050 },
        { unitId: 2, gauge: 9900, rollLow: 9750, rollHigh: 10149, roll: 9950 },
      ],
    });
  });

  it('fit the gauges of four units', () => {
    const roll = openingSpeedRoll(
      opening([
        { unitId: 1, speed: 130, gauge: 0 },
        { unitId: 2, team: 'Bteam', speed: 128, gauge: 9760 },
        { unitId: 3, speed: 120, gauge: 9300 },
        { unitId: 4, team: 'Bteam', speed: 110, gauge: 8400 },
      ]),
    );
    expect(roll).toMatchObject({ spread: 339, fastestUnitId: 1, fastestTeam: 'Ateam' });
    expect(roll?.units.map((unit) => unit.roll)).toEqual([10021, 9934, 10097, 9949]);
    expect(roll?.units[0]).toMatchObject({ rollLow: 9835, rollHigh: 10174 });
    expect(roll?.units.map((unit) => unit.turnOneChance.toFixed(5))).toEqual([
      '0.76156',
      '0.23844',
      '0.00000',
      '0.00000',
    ]);
  });

  it('are null if no roll explains a gauge, but all other figures are there', () => {
    const roll = openingSpeedRoll(
      opening([
        { unitId: 1, speed: 100, gauge: 0 },
        { unitId: 2, team: 'Bteam', speed: 100, gauge: 5000 },
        { unitId: 3, speed: 90, gauge: 9999 },
      ]),
    );
    expect(roll).toMatchObject({ fits: false, spread: null, fastestTeam: null, fastestUnitIds: [1, 2] });
    expect(roll?.units).toMatchObject([
      { unitId: 1, lineup: 1, speedRank: 1, expectedGauge: 10000, roll: null, rollLow: null },
      { unitId: 3, lineup: 2, speedRank: 3, expectedGauge: 9000 },
      { unitId: 2, lineup: 3, speedRank: 2 },
    ]);
  });

  it('are only read for a complete first turn with at most 12 units', () => {
    const many = (count: number) =>
      Array.from({ length: count }, (_, index) => ({ unitId: index + 1, speed: 100, gauge: 9990 }));
    expect(openingSpeedRoll(opening(pair, 2))).toBeNull();
    expect(openingSpeedRoll(opening(pair, null))).not.toBeNull();
    expect(openingSpeedRoll(opening(many(13)))).toBeNull();
    expect(openingSpeedRoll(opening(many(12)))?.units).toHaveLength(12);
    expect(openingSpeedRoll(opening([{ ...pair[0]! }, { ...pair[1]!, gauge: null }]))).toBeNull();
    expect(openingSpeedRoll({ ...opening(pair), mode: 'pve' })).toBeNull();
  });
});

describe('the chances of turn one', () => {
  const chances = (digits: number, ...speeds: number[]) =>
    [...turnOneChances(speeds.map((speed, unitId) => ({ unitId, speed }))).values()].map((chance) =>
      chance.toFixed(digits),
    );

  it('depend on the speeds alone', () => {
    expect(chances(8, 100, 100)).toEqual(['0.50000000', '0.50000000']);
    expect(chances(8, 100, 110)).toEqual(['0.00000000', '1.00000000']);
    expect(chances(4, 100, 101)).toEqual(['0.3211', '0.6789']);
    expect(chances(8, 100, 100, 100)).toEqual(Array(3).fill('0.33333300'));
  });

  it('change with the leader', () => {
    const options = leaderOptions(
      opening([
        { unitId: 1, speed: 110, gauge: 0, leader: true },
        { unitId: 2, speed: 100, gauge: 9000 },
        { unitId: 3, team: 'Bteam', speed: 105, gauge: 9500 },
      ]),
    );
    expect(options).toMatchObject([
      { team: 'Ateam', unitId: 1, fielded: true },
      { team: 'Ateam', unitId: 2, fielded: false },
    ]);
    // Either leader makes one unit of 110 and leaves one of 100: the team's chance stays the same.
    const [fielded, other] = options;
    expect(fielded?.chance).toBeGreaterThan(0.9);
    expect(other?.chance).toBeCloseTo(fielded?.chance ?? 0, 12);
  });
});
