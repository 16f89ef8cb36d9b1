// What one skill hit deals, over the game's damage rolls. The damage comes from whole-number arithmetic, since doubles
// make some hits one point too low. The breakdown beside it is in doubles, and no damage is derived from it.
import { floorDiv, MILLION, quantInt, quantRate } from './exact-arithmetic.ts';
import { BASE_STAT_KEYS } from './stat-keys.ts';
import type { BaseStat, DamageFactor } from './types.ts';

/** Damage at the middle, the lowest and the highest roll. */
interface DamageBand {
  mid: number;
  min: number;
  max: number;
}

type AttackStat = keyof DamageFactor;

/** A hit that follows the main one. Its other fields are carried into its result. */
export interface ChainHit {
  /** "NST_ATK", "NST_HP", "NST_DEF" or "NST_SPD". */
  statType?: string;
  /** In units of 1/10000 of the stat. */
  rate?: number;
  /** Points that no defense lowers; above 0 they take the place of the stat. */
  trueDamage?: number;
  instances?: number;
  /** In units of 1/10000; 0 is certain. */
  chance?: number;
  [other: string]: unknown;
}

interface ChainResult extends ChainHit {
  amount: number;
  perHit: DamageBand;
  band: DamageBand;
  instances: number;
  expected: number;
  isTrue: boolean;
  stat?: number;
  dmgUp: number;
  /** The part of `dmgUp` that the skill's level gives, if any. */
  levelBonus?: number;
  defReduction: number;
  /** The damage before the target's DEF lowers it. */
  snapshot?: number;
  share: number;
}

/** Stats and DEF in points, skill factors in units of 1/10000, everything else as fractions. */
export interface DamageInput {
  atk: number;
  hp: number;
  def: number;
  spd: number;
  atkMult?: number;
  hpMult?: number;
  defMult?: number;
  spdMult?: number;
  critRate: number;
  critDamage: number;
  extraCritRate?: number;
  extraCritDamage?: number;
  damageFactor?: DamageFactor;
  hitCount?: number;
  skillLevelDmgBonus: number;
  isCounter?: boolean;
  attackerElement?: string;
  targetElement?: string;
  extraDamageUp?: number;
  extraDamageDown?: number;
  boost?: number;
  targetDef: number;
  targetDefMult?: number;
  defConst?: number;
  defPen?: number;
  /** The part of the damage that others take for the target. */
  targetDamageShare?: number;
  targetBroken?: boolean;
  targetCritEvade?: number;
  targetCritDmgReduce?: number;
  chainDamageUp?: number;
  chainDamageShare?: number;
  chainHits?: readonly ChainHit[];
}

interface DamagePart {
  key: BaseStat;
  stat: number;
  mult: number;
  factor: number;
  part: number;
}

interface DamageBreakdown {
  parts: DamagePart[];
  rawStat: number;
  speedMult: number;
  speedStat: number;
  hitCount: number;
  rawDamage: number;
  targetDef: number;
  defPen: number;
  defReduction: number;
  postDef: number;
  damageUp: number;
  damageDown: number;
  critDamage: number;
  critDmgReduce: number;
  critEvade: number;
  boost: number;
  skillLevelDmgBonus: number;
  broken: number;
  evadedReduce: number;
  damageShare: number;
}

interface DamageResult {
  hasDamage: boolean;
  nonCrit: DamageBand;
  crit: DamageBand;
  evaded: DamageBand;
  critRate: number;
  defReduction: number;
  damageUp: number;
  chains: ChainResult[];
  breakdown: DamageBreakdown;
}

const DAMAGE_CONST = 1.85;
const DAMAGE_CONST_BP = 18_500n;
export const DEF_CONST_PVP = 300;
export const DEF_CONST_PVE = 3000;
/** One of a thousand rolls scales the damage, from 0.95 of it to just below 1.05. */
const LOWEST_ROLL = 9_500n;
const HIGHEST_ROLL = 10_499n;
const ROLL_UNIT = 10_000n;
const DAMAGE_REDUCE_CAP = 0.5;
const EVADED_REDUCE = 0.5;
const CRIT_RATE_CAP = 1;
const CRIT_DAMAGE_CAP = 3;
const BROKEN_DAMAGE_TAKEN = 0.15;
const BOOST_CAP = 0.05;
const COUNTER_BONUS = 0.1;
const ELEMENT_BONUS = 0.05;
const RATE_UNIT = 10_000;
/** Whole-number products are divided by these to give a speed bonus, the damage of a hit, and that of a chain hit. */
const SPEED_SCALE = 10n ** 12n;
const HIT_SCALE = 10n ** 26n;
const SNAPSHOT_SCALE = 10n ** 20n;

const CHAIN_STATS: ReadonlyMap<string | undefined, AttackStat> = new Map([
  ['NST_ATK', 'atk'],
  ['NST_HP', 'hp'],
  ['NST_DEF', 'def'],
  ['NST_SPD', 'spd'],
]);

/** Each element with the one that it beats. */
const ADVANTAGE: ReadonlyMap<string, string> = new Map([
  ['sun', 'star'],
  ['moon', 'sun'],
  ['star', 'moon'],
  ['order', 'chaos'],
  ['chaos', 'order'],
]);

/** What the elements add to the damage. Two that beat each other give the advantage to the attacker. */
export function attributeModifier(attacker: string | undefined, target: string | undefined): number {
  if (attacker === undefined || target === undefined) return 0;
  if (ADVANTAGE.get(attacker) === target) return ELEMENT_BONUS;
  return ADVANTAGE.get(target) === attacker ? -ELEMENT_BONUS : 0;
}

/** What the steps below share of the input: absent fields at their neutral value, bounded ones within their bounds. */
type Settled = ReturnType<typeof settle>;

function settle(input: DamageInput) {
  const { hitCount = 1, defConst = DEF_CONST_PVE } = input;
  return {
    stats: { atk: input.atk, hp: input.hp, def: input.def, spd: input.spd },
    mults: {
      atk: input.atkMult ?? 1,
      hp: input.hpMult ?? 1,
      def: input.defMult ?? 1,
      spd: input.spdMult ?? 1,
    },
    factor: input.damageFactor ?? { atk: 0, hp: 0, def: 0, spd: 0 },
    hitCount: Number.isFinite(hitCount) && hitCount > 0 ? hitCount : 1,
    levelBonus: input.skillLevelDmgBonus,
    boost: clamp(input.boost ?? 0, BOOST_CAP),
    targetDef: input.targetDef,
    targetDefMult: input.targetDefMult ?? 1,
    // `exactDefense` cuts off fractions, so a constant below 1 would become 0.
    defConst: Number.isFinite(defConst) && defConst >= 1 ? defConst : DEF_CONST_PVE,
    defPen: clamp(input.defPen ?? 0),
    share: clamp(input.targetDamageShare ?? 0),
    chainShare: clamp(input.chainDamageShare ?? 0),
    chainDamageUp: input.chainDamageUp ?? 0,
  };
}

function clamp(value: number, highest = 1): number {
  return Math.min(highest, Math.max(0, value));
}

/** Computes a hit with all its circumstances. The window uses only plain hits so far, to value gear. */
export function computeDamage(input: DamageInput): DamageResult {
  const settled = settle(input);
  const { stats, mults, factor, hitCount, levelBonus, boost, defPen, share } = settled;

  // Speed deals no damage by itself: it scales the damage of the other stats.
  const parts = BASE_STAT_KEYS.filter((key) => factor[key] > 0).map((key): DamagePart => {
    const stat = stats[key] * mults[key];
    const rate = factor[key] / RATE_UNIT;
    return { key, stat, mult: mults[key], factor: rate, part: stat * rate };
  });
  const speedStat = stats.spd * mults.spd;
  const speedMult = factor.spd > 0 ? 1 + (factor.spd / RATE_UNIT) * (speedStat * 0.01) : 1;
  const rawStat = parts.reduce((sum, { part }) => sum + part, 0) * speedMult;
  const rawDamage = (rawStat * DAMAGE_CONST) / hitCount;
  const targetDef = Math.max(0, settled.targetDef * settled.targetDefMult);
  const fullDefReduction = targetDef / (targetDef + settled.defConst);
  const defReduction = fullDefReduction * (1 - defPen);

  const modifiers = modifiersOf(input, settled);
  const { damageUp, damageDown, normal, evadedReduce, critRate, critDamage } = modifiers;
  const damage = exactHit(settled);
  return {
    hasDamage: rawStat > 0,
    nonCrit: bandOf(damage(normal)),
    crit: bandOf(damage(normal + critDamage)),
    evaded: bandOf(damage(1 - evadedReduce + damageUp)),
    critRate,
    defReduction,
    damageUp,
    chains: (input.chainHits ?? []).map((hit) => chainResult(hit, settled, fullDefReduction)),
    breakdown: {
      parts,
      rawStat,
      speedMult,
      speedStat,
      hitCount,
      rawDamage,
      targetDef,
      defPen,
      defReduction,
      postDef: rawDamage * (1 - share) * (1 - defReduction),
      damageUp,
      damageDown,
      critDamage,
      critDmgReduce: modifiers.critDmgReduce,
      critEvade: modifiers.critEvade,
      boost,
      skillLevelDmgBonus: levelBonus,
      broken: modifiers.broken,
      evadedReduce,
      damageShare: share,
    },
  };
}

/** What makes a hit stronger or weaker besides the stats and DEF. */
function modifiersOf(input: DamageInput, { boost, levelBonus }: Settled) {
  const broken = input.targetBroken ? BROKEN_DAMAGE_TAKEN : 0;
  const damageUp =
    attributeModifier(input.attackerElement, input.targetElement) +
    (input.isCounter ? COUNTER_BONUS : 0) +
    (input.extraDamageUp ?? 0) +
    boost +
    levelBonus;
  // Without a lower bound: a broken target takes more than the full damage.
  const reduction = (input.extraDamageDown ?? 0) - broken;
  const damageDown = Math.min(DAMAGE_REDUCE_CAP, reduction);
  const evadedReduce = Math.min(DAMAGE_REDUCE_CAP, reduction + EVADED_REDUCE);
  const critEvade = input.targetCritEvade ?? 0;
  const critDmgReduce = input.targetCritDmgReduce ?? 0;
  // Capped first, so that a surplus above the cap does not make up for the target's own reduction.
  const critRate = Math.max(0, clamp(input.critRate + (input.extraCritRate ?? 0), CRIT_RATE_CAP) - critEvade);
  const critDamage = Math.max(
    0,
    clamp(input.critDamage + (input.extraCritDamage ?? 0), CRIT_DAMAGE_CAP) - critDmgReduce,
  );
  return {
    broken,
    damageUp,
    damageDown,
    normal: 1 + damageUp - damageDown,
    evadedReduce,
    critEvade,
    critDmgReduce,
    critRate,
    critDamage,
  };
}

/** A damage as a fraction, before the roll. A hit that lands deals at least 1. */
interface ExactDamage {
  dividend: bigint;
  divisor: bigint;
  lands: boolean;
}

/** The exact damage of the main hit, by its modifier. */
function exactHit(settled: Settled): (modifier: number) => ExactDamage {
  const { stats, mults, factor } = settled;
  let stat = 0n;
  for (const key of BASE_STAT_KEYS) {
    if (factor[key] > 0) stat += quantInt(stats[key]) * quantRate(mults[key]) * quantInt(factor[key]);
  }
  const speed =
    factor.spd > 0
      ? SPEED_SCALE + quantInt(factor.spd) * quantInt(stats.spd) * quantRate(mults.spd)
      : SPEED_SCALE;
  const { def, constant } = exactDefense(settled);
  const keptByDefense = constant * MILLION + def * quantRate(settled.defPen);
  const defense = (def + constant) * MILLION;
  // A count below 0.5 would round to 0 hits.
  const hits = BigInt(Math.max(1, Math.round(settled.hitCount)));
  const dividend = stat * speed * DAMAGE_CONST_BP * keptByDefense * quantRate(1 - settled.share);
  const divisor = HIT_SCALE * SPEED_SCALE * hits * defense;
  return (modifier) => ({ dividend: dividend * quantRate(modifier), divisor, lands: stat > 0n });
}

/** The target's DEF and the DEF constant, in millionths of a point. */
function exactDefense({ targetDef, targetDefMult, defConst }: Settled): { def: bigint; constant: bigint } {
  const def = quantInt(targetDef) * quantRate(targetDefMult);
  return { def: def > 0n ? def : 0n, constant: quantInt(defConst) * MILLION };
}

function bandOf(damage: ExactDamage): DamageBand {
  const [low, high] = [damageAt(damage, LOWEST_ROLL), damageAt(damage, HIGHEST_ROLL)];
  // With a negative modifier, the highest roll gives the lowest damage.
  return { mid: damageAt(damage, ROLL_UNIT), min: Math.min(low, high), max: Math.max(low, high) };
}

function damageAt({ dividend, divisor, lands }: ExactDamage, roll: bigint): number {
  const damage = Number(floorDiv(dividend * roll, divisor * ROLL_UNIT));
  return lands ? Math.max(1, damage) : damage;
}

function chainResult(hit: ChainHit, settled: Settled, defReduction: number): ChainResult {
  const isTrue = (hit.trueDamage ?? 0) > 0;
  const { perHit, ...working } = isTrue ? trueHit(hit, settled) : statHit(hit, settled, defReduction);
  const instances = Math.max(1, Math.floor(hit.instances || 1));
  const band = {
    mid: perHit.mid * instances,
    min: perHit.min * instances,
    max: perHit.max * instances,
  };
  return {
    ...hit,
    amount: band.mid,
    perHit,
    band,
    instances,
    expected: band.mid * chanceEff(hit.chance ?? 0),
    isTrue,
    ...working,
    share: settled.chainShare,
  };
}

function trueHit(hit: ChainHit, { chainShare }: Settled) {
  const kept = quantInt(hit.trueDamage ?? 0) * quantRate(1 - chainShare);
  const damage = Math.max(1, Number(floorDiv(kept, MILLION)));
  return { perHit: { mid: damage, min: damage, max: damage }, dmgUp: 0, defReduction: 0 };
}

/** A chain hit takes its damage from a stat; DEF penetration does not help it. */
function statHit(hit: ChainHit, settled: Settled, defReduction: number) {
  const key = CHAIN_STATS.get(hit.statType);
  const stat = key ? quantInt(settled.stats[key]) : 0n;
  const mult = key ? quantRate(settled.mults[key]) : MILLION;
  const rate = quantInt(hit.rate ?? 0);
  const dmgUp = settled.chainDamageUp + settled.boost + settled.levelBonus;
  const snapshot = floorDiv(
    stat * mult * rate * (MILLION + quantRate(dmgUp)) * DAMAGE_CONST_BP,
    SNAPSHOT_SCALE,
  );
  const { def, constant } = exactDefense(settled);
  const damage = {
    dividend: snapshot * quantRate(1 - settled.chainShare) * constant,
    divisor: MILLION * (def + constant),
    lands: stat > 0n && rate > 0n,
  };
  return {
    perHit: bandOf(damage),
    stat: key ? settled.stats[key] * settled.mults[key] : 0,
    dmgUp,
    ...(settled.levelBonus > 0 && { levelBonus: settled.levelBonus }),
    defReduction,
    snapshot: Number(snapshot),
  };
}

/** The chance of a hit as a fraction. The game writes a certain hit as 0. */
function chanceEff(chance: number): number {
  return chance === 0 ? 1 : clamp(chance / RATE_UNIT);
}
