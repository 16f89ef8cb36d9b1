// The stats a Champion fights with, worked out from its build as the game does, at level 200 and with full resonance.
// Tests hold the application's own figures against these.
import { statCatalog } from '../gamedata/stats.ts';
import type { UnitClass } from '../gamedata/world.ts';
import type { Build } from './types.ts';

type Stats = Record<string, number>;

const { characters, favorStatsPerLevel, potentials, equipment } = statCatalog();

export interface Sheet {
  hp: number;
  atk: number;
  def: number;
  spd: number;
  /** This stat and the three after it are fractions. */
  critRate: number;
  critDmg: number;
  effRate: number;
  effResist: number;
}

/** The stats on gear by their stat id, and how much one raw point adds to each. */
const LINES: Record<number, [stat: string, worth: number]> = {
  0: ['hp', 1],
  1: ['spd', 1],
  2: ['atk', 1],
  3: ['def', 1],
  4: ['crit_rate', 1e-4],
  5: ['crit_dmg', 1e-4],
  6: ['eff_rate', 1e-4],
  7: ['eff_resist', 1e-4],
  12: ['hp_rate', 1e-4],
  14: ['atk_rate', 1e-4],
  15: ['def_rate', 1e-4],
};

/** What a Journey point is worth to each class: ATK, HP, DEF. */
const JOURNEY: Record<UnitClass, [number, number, number]> = {
  defender: [0.8, 1.1, 1.1],
  supporter: [0.8, 1.1, 1.1],
  striker: [1.1, 1, 0.9],
  ranger: [1.1, 1, 0.9],
  caster: [1.2, 0.9, 0.9],
  assassin: [1.2, 0.9, 0.9],
};

/**
 * Ranked play counts only a tenth of the points that level, Journey, resonance, affection and gear add to ATK, HP and
 * DEF. What they add in percent counts in full.
 */
export const rankedSheet = (build: Build) => sheetOf(build, 0.1);
export const raidSheet = (build: Build) => sheetOf(build, 1);

/** What a player has given a Champion by gear, potentials, Journey and stars. */
function addedTo(build: Build): Stats {
  const added: Stats = {};
  const add = (stat: string, value: number) => {
    added[stat] = (added[stat] ?? 0) + value;
  };
  for (const { main, subs } of build.gear) {
    for (const { statId, raw } of [main, ...subs]) add(LINES[statId]![0], raw * LINES[statId]![1]);
  }
  const pieces = Map.groupBy(build.gear, ({ templateId }) => equipment.items[templateId]!);
  for (const [id, { length }] of pieces) {
    const set = equipment.sets[id]!;
    for (const { stat, value } of set.stats) add(stat, value * Math.floor(length / set.needParts));
  }
  for (const { id, level } of build.potentials) {
    for (const [stat, value] of Object.entries(potentials[id]![level]!.stats)) add(stat, value);
  }
  // Of what the account adds, ranked play counts only the rates. To keep this simple, boss fights here do the same.
  add('hp_rate', build.account[12]! / 10_000);
  add('atk_rate', build.account[14]! / 10_000);
  add('def_rate', build.account[15]! / 10_000);
  add('eff_rate', build.journey[3]! * 0.0004);
  add('eff_resist', build.journey[4]! * 0.0004);
  const stars = characters[build.templateId]!.passiveStatsByStar[build.limitBreak]!;
  for (const { type, value } of stars) add(type, value / 10_000);
  return added;
}

/** Adds up what several steps give to each stat. */
function sumOf(steps: readonly { stats: readonly { type: string; value: number }[] }[]): Stats {
  const sum: Stats = {};
  for (const { type, value } of steps.flatMap(({ stats }) => stats)) sum[type] = (sum[type] ?? 0) + value;
  return sum;
}

function sheetOf(build: Build, share: number): Sheet {
  const character = characters[build.templateId]!;
  const added = addedTo(build);
  const favor = sumOf(favorStatsPerLevel.filter(({ level }) => level <= build.favor));
  const resonance = sumOf(character.resonances);

  const [forAtk, forHp, forDef] = JOURNEY[character.class];
  const [strength = 0, vitality = 0, endurance = 0] = build.journey;
  // `packages/stats/src/combat-stats.ts` has a name for each part of this sum.
  const grown = (stat: 'atk' | 'hp' | 'def', journey: number) => {
    const rate = 1 + build.sigil * 0.02 + (added[`${stat}_rate`] ?? 0);
    const core = character.stats[stat] + share * (character.statPerLevel[stat] * 199 + Math.floor(journey));
    const flat = share * ((resonance[stat] ?? 0) * rate + (favor[stat] ?? 0) + Math.trunc(added[stat] ?? 0));
    // 1e-7 is added because a result that should be a whole number can come out just below it.
    return Math.floor(core * rate * (1 + (resonance[`${stat}_rate`] ?? 0)) + flat + 1e-7);
  };
  const plain = (stat: keyof typeof character.stats) =>
    character.stats[stat] + (resonance[stat] ?? 0) + (added[stat] ?? 0);
  return {
    atk: grown('atk', strength * forAtk),
    hp: grown('hp', vitality * 6 * forHp),
    def: grown('def', endurance * 0.5 * forDef),
    spd: Math.floor(plain('spd')),
    critRate: Math.min(1, plain('crit_rate')),
    critDmg: Math.min(3, plain('crit_dmg')),
    effRate: plain('eff_rate'),
    effResist: plain('eff_resist'),
  };
}
