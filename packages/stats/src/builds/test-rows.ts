// Stored builds for tests. A row is complete and sound unless told otherwise.
import type { BuildGear, StoredUnitBuild } from '@orvane/store/types';
import { toBuildUnit } from './build-unit.ts';
import { wireUnitOf } from './local.ts';
import type { BuildUnit, SetContext } from './types.ts';

export const setContext: SetContext = {
  itemToSet: {},
  sets: { 2: { needParts: 2 }, 3: { needParts: 2 }, 5: { needParts: 4 }, 8: { needParts: 4 } },
  itemInfo: null,
};

const MAIN_STATS = [2, 0, 3, 1, 5];
export const CRIT_RATE = 4;
export const ATK_RATE = 14;

/** Four pieces of one set and two of another, with a main stat for the ring. */
export function gearOf(anchorSet: number, ringStat: number, secondSet = 2): BuildGear[] {
  return [1, 2, 3, 4, 5, 6].map((slot) => {
    const setId = slot <= 4 ? anchorSet : secondSet;
    return {
      templateId: 400_000_000 + slot * 10_000_000 + setId,
      level: 15,
      setId,
      mainStat: { statId: MAIN_STATS[slot - 1] ?? ringStat, valueRaw: 1000 },
      substats: [0, 1, 2, 3].map((statId) => ({ statId, valueRaw: 10 })),
    };
  });
}

export function buildRow(changes: Partial<StoredUnitBuild> = {}): StoredUnitBuild {
  return {
    matchId: '1',
    playedAt: '2026-10-22T10:00:00.000Z',
    team: 'Bteam',
    side: 'opponent',
    player: 'p1',
    rating: null,
    ratingSource: null,
    templateId: 1001,
    name: null,
    level: 200,
    limitBreak: 3,
    sigil: 7,
    skillLevels: [9, 5, 4, 3, 1],
    journey: { strength: 1500, vitality: 1500, endurance: 1500, focus: 1500, protection: 1500 },
    potentials: [{ id: 20001, level: 5 }],
    equipment: gearOf(5, CRIT_RATE),
    ...changes,
  };
}

/** The build of such a row, as it is checked and counted. */
export function unitOf(changes: Partial<StoredUnitBuild> = {}): BuildUnit {
  return toBuildUnit(wireUnitOf(buildRow(changes)));
}

/** One row each from a number of players, every one in a match of its own. */
export function rowsFrom(
  players: number,
  changes: Partial<StoredUnitBuild> = {},
  prefix = 'p',
): StoredUnitBuild[] {
  return Array.from({ length: players }, (_, index) =>
    buildRow({ matchId: `${prefix}${index}`, player: `${prefix}${index}`, ...changes }),
  );
}

export const TOP = { rating: 3200, ratingSource: 'candidate' } as const;
