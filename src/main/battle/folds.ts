// Folds the hits, heals and buff events of an action into one line for each unit they met.
import type { BuffEvent, DamageSplit, HealRecord, HitRecord, Label, UnitState } from '@orvane/engine';
import type {
  BreakdownView,
  BuffEventFold,
  ForcedRoll,
  HealFold,
  PreventedBy,
  ShareFold,
  TargetFold,
} from '@orvane/shared';

/** What is needed to judge how a skill's hits were rolled. */
export interface RollContext {
  attackerUnitId: number;
  /** The units as they stood before the action. */
  before: ReadonlyMap<number, UnitState>;
  hasFlag(buffId: number, flag: string): boolean | null;
}

/** What the page calls the game's outcomes. "Evade" is a graze: it still does damage. */
const ROLLS = new Map<Label, 'graze' | 'normal' | 'crit' | 'immune'>([
  ['Evade', 'graze'],
  ['NormalHit', 'normal'],
  ['CriticalHit', 'crit'],
  ['Immune', 'immune'],
]);

/** The buff flags that decide a roll, and which unit must carry the buff. */
const FORCING = [
  { flag: 'forceHit', kind: 'hit', on: 'attacker' },
  { flag: 'forceCritical', kind: 'crit', on: 'attacker' },
  { flag: 'forceNonCritical', kind: 'noCrit', on: 'attacker' },
  { flag: 'forceEvade', kind: 'evade', on: 'target' },
] as const;

// ---- Hits. ----

/** Without a roll context, the hits were not rolled, so no roll is shown for them. */
export function foldHits(hits: readonly HitRecord[], rolled: RollContext | null = null): TargetFold[] {
  // Looked for once, not for each target: in a forged fight, an attacker with 100,000 buffs may hit hundreds.
  const byAttacker = rolled ? forcedRolls('attacker', rolled.attackerUnitId, rolled) : [];
  return [...Map.groupBy(hits, (hit) => hit.targetUnitId)].map(([unitId, taken]) => {
    const outcomes = taken.map((hit) => hit.outcome);
    const count = (outcome: string) => outcomes.filter((other) => other === outcome).length;
    return {
      unitId,
      hits: taken.length,
      crits: count('CriticalHit'),
      grazes: count('Evade'),
      immune: count('Immune'),
      damage: sum(taken, (hit) => hit.damage),
      ...foldSplits(taken),
      died: taken.some((hit) => hit.targetDied || hit.targetHpAfter === 0),
      roll: rolled && rollOf(outcomes),
      hitChance: taken.find((hit) => hit.hitChance !== null)?.hitChance ?? null,
      critChance: taken.find((hit) => hit.critChance !== null)?.critChance ?? null,
      forced: rolled ? [...byAttacker, ...forcedRolls('target', unitId, rolled)] : [],
      shared: foldShares(taken),
      breakdowns: taken.map(breakdownView).filter((breakdown) => breakdown !== null),
    };
  });
}

function sum<T>(list: readonly T[], of: (entry: T) => number): number {
  return list.reduce((total, entry) => total + of(entry), 0);
}

function foldSplits(splits: readonly DamageSplit[]): DamageSplit {
  return {
    hpLost: sum(splits, (split) => split.hpLost),
    absorbed: sum(splits, (split) => split.absorbed),
    prevented: sum(splits, (split) => split.prevented),
    preventedBy: preventionOf(splits),
  };
}

/** The last cause that is named, or "unknown" when any of them is. */
function preventionOf(splits: readonly DamageSplit[]): PreventedBy | null {
  const causes = splits.map((split) => split.preventedBy).filter((cause) => cause !== null);
  return causes.includes('unknown') ? 'unknown' : (causes.at(-1) ?? null);
}

function foldShares(hits: readonly HitRecord[]): ShareFold[] {
  const shares = hits.map((hit) => hit.shared).filter((share) => share !== null);
  return [...Map.groupBy(shares, (share) => share.unitId)].map(([unitId, taken]) => ({
    unitId,
    amount: sum(taken, (share) => share.amount),
    ...foldSplits(taken),
    died: taken.some((share) => share.died || share.hpAfter === 0),
    hits: taken.length,
  }));
}

/** What the hits on one target tell of its roll; null when an outcome is not known. */
export function rollOf(outcomes: readonly Label[]): TargetFold['roll'] {
  const rolls = new Set(outcomes.map((outcome) => ROLLS.get(outcome) ?? null));
  if (rolls.has(null)) return null;
  rolls.delete('immune');
  const [roll = 'immune'] = rolls;
  return rolls.size > 1 ? 'mixed' : roll;
}

/** The buffs that forced a roll's outcome, of the attacker or of the target. */
export function forcedRolls(
  on: 'attacker' | 'target',
  unitId: number,
  { before, hasFlag }: RollContext,
): ForcedRoll[] {
  const buffIds = [...new Set(before.get(unitId)?.buffs.map((buff) => buff.buffId))];
  return FORCING.filter((force) => force.on === on).flatMap(({ flag, kind }) =>
    buffIds.filter((id) => hasFlag(id, flag)).map((buffId) => ({ kind, buffId, unitId })),
  );
}

/** With the roll as the hit has it, which is rounded: 0.9692, where the breakdown has 0.9692000000000001. */
function breakdownView({ breakdown, damageRoll }: HitRecord): BreakdownView | null {
  return breakdown && { ...breakdown, roll: damageRoll };
}

// ---- Heals and buff events. ----

export function foldHeals(heals: readonly HealRecord[]): HealFold[] {
  const bySource = Map.groupBy(heals, (heal) => `${heal.sourceUnitId} ${heal.targetUnitId}`);
  return [...bySource.values()].map((same) => {
    const { targetUnitId, sourceUnitId } = same[0]!;
    const isKnown = same.every((heal) => heal.hpGained !== null);
    return {
      unitId: targetUnitId,
      sourceUnitId,
      amount: sum(same, (heal) => heal.amount),
      hpGained: isKnown ? sum(same, (heal) => heal.hpGained!) : null,
    };
  });
}

/** What happens at a turn's start is shown under "end", as the board beside it shows the result. */
export function foldBuffEvents(events: readonly BuffEvent[], atTurnStart: boolean): BuffEventFold[] {
  const folds = new Map<string, BuffEventFold>();
  for (const change of events) {
    const { unitId, buffId, level, life } = change;
    const phase = !atTurnStart && change.phase === 'SKILL_START' ? 'start' : 'end';
    const event = change.event ?? 'unknown';
    const key = `${unitId} ${phase} ${event} ${buffId}`;
    const fold = folds.getOrInsert(key, { unitId, phase, event, buffId, level, life, count: 0 });
    fold.level = Math.max(fold.level, level);
    fold.life = Math.max(fold.life, life);
    fold.count += 1;
  }
  return [...folds.values()];
}
