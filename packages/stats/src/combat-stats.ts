// Computes a unit's sheet stats from its character and its build, in one of five calculation modes.
import { floorDiv, MILLION, quantInt, quantRate } from './exact-arithmetic.ts';
import { BASE_STAT_KEYS, isBaseStat, RATE_TARGET } from './stat-keys.ts';
import type {
  BaseStat,
  BaseTriple,
  CalculationMode,
  CombatStatsInput,
  CombatStatsResult,
  SheetStat,
  StatBreakdown,
  TacticalAnalysis,
} from './types.ts';

/** How much of each source of ATK, HP and DEF a mode counts. */
interface SourceScales {
  /** Level growth up to level 200, favor, and the flat bonus of resonances. */
  stat: number;
  /** Level growth above level 200. */
  starLink: number;
  /** Journey points. */
  stellar: number;
  /** Gear, sets and potentials. */
  equip: number;
  tactics: number;
}

interface ModeRules {
  scales: SourceScales;
  fixedLevel: number | null;
}

const FULL_SCALES: SourceScales = { stat: 1, starLink: 1, stellar: 1, equip: 1, tactics: 1 };

const FIXED_LEVEL = 200;

/** The window only asks for `ranked`. The input has no level, so a mode without a fixed one is computed at level 1. */
export const MODE_RULES: Readonly<Record<CalculationMode, ModeRules>> = {
  pve: { scales: FULL_SCALES, fixedLevel: null },
  ranked: {
    scales: { stat: 0.1, starLink: 0, stellar: 0.1, equip: 0.1, tactics: 0 },
    fixedLevel: FIXED_LEVEL,
  },
  strategy: {
    scales: { stat: 0.1, starLink: 0.05, stellar: 0.1, equip: 0.1, tactics: 0.05 },
    fixedLevel: null,
  },
  cosmo: { scales: { stat: 1, starLink: 0, stellar: 1, equip: 1, tactics: 1 }, fixedLevel: FIXED_LEVEL },
  flashpoint: { scales: FULL_SCALES, fixedLevel: FIXED_LEVEL },
};

/** Growth above this level belongs to Star Link. No mode goes above it yet. */
const STARLINK_LEVEL = 200;

/** What Star Link adds once a unit reaches each of these levels. The lowest level comes first, and jumps add up. */
export const starLinkJumps: readonly (BaseTriple & { level: number })[] = Array.from(
  { length: 15 },
  (_, row) => ({ level: 220 + 20 * row, atk: 80 + 20 * row, hp: 440 + 110 * row, def: 40 + 10 * row }),
);

/** The primary rate that one stage of the stellar sigil gives. */
const SIGIL_RATE_PER = 0.02;

/** Which stat a star passive raises. A passive of any other type acts in battle only. */
const PASSIVE_STAT_ROUTES: ReadonlyMap<string, { kind: 'rate' | 'flat'; stat: SheetStat }> = new Map([
  ['atk_rate', { kind: 'rate', stat: 'atk' }],
  ['hp_rate', { kind: 'rate', stat: 'hp' }],
  ['def_rate', { kind: 'rate', stat: 'def' }],
  ['crit_rate', { kind: 'flat', stat: 'crit_rate' }],
  ['crit_dmg', { kind: 'flat', stat: 'crit_dmg' }],
]);

export const ZERO_TRIPLE: Readonly<BaseTriple> = { atk: 0, hp: 0, def: 0 };

/** Everything that makes up one stat, unscaled. */
interface Sources {
  base: number;
  perLevel: number;
  /** Levels gained up to `STARLINK_LEVEL`, and levels beyond it. */
  ordinary: number;
  beyond: number;
  /** What the Star Link jumps up to the unit's level add. */
  jumps: number;
  archive: number;
  primary: number;
  reso: number;
  /** Before the primary rate. */
  resoFlat: number;
  favor: number;
  equip: number;
  ta: number;
  passive: number;
}

export function computeCombatStats(input: CombatStatsInput): CombatStatsResult {
  const { scales } = MODE_RULES[input.mode];
  const sourcesOf = unitSources(input);
  const result: CombatStatsResult = {
    values: {},
    rateBase: { ...ZERO_TRIPLE },
    ratedBase: {},
    rateTotals: { ...ZERO_TRIPLE },
    flat: {},
    breakdown: {},
    modeRateBase: { ...ZERO_TRIPLE },
    modeRatedBase: {},
    modeFlat: {},
    modeBreakdown: {},
  };
  for (const key of Object.keys(input.stats)) {
    // Accuracy stands on no sheet.
    if (key === 'acc') continue;
    const stat = key as SheetStat;
    const sources = sourcesOf(stat);
    const ownScales = isBaseStat(stat) ? scales : FULL_SCALES;
    const full = breakdownOf(sources, FULL_SCALES);
    const scaled = breakdownOf(sources, ownScales);
    result.breakdown[stat] = full;
    result.ratedBase[stat] = rated(full);
    result.flat[stat] = flatOf(full);
    result.modeBreakdown[stat] = scaled;
    result.modeRatedBase[stat] = rated(scaled);
    result.modeFlat[stat] = flatOf(scaled);
    if (isBaseStat(stat)) {
      result.rateBase[stat] = coreOf(full);
      result.rateTotals[stat] = full.primary + full.reso;
      result.modeRateBase[stat] = coreOf(scaled);
    }
    const isWhole = isBaseStat(stat) || stat === 'spd';
    result.values[stat] = isWhole ? exactValue(sources, ownScales) : capped(stat, rated(full) + flatOf(full));
  }
  return result;
}

/** Adds up the unit's sources once. The function that it returns gives those of a single stat. */
function unitSources(input: CombatStatsInput): (stat: SheetStat) => Sources {
  const level = MODE_RULES[input.mode].fixedLevel ?? 1;
  const favor = new Map<string, number>();
  for (const step of input.favorStatsPerLevel ?? []) {
    if (step.level > input.favor) continue;
    for (const { type, value } of step.stats) add(favor, type, value);
  }

  const common = input.sigils * SIGIL_RATE_PER + input.facility / 100;
  const primary = new Map<string, number>(BASE_STAT_KEYS.map((stat) => [stat, common]));
  const passive = new Map<string, number>();
  const stars = input.passiveStatsByStar ?? [];
  for (const { type, value } of stars[Math.min(Math.max(input.stars, 0), stars.length - 1)] ?? []) {
    const route = PASSIVE_STAT_ROUTES.get(type);
    if (route) add(route.kind === 'rate' ? primary : passive, route.stat, value / 10_000);
  }
  for (const stat of BASE_STAT_KEYS) add(primary, stat, input.extraRate?.[stat] ?? 0);

  const reso = new Map<string, number>();
  const resoFlat = new Map<string, number>();
  for (const { unlockLevel = 0, stats } of input.resonances ?? []) {
    if (level < unlockLevel) continue;
    for (const { type, value } of stats) {
      const target = RATE_TARGET.get(type);
      if (target) add(reso, target, value);
      else add(resoFlat, type, value);
    }
  }

  const tactics = tacticalAnalysisBonus(input.ta, input.element, input.characterClass);
  return (stat) => ({
    base: input.stats[stat] ?? 0,
    perLevel: input.perLevel[stat] ?? 0,
    ordinary: Math.min(level, STARLINK_LEVEL) - 1,
    beyond: Math.max(level - STARLINK_LEVEL, 0),
    jumps: starLinkJumpBonus(stat, level),
    archive: isBaseStat(stat) ? (input.extraBase?.[stat] ?? 0) : 0,
    primary: primary.get(stat) ?? 0,
    reso: reso.get(stat) ?? 0,
    resoFlat: resoFlat.get(stat) ?? 0,
    favor: favor.get(stat) ?? 0,
    equip: input.extraFlat?.[stat] ?? 0,
    ta: isBaseStat(stat) ? tactics[stat] : 0,
    passive: passive.get(stat) ?? 0,
  });
}

function add(sums: Map<string, number>, key: string, value: number): void {
  sums.set(key, (sums.get(key) ?? 0) + value);
}

function breakdownOf(sources: Sources, scales: SourceScales): StatBreakdown {
  return {
    base: sources.base,
    level:
      sources.perLevel * sources.ordinary * scales.stat +
      (sources.perLevel * sources.beyond + sources.jumps) * scales.starLink,
    archive: sources.archive * scales.stellar,
    primary: sources.primary,
    reso: sources.reso,
    resoFlat: sources.resoFlat * (1 + sources.primary) * scales.stat,
    favor: sources.favor * scales.stat,
    equip: sources.equip * scales.equip,
    ta: sources.ta * scales.tactics,
    passive: sources.passive,
  };
}

/** What the rates multiply. */
function coreOf({ base, level, archive }: StatBreakdown): number {
  return base + level + archive;
}

function rated(breakdown: StatBreakdown): number {
  return coreOf(breakdown) * (1 + breakdown.primary) * (1 + breakdown.reso);
}

function flatOf({ resoFlat, favor, equip, ta, passive }: StatBreakdown): number {
  return resoFlat + favor + equip + ta + passive;
}

/**
 * The whole-number value as the game computes it, rounded down only once, at the end. Passives are missing in the sum:
 * they add points only to stats that are no whole numbers.
 */
function exactValue(sources: Sources, scales: SourceScales): number {
  const perLevel = quantInt(sources.perLevel);
  const growth = perLevel * BigInt(sources.ordinary);
  const starLink = perLevel * BigInt(sources.beyond) + quantInt(sources.jumps);
  const core =
    quantInt(sources.base) * 20n +
    growth * twentieths(scales.stat) +
    starLink * twentieths(scales.starLink) +
    quantInt(sources.archive) * twentieths(scales.stellar);
  const flat =
    quantInt(sources.favor) * twentieths(scales.stat) +
    quantInt(sources.equip) * twentieths(scales.equip) +
    quantInt(sources.ta) * twentieths(scales.tactics);
  const primary = MILLION + quantRate(sources.primary);
  const reso = MILLION + quantRate(sources.reso);
  const resoFlat = quantInt(sources.resoFlat) * twentieths(scales.stat);
  const total = core * primary * reso + resoFlat * primary * MILLION + flat * MILLION * MILLION;
  return Number(floorDiv(total, 20n * MILLION * MILLION));
}

/** A scale in twentieths: every scale above is a whole number of them. */
function twentieths(scale: number): bigint {
  return BigInt(Math.round(scale * 20));
}

function capped(stat: SheetStat, value: number): number {
  if (stat === 'crit_rate') return Math.min(1, Math.max(0, value));
  if (stat === 'crit_dmg') return Math.min(3, Math.max(0, value));
  return value;
}

/** Everything that Tactical Analysis adds for a unit's element and class. */
export function tacticalAnalysisBonus(
  ta: TacticalAnalysis,
  element: string | undefined,
  characterClass: string | undefined,
): BaseTriple {
  const parts = [ta.champion, ta.arcana, entryOf(ta.elements, element), entryOf(ta.classes, characterClass)];
  const sum = (stat: BaseStat) => parts.reduce((total, part) => total + part[stat], 0);
  return { atk: sum('atk'), hp: sum('hp'), def: sum('def') };
}

function entryOf(table: Record<string, BaseTriple>, key: string | undefined): BaseTriple {
  return key !== undefined && Object.hasOwn(table, key) ? table[key]! : ZERO_TRIPLE;
}

/** What the Star Link jumps up to a level add to a stat. */
export function starLinkJumpBonus(stat: string, level: number): number {
  if (!isBaseStat(stat)) return 0;
  let total = 0;
  for (const jump of starLinkJumps) {
    if (jump.level > level) break;
    total += jump[stat];
  }
  return total;
}

/** Whether players fight players in a mode. */
export function isPvpMode(mode: CalculationMode): boolean {
  return mode === 'ranked' || mode === 'strategy';
}
