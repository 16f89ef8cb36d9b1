// Tells which needs of a team its units cover, how dependably, and which they lack.
import type { CapabilityEntry, UnitForm } from './types.ts';

/** The entry that a unit covers a need with; `form` when it does so in that form only. */
interface UnitCoverage {
  cap: CapabilityEntry;
  form?: UnitForm;
}

export interface Provider extends UnitCoverage {
  unitId: number;
}

interface TeamCoverage {
  /** Needs that at least one unit covers in whichever form it fights. */
  covered: Map<string, Provider[]>;
  /** Needs that are covered in one form only. */
  formDependent: Map<string, Provider[]>;
  lacking: string[];
  /** The units that the capability table does not list. */
  unknownUnitIds: number[];
}

const DEPENDABLE = 3;

/** From 3 down to 0: each caveat takes one away. */
export function dependability(cap: CapabilityEntry): number {
  const caveats = [
    cap.conditional,
    cap.onCrit,
    cap.chance !== undefined && cap.chance < 100,
    cap.nova,
    cap.stars,
    cap.start,
    cap.only || cap.onlyStatus,
  ];
  return Math.max(0, DEPENDABLE - caveats.filter(Boolean).length);
}

export function isDependable(cap: CapabilityEntry): boolean {
  return dependability(cap) === DEPENDABLE;
}

export function betterCapability(a: CapabilityEntry, b: CapabilityEntry): boolean {
  const others = rankOf(b);
  for (const [index, rank] of rankOf(a).entries()) {
    if (rank !== others[index]) return rank > others[index]!;
  }
  return false;
}

/** What makes an entry better, the weightiest first; more is better. */
function rankOf(cap: CapabilityEntry): number[] {
  const { all, pct = 0, count = 0, stars = 0, turns = 0 } = cap;
  // An entry has a percentage or a count, never both.
  const size = all ? Number.POSITIVE_INFINITY : Math.max(Math.abs(pct), count);
  return [dependability(cap), cap.wide ? 1 : 0, -stars, size, turns];
}

/** Null when the unit covers the need in no form. When it covers it in both forms, the weaker entry counts. */
export function unitCoverage(caps: readonly CapabilityEntry[], need: string): UnitCoverage | null {
  const provided = caps.filter((cap) => cap.need === need);
  const base = bestIn(provided, 'base');
  const bloom = bestIn(provided, 'bloom');
  if (base && bloom) return { cap: betterCapability(base, bloom) ? bloom : base };
  if (base) return { cap: base, form: 'base' };
  return bloom && { cap: bloom, form: 'bloom' };
}

function bestIn(caps: readonly CapabilityEntry[], form: UnitForm): CapabilityEntry | null {
  let best: CapabilityEntry | null = null;
  for (const cap of caps) {
    if (cap.form && cap.form !== form) continue;
    if (best === null || betterCapability(cap, best)) best = cap;
  }
  return best;
}

export function teamCoverage(
  units: readonly { unitId: number; caps: readonly CapabilityEntry[] | null }[],
  needs: readonly string[],
): TeamCoverage {
  const coverage: TeamCoverage = {
    covered: new Map(),
    formDependent: new Map(),
    lacking: [],
    unknownUnitIds: units.filter(({ caps }) => caps === null).map(({ unitId }) => unitId),
  };
  for (const need of needs) {
    const providers = units.flatMap(({ unitId, caps }): Provider[] => {
      const found = caps && unitCoverage(caps, need);
      return found ? [{ unitId, ...found }] : [];
    });
    providers.sort(byWorth);
    const [best] = providers;
    if (!best) coverage.lacking.push(need);
    else if (best.form) coverage.formDependent.set(need, providers);
    else coverage.covered.set(need, providers);
  }
  return coverage;
}

/** Units that cover the need in every form come first, then those with the better entry. */
function byWorth(a: Provider, b: Provider): number {
  if (!a.form !== !b.form) return a.form ? 1 : -1;
  if (betterCapability(a.cap, b.cap)) return -1;
  return betterCapability(b.cap, a.cap) ? 1 : 0;
}
