// A small stat catalog and stored units for tests. A unit has a sheet unless told otherwise.
import type { GearLine, StatLine, StoredUnitDetail } from '@orvane/store/types';
import type { StatCatalog, StatValue } from './types.ts';

/**
 * Turns a record into the catalog's list form, one entry per key in the record's order. Values
 * pass unchanged, so the caller picks the scale: 500 for a star passive, but 0.02 for a resonance.
 */
const gains = (values: Record<string, number>): StatValue[] =>
  Object.entries(values).map(([type, value]) => ({ type, value }));

/**
 * The three characters each spread their own copy of this, so a test that changes one catalog
 * leaves the next one as it was. Character 1002 overrides four of the values. `acc` is not among
 * the sheet stats in `STAT_KEYS`.
 */
const stats = {
  atk: 240,
  hp: 1380,
  def: 15,
  spd: 100,
  crit_rate: 0.05,
  crit_dmg: 0.5,
  eff_rate: 1,
  eff_resist: 0,
  acc: 1,
};
const statPerLevel = { hp: 60, atk: 10, def: 5 };

/**
 * Builds a new catalog on each call. The last resonance of character 1001, at index 9, is step 10
 * with unlock level 20 * 10 = 200, which matches the resonance and level that `storedUnit` gives
 * by default. The item table has to agree with the sets that `plainGear` names, such as item 11
 * with set 1 and item 24 with set 5.
 */
export const testCatalog = (): StatCatalog => ({
  version: 1,
  revision: '0123456789abcdef',
  sourceHashes: { 'a.json': '00' },
  characters: {
    1001: {
      class: 'striker',
      element: 'moon',
      stats: { ...stats },
      statPerLevel: { ...statPerLevel },
      passiveStatsByStar: [500, 500, 1000, 1500].map((value) => gains({ atk_rate: value })),
      resonances: [
        { atk: 100, hp: 720 },
        { atk_rate: 0.02 },
        { atk: 125, def: 50 },
        { crit_rate: 0.03 },
        { hp: 900, def: 60 },
        { atk_rate: 0.04 },
        { atk: 175, hp: 1080 },
        { crit_rate: 0.06 },
        { atk: 200, def: 70 },
        { crit_dmg: 0.18 },
      ].map((values, index) => ({ step: index + 1, unlockLevel: 20 * (index + 1), stats: gains(values) })),
    },
    1002: {
      class: 'defender',
      element: 'sun',
      stats: { ...stats, atk: 181, hp: 1741, def: 23, spd: 97 },
      statPerLevel: { ...statPerLevel },
      passiveStatsByStar: [[], gains({ def_rate: 700, pre_def_rate: 900 })],
      resonances: [{ step: 1, unlockLevel: 20, stats: gains({ hp_rate: 0.03, spd: 4 }) }],
    },
    1003: {
      class: 'caster',
      element: 'order',
      stats: { ...stats },
      statPerLevel: { ...statPerLevel },
      passiveStatsByStar: [[]],
      bloom: { stats: { ...stats }, statPerLevel: { ...statPerLevel }, passiveStatsByStar: [[]] },
    },
  },
  favorStatsPerLevel: Array.from({ length: 59 }, (_, index) => {
    // Index 0 is level 2 and index 58 is level 60. Level 1, the default of `storedUnit`, has no
    // row.
    const level = index + 2;
    if (level <= 10) return { level, stats: gains({ atk: 10, hp: 60, def: 6 }) };
    // Nine rows run up to level 10, 20 more up to level 30 and the last 30 up to level 60.
    // Together they hold 9 * 10 + 20 * 8 + 30 * 5 = 400 atk.
    const later = level <= 30 ? { atk: 8, hp: 48, def: 5 } : { atk: 5, hp: 30, def: 3 };
    return { level, stats: gains(later) };
  }),
  potentials: {
    20001: Object.fromEntries(
      [1, 2, 3, 4, 5].map((level) => [level, { stats: { atk_rate: level / 100 }, unsupportedTypes: [] }]),
    ),
    20002: { 1: { stats: { spd: 3, hp_rate: 0.025 }, combatEffects: true, unsupportedTypes: [] } },
    20003: { 1: { stats: {}, unsupportedTypes: ['NST_NV_RATE_TURN_SPEED'] } },
    20004: { 1: { stats: { luck: 1 }, unsupportedTypes: [] } },
  },
  equipment: {
    items: { 11: 1, 12: 1, 13: 1, 14: 1, 15: 5, 16: 5, 21: 5, 22: 5, 23: 5, 24: 5 },
    sets: {
      1: { needParts: 4, stats: [{ stat: 'spd', value: 18 }] },
      5: {
        needParts: 4,
        stats: [
          { stat: 'atk_rate', value: 0.25 },
          { stat: 'crit_dmg', value: 0.05 },
        ],
      },
    },
  },
});

/**
 * Sets just the ID and the raw value. With `stat` and `value` left null, the ID alone tells which
 * stat the line is for. Null arguments give an incomplete line.
 */
export const statLine = (statId: number | null, valueRaw: number | null): StatLine => ({
  statId,
  stat: null,
  value: null,
  valueRaw,
});

/** A piece whose main stat adds nothing. */
export const gear = (slot: string, templateId: number, setId: number, ...substats: StatLine[]): GearLine => ({
  slot,
  templateId,
  name: null,
  level: 15,
  setId,
  mainStat: statLine(2, 0),
  substats,
});

/** Six pieces, three of a set each, so that no set is complete. */
export const plainGear = (): GearLine[] => [
  gear('Weapon', 11, 1),
  gear('Gloves', 12, 1),
  gear('Armor', 13, 1),
  gear('Shoes', 24, 5),
  gear('Necklace', 15, 5),
  gear('Ring', 16, 5),
];

/** The account vector with some of its entries set. */
export const vector = (entries: Record<number, number> = {}, length = 93): number[] =>
  Array.from({ length }, (_, index) => entries[index] ?? 0);

/** Unit 1001 with everything at its lowest. */
export const storedUnit = (changes: Partial<StoredUnitDetail> = {}): StoredUnitDetail => ({
  templateId: 1001,
  name: null,
  level: 200,
  levelObserved: true,
  limitBreak: 0,
  sigil: 0,
  fielded: true,
  bannedInDraft: false,
  resonance: 10,
  favor: 1,
  skillLevels: [1, 1, 1, 1, 1],
  journey: { strength: 0, vitality: 0, endurance: 0, focus: 0, protection: 0 },
  equipment: plainGear(),
  potentials: [],
  isLeader: null,
  statVector: vector(),
  ...changes,
});
