// A unit's chances, such as that of a critical hit, and how the roll against a target came out.
import type { BoardChances, ForcedRoll, TargetFold } from '@orvane/shared';
import { t } from '../kit/messages.tsx';
import type { TipContent } from '../kit/tips.ts';
import { bp, CERTAIN } from './figures.ts';
import type { BattleNames } from './names.ts';

/**
 * The crit chance and the pair of effect hit and resist are told for each unit. The others appear
 * only if they differ from the plain case: above 0, or for accuracy anything but `CERTAIN`,
 * whether lower or higher.
 */
export function chanceFacts(chances: BoardChances): string[] {
  const { crit, critResist, accuracy, evasion, guard, guardIgnore, counterattack, dualAttack } = chances;
  const facts = [
    t('battle.chance.crit', { rate: bp(crit) }),
    critResist > 0 && t('battle.chance.critResist', { rate: bp(critResist) }),
    accuracy !== CERTAIN && t('battle.chance.accuracy', { rate: bp(accuracy) }),
    evasion > 0 && t('battle.chance.evasion', { rate: bp(evasion) }),
    guard > 0 && t('battle.chance.guard', { rate: bp(guard) }),
    guardIgnore > 0 && t('battle.chance.guardIgnore', { rate: bp(guardIgnore) }),
    counterattack > 0 && t('battle.chance.counterattack', { rate: bp(counterattack) }),
    dualAttack > 0 && t('battle.chance.dualAttack', { rate: bp(dualAttack) }),
    t('battle.chance.effect', { hit: bp(chances.effectHit), resist: bp(chances.effectResist) }),
  ];
  return facts.filter((fact) => fact !== false);
}

/** How a roll came out. `roll` is null for damage that is not rolled, as at a turn's start, or if it was not read. */
type Roll = NonNullable<TargetFold['roll']>;

/** For each outcome, the effects that can force it. */
const DECIDED_BY: Partial<Record<Roll, readonly ForcedRoll['kind'][]>> = {
  crit: ['crit'],
  graze: ['evade'],
  normal: ['hit', 'noCrit'],
};

/**
 * An effect in `forced` is not enough by itself; its kind must fit the outcome. A normal hit with
 * `hit` forced gives true, a crit with only `hit` forced gives false. Outcomes without an entry in
 * `DECIDED_BY`, such as `mixed` and `immune`, give false, as does a missing roll.
 */
export function forcedOutcome({ roll, forced }: TargetFold): boolean {
  const kinds = roll === null ? undefined : DECIDED_BY[roll];
  return kinds !== undefined && forced.some(({ kind }) => kinds.includes(kind));
}

/**
 * The kind is part of the message key, so each kind needs its own message.
 */
function forcedText({ kind, buffId, unitId }: ForcedRoll, names: BattleNames): string {
  return t(`battle.forced.${kind}`, { buff: names.buffName(buffId), unit: names.unitName(unitId) });
}

/**
 * Grazing is what the hit chance leaves: 1,500 below `CERTAIN` gives a graze chance of 1,500. A
 * hit chance at or above `CERTAIN` would give zero or less, so it gets words and no number.
 */
function grazeFact(hitChance: number | null): string {
  if (hitChance === null) return t('battle.roll.grazeUnknown');
  const chance = CERTAIN - hitChance;
  return chance > 0 ? t('battle.roll.grazeChance', { chance: bp(chance) }) : t('battle.roll.noGraze');
}

function critFact(critChance: number | null): string {
  if (critChance === null) return t('battle.roll.critUnknown');
  return t('battle.roll.critChance', { chance: bp(critChance) });
}

/**
 * An immune target gets neither chance, and a graze gets no crit chance. Forced effects are listed
 * whatever the outcome.
 */
export function rollTip(target: TargetFold, names: BattleNames): TipContent {
  const { roll, hits, hitChance, critChance, forced } = target;
  if (roll === null) return {};
  return {
    title: t(`battle.roll.${roll}.title`),
    meta: [
      roll !== 'immune' && grazeFact(hitChance),
      roll !== 'immune' && roll !== 'graze' && critFact(critChance),
      ...forced.map((entry) => forcedText(entry, names)),
      hits > 1 && t('battle.roll.oneForAll', { n: hits }),
    ],
    body: roll === 'graze' || roll === 'mixed' ? t(`battle.roll.${roll}.tip`) : null,
  };
}
