// The tables of the data files, each an empty one where a file lacks it, and what the files say of themselves.
import type { CatalogFileName } from './data-files.ts';
import { tableOf, textOf } from './file-values.ts';
import type { CatalogData, FileFacts, JsonObject } from './types.ts';

/** Copies nothing, so it is quick enough to be called again and again. */
export function tablesOf(data: CatalogData) {
  return {
    units: tableOf(data.units.units),
    skills: tableOf(data.skills.skills),
    items: tableOf(data.equipment.items),
    gearNames: tableOf(data.equipment.names),
    sets: tableOf(data.sets.sets),
    potentials: tableOf(data.potentials.potentials),
    buffs: tableOf(data.buffs.buffs),
    breakSkills: tableOf(data.breakSkills.breakSkills),
    tierGroups: tableOf(data.tiers.groups),
    strings: tableOf(data.strings.strings),
    capabilities: tableOf(data.capabilities.units),
    statuses: tableOf(data.capabilities.statuses),
    icons: tableOf(data.manifest.entries),
  };
}

export type Tables = ReturnType<typeof tablesOf>;

function entryCount(data: CatalogData, name: CatalogFileName): number {
  const tables = tablesOf(data);
  const size = (table: JsonObject) => Object.keys(table).length;
  switch (name) {
    case 'units':
    case 'skills':
    case 'sets':
    case 'potentials':
    case 'strings':
    case 'buffs':
    case 'breakSkills':
      return size(tables[name]);
    case 'equipment':
      return size(tables.items);
    case 'tiers':
      return Object.values(tables.tierGroups).reduce<number>(
        (sum, group) => sum + lengthOf(tableOf(group).tiers),
        0,
      );
    case 'pvp':
      return lengthOf(data.pvp.seasons);
    case 'capabilities':
      // A unit without a list counts as one that the table does not have.
      return Object.values(tables.capabilities).filter(Array.isArray).length;
  }
}

export function fileFacts(data: CatalogData, name: CatalogFileName): FileFacts {
  const { format, build, patchDate, sources } = data[name];
  return {
    format: textOf(format) ?? '',
    build: textOf(build),
    patchDate: textOf(patchDate),
    entries: entryCount(data, name),
    sources: lengthOf(sources),
  };
}

function lengthOf(value: unknown): number {
  return Array.isArray(value) ? value.length : 0;
}
