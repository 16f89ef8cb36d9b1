// Shapes what the store holds for the page: with names, portraits and seasons, and without what is the store's own.
import type { RaidLookup } from '@orvane/catalog';
import type { CosmoAttemptSummary, CosmoBossLine, CosmoStoredAttempt } from '@orvane/cosmo';
import type {
  CosmoAttemptDetail,
  CosmoAttemptRow,
  CosmoBossSummary,
  CosmoSeason,
  UnitRef,
} from '@orvane/shared';

/** Names a unit template and shows its picture, as far as the catalog knows it. */
export type Names = (templateId: number) => UnitRef;

export function bossInfo(line: CosmoBossLine, names: Names, raids: RaidLookup | null): CosmoBossSummary {
  const { bossTemplateId, record, raidGroup, ...counts } = line;
  const template = bossTemplateId ?? raids?.raidGroups[`${raidGroup}`]?.steps[0]?.bossTemplateId ?? null;
  return {
    ...counts,
    raidGroup,
    season: seasonOf(raids, raidGroup),
    boss: template === null ? null : names(template),
    record: record && { ...record, team: record.templates.map(names) },
  };
}

export function attemptRow({ party, ...facts }: CosmoAttemptSummary, names: Names): CosmoAttemptRow {
  return { ...facts, party: party.map((member) => ({ ...member, ...nameOf(member.templateId, names) })) };
}

/** Leaves out the account's pseudonym, the hashes and the totals of the fight. */
export function attemptInfo(
  { account, contentHash, framesHash, fight, units, record, ...stored }: CosmoStoredAttempt,
  names: Names,
  raids: RaidLookup | null,
): CosmoAttemptDetail {
  return {
    ...stored,
    ...attemptRow(stored, names),
    season: seasonOf(raids, stored.raidGroup),
    units: units.map((unit) => ({ ...unit, ...nameOf(unit.templateId, names) })),
    record: record && { ...record, team: record.templates.map(names) },
  };
}

/** A season of a series that the page has no words for is told by its id alone. */
function seasonOf(raids: RaidLookup | null, raidGroup: number | null): CosmoSeason | null {
  const season = raids?.seasons[`${raids.raidGroups[`${raidGroup}`]?.season}`];
  if (season === undefined) return null;
  const { id, series, number } = season;
  return { id, series: series === 'galaxy' || series === 'prism' ? series : null, number };
}

function nameOf(templateId: number | null, names: Names): Pick<UnitRef, 'name' | 'portrait'> {
  if (templateId === null) return { name: null, portrait: null };
  const { name, portrait } = names(templateId);
  return { name, portrait };
}
