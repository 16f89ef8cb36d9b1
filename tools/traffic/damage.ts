// Calculates the damage of a hit in the same steps as the server, and makes the record in which the server shows these
// steps.
import type { Rng } from '../../src/main/fixture/rng.ts';
import type { Element } from '../gamedata/world.ts';
import type { Value } from './encode.ts';
import {
  accuracyOf,
  attackOf,
  BUFF,
  CERTAIN,
  carries,
  critDmgOf,
  critOf,
  defenceOf,
  type Fighter,
  paceOf,
} from './fighter.ts';
import type { HitOutcome } from './types.ts';

/** The damage of a hit before bonuses and defence: the attack `base` times `scale`, plus what other stats add. */
export interface Force {
  base: number;
  scale: number;
  others: number;
}

interface Strike {
  damage: number;
  context: Value;
}

/** The element that each element is strong against. */
const BEATS: Record<Element, Element> = {
  sun: 'moon',
  moon: 'star',
  star: 'sun',
  order: 'chaos',
  chaos: 'order',
};

/** The chance to hit. The 1 is there because a roll equal to the difference still hits. */
function hitChance(attacker: Fighter, target: Fighter): number {
  return Math.min(CERTAIN, Math.max(0, accuracyOf(attacker) - target.evasion + 1));
}

/** Rolls how a skill meets one target. All of its hits on that target share the outcome. */
export function rollOutcome(attacker: Fighter, target: Fighter, random: Rng): HitOutcome {
  if (random.int(0, CERTAIN - 1) >= hitChance(attacker, target)) return 'Evade';
  const critical = Math.min(critOf(attacker), CERTAIN) - target.critResist;
  return random.int(0, CERTAIN - 1) < critical ? 'CriticalHit' : 'NormalHit';
}

/** The force of a skill that deals the given parts of the attacker's stats. */
export function forceOf(attacker: Fighter, parts: { atk: number; def: number; spd: number }): Force {
  const others = defenceOf(attacker) * parts.def + paceOf(attacker) * parts.spd;
  return { base: attackOf(attacker), scale: parts.atk, others };
}

/**
 * `defConstant` is 300 in ranked play and 3000 against bosses; `pressure` grows when a fight goes on for too long.
 * `attacker` is null for a hit that no unit deals.
 */
export function strike(
  attacker: Fighter | null,
  target: Fighter,
  { base, scale, others }: Force,
  outcome: HitOutcome,
  defConstant: number,
  pressure: number,
  random: Rng,
): Strike {
  const subtotal = base * scale + others;

  const advantage = attacker !== null && BEATS[attacker.element] === target.element;
  const weakness = attacker !== null && BEATS[target.element] === attacker.element;
  const element = advantage ? 0.05 : weakness ? -0.05 : 0;
  const genericUp =
    pressure +
    (attacker !== null && carries(attacker, BUFF.dmgUp) ? 0.15 : 0) +
    (carries(target, BUFF.dmgTakenUp) ? 0.15 : 0);
  // The game's COUNTER bonus: the attacker uses the slot that the target used last.
  const counterSlot = attacker !== null && attacker.lastSlot > 0 && attacker.lastSlot === target.lastSlot;
  const critBonus = outcome === 'CriticalHit' && attacker !== null ? critDmgOf(attacker) / CERTAIN : 0;
  const upSum = element + genericUp + (counterSlot ? 0.1 : 0) + critBonus;

  const targetDef = defenceOf(target);
  const defRatio = targetDef / (targetDef + defConstant);
  const penetration = attacker?.penetration ?? 0;
  const defReduction = defRatio - defRatio * penetration;
  const genericDown = carries(target, BUFF.damageReduce) ? 0.2 : 0;
  const downSum = Math.min(0.5, genericDown + (outcome === 'Evade' ? 0.5 : 0));

  const afterDef = subtotal - defReduction * subtotal;
  const afterModifiers = afterDef + afterDef * (upSum - downSum);
  const roll = 0.95 + random.int(0, 1000) * 0.0001;

  const context = new Array<Value>(68);
  context[24] = base;
  context[25] = scale;
  context[26] = subtotal;
  context[29] = element;
  context[30] = advantage;
  context[32] = genericUp;
  context[33] = counterSlot;
  context[38] = critBonus;
  context[41] = upSum;
  context[42] = targetDef;
  context[44] = defRatio;
  context[45] = defReduction;
  context[46] = penetration;
  context[48] = genericDown;
  context[57] = downSum;
  context[58] = afterDef;
  context[59] = afterModifiers;
  context[61] = roll;
  context[66] = attacker === null ? CERTAIN : accuracyOf(attacker);
  context[67] = target.evasion;
  return { damage: Math.trunc(afterModifiers * roll), context };
}
