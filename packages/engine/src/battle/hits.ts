// Reads hits and heals: what a hit's damage took from its target, and whether the terms of the damage add up.
import { at, type Decoded, orderedValues } from '@orvane/capture';
import { addIssue } from '../decoded-values.ts';
import { CERTAIN } from './constants.ts';
import { addIssueOn, numberOf, numberOrNull, type ReadingContext, readUnitState } from './snapshots.ts';
import type {
  DamageBreakdown,
  DamageSplit,
  HealRecord,
  HitRecord,
  Label,
  SharedDamage,
  TeamSnapshot,
  UnitState,
} from './types.ts';

/** The buff that prevents damage. */
const BUFF_DAMAGE_BREAK = 1045;
/** The extra damage when the attacker uses the skill slot that the target used last. */
const COUNTER_SLOT_BONUS = 0.1;
/** The extra damage when the attacker's element is strong against the target's. */
const ELEMENT_BONUS = 0.05;
/** How much less damage a graze does. A graze and the general reductions together never take more than this. */
const GRAZE_DOWN = 0.5;
/** A combat context with fewer fields than this is not read as a breakdown. */
const CONTEXT_REACH = 63;
/** The combat-context fields that hold doubles which a breakdown reads. */
const CONTEXT_DOUBLES: readonly number[] = [
  24, 25, 26, 29, 32, 36, 38, 41, 42, 44, 45, 46, 48, 57, 58, 59, 60, 61, 62,
];

const DEAD = 'NUPS_DIE';
const GRAZE = 'Evade';
const NON_FINITE: readonly Decoded[] = ['NaN', 'Infinity', '-Infinity'];

/** A unit as it was last seen, and so as it is before the next hit or heal. */
interface TrackedState {
  hp: number;
  barrier: number;
  damageBreak: boolean;
}

/** How often something was found, and the text of the first case. */
export interface Tally {
  count: number;
  first: string | null;
}

interface HitCounters {
  unexplained: number;
  shared: number;
  mismatches: number;
  defRatioOff: Tally;
  defReductionOff: Tally;
  nonFiniteContexts: Tally;
}

export interface HitContext extends ReadingContext {
  tracked: Map<number, TrackedState>;
  counters: HitCounters;
  /** K of the DEF ratio DEF / (DEF + K). */
  defConstant: number;
}

export function hitCounters(): HitCounters {
  const tally = (): Tally => ({ count: 0, first: null });
  return {
    unexplained: 0,
    shared: 0,
    mismatches: 0,
    defRatioOff: tally(),
    defReductionOff: tally(),
    nonFiniteContexts: tally(),
  };
}

function count(tally: Tally, text: string): void {
  tally.count += 1;
  tally.first ??= text;
}

// ---- The tracked states. ----

function track(unit: UnitState): TrackedState {
  const damageBreak = unit.buffs.some((buff) => buff.buffId === BUFF_DAMAGE_BREAK);
  return { hp: unit.hp, barrier: unit.barrier, damageBreak };
}

export function seed(tracked: Map<number, TrackedState>, boards: readonly TeamSnapshot[]): void {
  for (const board of boards) {
    for (const unit of board.units) tracked.set(unit.unitId, track(unit));
  }
}

/** Divides a hit's damage into HP lost, barrier absorbed and damage prevented. */
export function splitDamage(
  damage: number,
  before: TrackedState | undefined,
  after: UnitState,
): DamageSplit & { unexplained: boolean } {
  if (before === undefined) {
    // Without an earlier state of the unit, only the damage is known.
    return { hpLost: 0, absorbed: 0, prevented: 0, preventedBy: null, unexplained: false };
  }
  const hpLost = Math.max(0, before.hp - after.hp);
  const absorbed = Math.max(0, before.barrier - after.barrier);
  const prevented = Math.max(0, damage - hpLost - absorbed);
  const preventedBy = prevented === 0 ? null : preventionOf(before, after);
  const unexplained = preventedBy === 'unknown' || hpLost + absorbed > damage;
  return { hpLost, absorbed, prevented, preventedBy, unexplained };
}

function preventionOf(before: TrackedState, after: UnitState) {
  if (after.hp === 0) return 'overkill';
  return before.damageBreak || track(after).damageBreak ? 'damage-break' : 'unknown';
}

// ---- Hits. ----

/** Reads the entries of a list. `lose` is called for each entry that cannot be read, with the reason. */
export function readAll<T>(
  records: readonly Decoded[],
  read: (record: Decoded) => T | null,
  lose: (index: number, reason: string) => void,
): T[] {
  const readings: T[] = [];
  records.forEach((record, index) => {
    const reading = read(record);
    if (reading !== null) readings.push(reading);
    else lose(index, record === null ? 'is null' : 'has no readable target state');
  });
  return readings;
}

/**
 * `rolled` is true for a skill's hits. Other hits, such as those at the start of a turn, have no chance to miss or to
 * be critical.
 */
export function readHit(
  record: Decoded,
  context: HitContext,
  where: string,
  rolled: boolean,
): HitRecord | null {
  const { schema, tracked, counters, label } = context;
  const fields = orderedValues(record, schema);
  const target = readUnitState(at(fields, 3), context);
  if (target === null) return null;
  const attacker = readUnitState(at(fields, 2), context);
  const damage = numberOf(at(fields, 6));
  const terms = orderedValues(at(fields, 5), schema);

  const { unexplained, ...split } = splitDamage(damage, tracked.get(target.unitId), target);
  tracked.set(target.unitId, track(target));
  const recipient = readUnitState(at(fields, 4), context);
  const sharedAmount = numberOf(at(fields, 12));
  const isShared = at(fields, 4) !== null || sharedAmount !== 0;
  const share = isShared ? readShare(sharedAmount, recipient, tracked) : null;
  if (share !== null) counters.shared += 1;
  if (unexplained || share?.unexplained) counters.unexplained += 1;
  if (attacker !== null) tracked.set(attacker.unitId, track(attacker));
  if (recipient !== null) tracked.set(recipient.unitId, track(recipient));

  const hitIndex = numberOf(at(fields, 0));
  const outcome = label(at(fields, 9), 'hit outcome');
  const hit = `${where}: hit ${hitIndex} on unit ${target.unitId}`;
  const nonFinite = CONTEXT_DOUBLES.filter((position) => NON_FINITE.includes(at(terms, position)))
    .map((position) => `f${position} ${at(terms, position)}`)
    .join(', ');
  if (nonFinite) count(counters.nonFiniteContexts, `${hit}, ${nonFinite}`);
  const breakdown = nonFinite ? null : readBreakdown(terms, outcome, damage, context.defConstant);
  if (breakdown !== null) checkBreakdown(breakdown, attacker, target, hit, context);
  const teamHp = numberOf(at(fields, 10));
  const roll = numberOrNull(at(terms, 61));
  return {
    hitIndex,
    attackerUnitId: attacker?.unitId ?? null,
    targetUnitId: target.unitId,
    outcome,
    damage,
    ...split,
    targetHpAfter: target.hp,
    targetMaxHp: target.maxHp,
    targetDied: target.playState === DEAD,
    targetTeamHpAfter: teamHp > 0 ? teamHp : null,
    // A roll has four decimals, but the packet can have a double such as 0.9692000000000001.
    damageRoll: roll === null ? null : Math.round(roll * 10000) / 10000,
    hitChance: rolled ? hitChance(terms) : null,
    critChance: rolled ? critChance(attacker, target) : null,
    shared: share?.shared ?? null,
    breakdown,
  };
}

function readShare(
  amount: number,
  recipient: UnitState | null,
  tracked: ReadonlyMap<number, TrackedState>,
): { shared: SharedDamage; unexplained: boolean } {
  if (recipient === null) {
    const nothing = { hpLost: 0, absorbed: 0, prevented: 0, preventedBy: null };
    return {
      shared: { unitId: null, amount, ...nothing, hpAfter: null, died: false },
      unexplained: amount !== 0,
    };
  }
  const { unexplained, ...split } = splitDamage(amount, tracked.get(recipient.unitId), recipient);
  const died = recipient.playState === DEAD;
  return {
    shared: { unitId: recipient.unitId, amount, ...split, hpAfter: recipient.hp, died },
    unexplained,
  };
}

export function clampChance(chance: number): number {
  return Math.min(Math.max(chance, 0), CERTAIN);
}

function hitChance(terms: readonly Decoded[]): number | null {
  const accuracy = numberOrNull(at(terms, 66));
  const evasion = numberOrNull(at(terms, 67));
  // A roll that equals accuracy less evasion still hits.
  return accuracy === null || evasion === null ? null : clampChance(accuracy - evasion + 1);
}

function critChance(attacker: UnitState | null, target: UnitState): number | null {
  if (!attacker?.chances || !target.chances) return null;
  // A critical chance above 100% does not help against resistance.
  return clampChance(Math.min(attacker.chances.crit, CERTAIN) - target.chances.critResist);
}

// ---- The terms of a hit's damage. ----

/** Whether two numbers are equal, except for rounding. */
function near(a: number, b: number): boolean {
  return Math.abs(a - b) <= 1e-9 * Math.max(1, Math.abs(a), Math.abs(b));
}

/** What is left of a sum without its known terms. A tiny rest comes from rounding, and becomes 0. */
function residual(x: number): number {
  return Math.abs(x) < 1e-12 ? 0 : x;
}

/** The K for which a DEF ratio is DEF / (DEF + K). */
function defConstantOf(def: number, ratio: number): number | null {
  if (def <= 0 || ratio <= 0 || ratio >= 1) return null;
  const k = def / ratio - def;
  return near(k, Math.round(k)) ? Math.round(k) : k;
}

export function readBreakdown(
  terms: readonly Decoded[],
  outcome: Label,
  damage: number,
  defConstant: number,
): DamageBreakdown | null {
  if (terms.length < CONTEXT_REACH) return null;
  const term = (position: number) => numberOf(at(terms, position));
  const flag = (position: number) => at(terms, position) === true;
  const [base, scale, subtotal] = [term(24), term(25), term(26)];
  const [element, genericUp, targetElementUp, critBonus] = [term(29), term(32), term(36), term(38)];
  const [upSum, targetDef, defRatio] = [term(41), term(42), term(44)];
  const [genericDown, downSum] = [term(48), term(57)];
  const counterSlot = flag(33);
  const grazeDown = outcome === GRAZE ? GRAZE_DOWN : 0;
  const knownUp = element + genericUp + (counterSlot ? COUNTER_SLOT_BONUS : 0) + targetElementUp + critBonus;
  const asExpected = near(defRatio, targetDef / (targetDef + defConstant));
  const known = {
    base,
    scale,
    subtotal,
    subtotalOther: residual(subtotal - base * scale),
    targetDef,
    defConstant: asExpected ? defConstant : (defConstantOf(targetDef, defRatio) ?? defConstant),
    defRatio,
    defReduction: term(45),
    penetration: term(46),
    elementAdvantage: flag(30),
    element,
    genericUp,
    counterSlot,
    targetElementUp,
    critBonus,
    upOther: residual(upSum - knownUp),
    upSum,
    genericDown,
    grazeDown,
    downOther: residual(downSum - Math.min(GRAZE_DOWN, genericDown + grazeDown)),
    downSum,
    afterDef: term(58),
    afterModifiers: term(59),
    teamCorrection: term(60),
    maxHpCap: term(62),
    trueDamage: flag(56),
    roll: numberOrNull(at(terms, 61)),
    damage,
  };
  return { ...known, identitiesHold: breakdownIdentitiesHold(known) };
}

/** Whether the terms give the damage. The sample data also checks the terms that it invents with this. */
export function breakdownIdentitiesHold(breakdown: Omit<DamageBreakdown, 'identitiesHold'>): boolean {
  const { subtotal, defReduction, afterDef, upSum, downSum, afterModifiers, roll, damage } = breakdown;
  return (
    near(afterDef, subtotal - defReduction * subtotal) &&
    near(afterModifiers, afterDef + afterDef * (upSum - downSum)) &&
    roll !== null &&
    damage === Math.trunc(afterModifiers * roll)
  );
}

function checkBreakdown(
  breakdown: DamageBreakdown,
  attacker: UnitState | null,
  target: UnitState,
  hit: string,
  context: HitContext,
): void {
  const { counters, issues, defConstant } = context;
  const { targetDef, defRatio, defReduction, penetration, element, roll } = breakdown;
  if (!breakdown.identitiesHold) {
    counters.mismatches += 1;
    const closing =
      roll === null
        ? 'no roll in the context to close the chain on'
        : `damage ${breakdown.damage} from ${breakdown.afterModifiers} × roll ${roll}`;
    addIssueOn(
      'damage-identities',
      `${hit}: the combat context's damage identities do not hold (after DEF ${breakdown.afterDef} ` +
        `from a subtotal of ${breakdown.subtotal} less ${defReduction} of it; after modifiers ` +
        `${breakdown.afterModifiers} from ${breakdown.afterDef} with up ${breakdown.upSum} and down ` +
        `${breakdown.downSum}; ${closing})`,
      context,
    );
  }
  if (!near(defRatio, targetDef / (targetDef + defConstant))) {
    const k = defConstantOf(targetDef, defRatio);
    const gives = k === null ? 'gives no K' : `gives K ${k}`;
    count(counters.defRatioOff, `${hit}, DEF ${targetDef} with a ratio of ${defRatio}, which ${gives}`);
  }
  if (!near(defReduction, Math.max(0, defRatio - defRatio * penetration))) {
    count(
      counters.defReductionOff,
      `${hit}, a reduction of ${defReduction} from a ratio of ${defRatio} and a penetration of ${penetration}`,
    );
  }
  if (breakdown.elementAdvantage !== (element === ELEMENT_BONUS)) {
    addIssue(
      issues,
      `${hit}: the element-advantage flag is ${breakdown.elementAdvantage} with an element term of ${element}`,
    );
  }
  const attackerSlot = attacker?.lastUsedSlot ?? 0;
  const targetSlot = target.lastUsedSlot;
  if (attackerSlot > 0 && targetSlot !== null && breakdown.counterSlot !== (attackerSlot === targetSlot)) {
    addIssue(
      issues,
      `${hit}: the counter-slot flag is ${breakdown.counterSlot} with the attacker on slot ${attackerSlot} ` +
        `and the target's last slot ${targetSlot}`,
    );
  }
}

// ---- Heals. ----

export function readHeal(record: Decoded, context: HitContext): HealRecord | null {
  const { schema, tracked } = context;
  const fields = orderedValues(record, schema);
  const target = readUnitState(at(fields, 2), context);
  if (target === null) return null;
  const before = tracked.get(target.unitId);
  tracked.set(target.unitId, track(target));
  return {
    sourceUnitId: readUnitState(at(fields, 1), context)?.unitId ?? null,
    targetUnitId: target.unitId,
    amount: numberOf(at(fields, 3)),
    hpGained: before === undefined ? null : Math.max(0, target.hp - before.hp),
    targetHpAfter: target.hp,
    targetMaxHp: target.maxHp,
  };
}
