// Makes the stat catalog: what each Champion, potential and gear set adds to a unit's stats.
import { sha256Hex } from '@orvane/base';
import { tableDigest } from './document.ts';
import {
  accessories,
  boardPotentials,
  type Champion,
  champions,
  gear,
  gearSets,
  olderGear,
  type Potential,
  type SheetStat,
  trajectories,
  type UnitClass,
  uniquePotentials,
} from './world.ts';

type StatValue = { readonly type: string; readonly value: number };

type ClassStats = {
  readonly atk: number;
  readonly hp: number;
  readonly def: number;
  /** The rates that resonance raises: at steps 2 and 6, at steps 4 and 8, and at step 10. */
  readonly resonance: readonly [SheetStat, SheetStat, SheetStat];
  /** The stat that stars raise, and its values for 0 to 3 stars in hundredths of a percent. */
  readonly stars: readonly [type: string, ...values: number[]];
};

// biome-ignore format: one class a line reads as a table
const classStats: Readonly<Record<UnitClass, ClassStats>> = {
  striker: { atk: 240, hp: 1380, def: 15, resonance: ['atk_rate', 'crit_rate', 'crit_dmg'], stars: ['atk_rate', 500, 500, 1000, 1500] },
  ranger: { atk: 235, hp: 1320, def: 14, resonance: ['atk_rate', 'crit_rate', 'eff_rate'], stars: ['crit_rate', 0, 200, 400, 600] },
  caster: { atk: 250, hp: 1260, def: 12, resonance: ['atk_rate', 'eff_rate', 'crit_dmg'], stars: ['atk_rate', 0, 500, 1000, 1500] },
  assassin: { atk: 255, hp: 1200, def: 11, resonance: ['atk_rate', 'crit_rate', 'crit_dmg'], stars: ['crit_dmg', 0, 500, 1000, 2000] },
  supporter: { atk: 205, hp: 1500, def: 17, resonance: ['hp_rate', 'eff_resist', 'eff_rate'], stars: ['hp_rate', 500, 500, 1000, 1500] },
  defender: { atk: 180, hp: 1740, def: 24, resonance: ['def_rate', 'hp_rate', 'eff_resist'], stars: ['def_rate', 0, 500, 1000, 1500] },
};

const resonancesOf = ([early, middle, last]: ClassStats['resonance']) => {
  const steps: readonly (readonly StatValue[])[] = [
    [
      { type: 'atk', value: 100 },
      { type: 'hp', value: 720 },
    ],
    [{ type: early, value: 0.02 }],
    [
      { type: 'atk', value: 125 },
      { type: 'def', value: 50 },
    ],
    [{ type: middle, value: 0.03 }],
    [
      { type: 'hp', value: 900 },
      { type: 'def', value: 60 },
    ],
    [{ type: early, value: 0.04 }],
    [
      { type: 'atk', value: 175 },
      { type: 'hp', value: 1080 },
    ],
    [{ type: middle, value: 0.06 }],
    [
      { type: 'atk', value: 200 },
      { type: 'def', value: 70 },
    ],
    [{ type: last, value: last === 'crit_dmg' ? 0.18 : 0.1 }],
  ];
  return steps.map((stats, place) => ({ step: place + 1, unlockLevel: 20 * (place + 1), stats }));
};

const starsOf = ({ stars: [type, ...values] }: ClassStats, defender: boolean) =>
  values.map((value): readonly StatValue[] => [
    ...(value === 0 ? [] : [{ type, value }]),
    // The chance to guard, which matters only in battle.
    ...(defender && value > 0 ? [{ type: 'pre_def_rate', value: value / 5 }] : []),
  ]);

const characterOf = (champion: Champion) => {
  const own = classStats[champion.class];
  // Champions of the same class differ by a few points, so that they do not all have the same stats.
  const apart = (champion.id - 1001) % 7;
  const stats = {
    atk: own.atk + 2 * apart,
    hp: own.hp - 12 * apart,
    def: own.def + (apart % 3),
    spd: champion.speed,
    crit_rate: 0.05,
    crit_dmg: 0.5,
    eff_rate: 1,
    eff_resist: 0,
    acc: 1,
  };
  const grown = { hp: 60, atk: 10, def: 5 };
  const passiveStatsByStar = starsOf(own, champion.class === 'defender');
  return {
    class: champion.class,
    element: champion.element,
    stats,
    statPerLevel: champion.bloom ? { hp: 48, atk: 8, def: 4 } : grown,
    passiveStatsByStar,
    resonances: resonancesOf(own.resonance),
    bloom: champion.bloom
      ? {
          stats: { ...stats, atk: stats.atk + 30, hp: stats.hp + 180, def: stats.def + 3 },
          statPerLevel: grown,
          passiveStatsByStar,
        }
      : undefined,
  };
};

const favorStatsPerLevel = Array.from({ length: 59 }, (_, place) => {
  const level = place + 2;
  const [atk, hp, def] = level <= 10 ? [10, 60, 6] : level <= 30 ? [8, 48, 5] : [5, 30, 3];
  return {
    level,
    stats: [
      { type: 'atk', value: atk },
      { type: 'hp', value: hp },
      { type: 'def', value: def },
    ],
  };
});

export const potentials: readonly Potential[] = [...boardPotentials, ...uniquePotentials, ...trajectories];

/** What a potential adds at a level, rounded as in the game. */
export const potentialStats = ({ perLevel }: Potential, level: number): Readonly<Record<string, number>> =>
  Object.fromEntries(
    Object.entries(perLevel).map(([stat, value]) => [
      stat,
      Math.round(value * level * 1_000_000) / 1_000_000,
    ]),
  );

const potentialLevels = (potential: Potential) =>
  Object.fromEntries(
    Array.from({ length: potential.levels }, (_, place) => [
      place + 1,
      {
        stats: potentialStats(potential, place + 1),
        combatEffects: potential.combat,
        excludedTypes: potential.combat ? ['NST_RATE_DAMAGE_UP'] : [],
        unsupportedTypes: potential.unsupported,
      },
    ]),
  );

/** Every piece of gear. A piece with an older and a newer id is listed under both. */
export const allGear = [...olderGear, ...accessories, ...gear];

export const statCatalog = () => {
  const content = {
    version: 1,
    sourceHashes: {
      'tables/champions.json': tableDigest(champions),
      'tables/gear.json': tableDigest(allGear),
      'tables/gear-sets.json': tableDigest(gearSets),
      'tables/potentials.json': tableDigest(potentials),
    },
    characters: Object.fromEntries(champions.map((champion) => [champion.id, characterOf(champion)])),
    favorStatsPerLevel,
    potentials: Object.fromEntries(potentials.map((potential) => [potential.id, potentialLevels(potential)])),
    equipment: {
      items: Object.fromEntries(allGear.map(({ id, set }) => [id, set])),
      sets: Object.fromEntries(
        gearSets.map(({ id, pieces, bonus }) => [id, { needParts: pieces, stats: bonus }]),
      ),
    },
  };
  const { version, ...rest } = content;
  return { version, revision: sha256Hex(JSON.stringify(content)).slice(0, 16), ...rest };
};
