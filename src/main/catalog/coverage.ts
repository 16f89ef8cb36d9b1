// Shows which needs of a team the fielded units of a side cover, and what its banned unit would have added.
import {
  type CapabilityEntry,
  isDependable,
  type Provider,
  teamCoverage,
  unitCoverage,
} from '@orvane/catalog';
import type {
  CapabilityFacts,
  CoverageNeed,
  CoverageProvider,
  DraftCoverage,
  StatusRef,
} from '@orvane/shared';
import type { SideDetail } from '@orvane/store/types';
import type { CatalogView } from './view-types.ts';

/** Where the catalog has no capability table. */
const EMPTY: DraftCoverage = {
  available: false,
  counted: [],
  unknown: [],
  covered: [],
  formDependent: [],
  lacking: [],
  removed: null,
};

type DraftedSide = Pick<SideDetail, 'units' | 'roster'>;

/** The `coverage` field of a side. A side without units has none, and the page says that nothing was worked out. */
export function sideCoverage(side: DraftedSide, view: CatalogView): { coverage?: DraftCoverage } {
  return side.units.length === 0 ? {} : { coverage: buildDraftCoverage(side, view) };
}

export function buildDraftCoverage(side: DraftedSide, view: CatalogView): DraftCoverage {
  const counted = side.units.map((unit) => view.unitRef(unit.templateId));
  if (!view.capabilitiesPresent) return { ...EMPTY, counted };
  const needs = view
    .capabilityNeeds()
    .map(({ key, group, side, displayName }): CoverageNeed => ({ key, group, side, name: displayName }));
  const units = side.units.map(({ templateId }) => ({
    unitId: templateId,
    caps: view.capabilities(templateId),
  }));
  const team = teamCoverage(
    units,
    needs.map((need) => need.key),
  );
  const provided = (byNeed: ReadonlyMap<string, Provider[]>) =>
    needs.flatMap((need) => {
      const by = byNeed.get(need.key)?.map((provider) => coverageProvider(provider, view));
      return by ? [{ need, by }] : [];
    });
  const lacking = needs.filter((need) => team.lacking.includes(need.key));
  return {
    available: true,
    counted,
    unknown: team.unknownUnitIds.map((unitId) => view.unitRef(unitId)),
    covered: provided(team.covered),
    formDependent: provided(team.formDependent),
    lacking,
    removed: removedUnit(side, lacking, view),
  };
}

function coverageProvider({ unitId, cap, form }: Provider, view: CatalogView): CoverageProvider {
  return {
    unit: view.unitRef(unitId),
    slot: cap.slot,
    dependable: isDependable(cap),
    form: form ?? null,
    cap: capOf(cap, view),
  };
}

/** The unit that the opponent banned, and the lacking needs that it would have covered. */
function removedUnit(
  { roster }: DraftedSide,
  lacking: readonly CoverageNeed[],
  view: CatalogView,
): DraftCoverage['removed'] {
  const banned = roster.find((unit) => unit.bannedInDraft);
  if (!banned) return null;
  const caps = view.capabilities(banned.templateId);
  const lost = lacking.flatMap((need) => {
    const found = caps && unitCoverage(caps, need.key);
    return found ? [{ need, form: found.form ?? null }] : [];
  });
  return { unit: view.unitRef(banned.templateId), known: caps !== null, lost };
}

/** In the table, an empty text and 0 stars mean that there is no such limit. */
function capOf(cap: CapabilityEntry, view: CatalogView): CapabilityFacts {
  const status = (id: string | undefined): StatusRef | null =>
    id ? { id, name: view.capabilityStatus(id) } : null;
  return {
    wide: cap.wide === true,
    pick: cap.pick ?? null,
    only: cap.only || null,
    chance: cap.chance !== undefined && cap.chance < 100 ? cap.chance : null,
    turns: cap.turns ?? null,
    cooldown: cap.cooldown ?? null,
    pct: cap.pct ?? null,
    count: cap.count ?? null,
    all: cap.all === true,
    conditional: cap.conditional === true,
    onCrit: cap.onCrit === true,
    start: cap.start === true,
    nova: cap.nova === true,
    stars: cap.stars || null,
    onlyStatus: status(cap.onlyStatus),
    via: status(cap.via),
  };
}
