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
  const ranks = [rankOf(a), rankOf(b)] as const;
  const decisive = ranks[0].findIndex((rank, index) => rank !== ranks[1][index]);
  return decisive >= 0 && ranks[0][decisive]! > ranks[1][decisive]!;
}

/** What makes an entry better, the weightiest first; more is better. */
function rankOf(cap: CapabilityEntry): number[] {
  const { all, pct = 0, count = 0, stars = 0, turns = 0 } = cap;
  const size = all ? Number.POSITIVE_INFINITY : Math.max(Math.abs(pct), count);
  return [dependability(cap), cap.wide ? 1 : 0, -stars, size, turns];
}

/** Null when the unit covers the need in no form. A unit is credited with the weaker of its forms. */
export function unitCoverage(caps: readonly CapabilityEntry[], need: string): UnitCoverage | null {
  const provided = caps.filter((cap) => cap.need === need);
  if (provided.length === 0) return null;
  const forms: (UnitForm | undefined)[] = caps.some((cap) => cap.form) ? ['base', 'bloom'] : [undefined];
  const bests = forms.map((form) => bestIn(provided, form));
  const covering = bests.filter((best) => best !== null);
  const [first] = covering;
  if (!first) return null;
  if (covering.length === forms.length) {
    return { cap: covering.reduce((floor, best) => (betterCapability(floor, best) ? best : floor)) };
  }
  return { cap: first, form: forms[bests.indexOf(first)]! };
}

function bestIn(caps: readonly CapabilityEntry[], form: UnitForm | undefined): CapabilityEntry | null {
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

/** Those that cover in every form first, then the better entry. */
function byWorth(a: Provider, b: Provider): number {
  if (!a.form !== !b.form) return a.form ? 1 : -1;
  if (betterCapability(a.cap, b.cap)) return -1;
  return betterCapability(b.cap, a.cap) ? 1 : 0;
}
