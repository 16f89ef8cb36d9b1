// Finds the enum of unit stats in a protocol schema. It is recognised by the names of eleven chance stats, since only
// the names of an enum's members are sure to stay the same when the protocol changes.
import type { ProtocolSchema } from '@orvane/capture';

const CHANCE_STATS = {
  crit: 'NST_RATE_CRITICAL',
  critResist: 'NST_RATE_CRITICAL_EVADE',
  accuracy: 'NST_RATE_HIT',
  evasion: 'NST_RATE_EVADE',
  effectHit: 'NST_RATE_EFFECT_HIT',
  effectResist: 'NST_RATE_EFFECT_EVADE',
  absoluteResist: 'NST_RATE_DEFINITE_EFFECT_EVADE',
  dualAttack: 'NST_RATE_CROSS_ATTACK',
  counterattack: 'NST_RATE_REVENGE_ATTACK',
  guard: 'NST_RATE_PREEMPTIVE_DEFEND',
  guardIgnore: 'NST_RATE_PREEMPTIVE_DEFEND_REDUCE',
} as const;

type ChanceStat = keyof typeof CHANCE_STATS;

interface ChanceStatLayout {
  /** Where each chance stat stands in a stat vector; null when the enum lacks any of them. */
  indices: Record<ChanceStat, number> | null;
  /** How many stats the enum has; null when no enum names a chance stat. */
  size: number | null;
  missing: string[];
}

const LAYOUTS = new WeakMap<ProtocolSchema, ChanceStatLayout>();

export function chanceStatLayout(schema: ProtocolSchema): ChanceStatLayout {
  return LAYOUTS.getOrInsertComputed(schema, findLayout);
}

function findLayout(schema: ProtocolSchema): ChanceStatLayout {
  const names: readonly string[] = Object.values(CHANCE_STATS);
  let values = new Map<string, number>();
  let size: number | null = null;
  for (const members of Object.values(schema.enums)) {
    const named = Object.entries(members).filter(([, name]) => names.includes(name));
    const found = new Map(named.map(([value, name]) => [name, Number(value)]));
    if (found.size <= values.size) continue;
    values = found;
    size = Object.keys(members).length;
  }
  const missing = names.filter((name) => !values.has(name));
  if (missing.length > 0) return { indices: null, size, missing };
  const indices = Object.fromEntries(
    Object.entries(CHANCE_STATS).map(([key, name]) => [key, values.get(name)]),
  );
  return { indices: indices as Record<ChanceStat, number>, size, missing };
}
