// The catalog in one language: looks up the game's units, skills, gear, tiers and icons by their ids.

import { isPlainObject } from '@orvane/base';
import { CATALOG_DATA_FILES } from './data-files.ts';
import { entryOf, idKey, listOf, numberOf, recordOf, tableOf, textOf } from './file-values.ts';
import { type CatalogFolders, catalogDataDir, catalogIconsDir, loadCatalogData } from './files.ts';
import { findTier } from './find-tier.ts';
import { DEFAULT_ICON_BASE_URL, findIcon } from './icons.ts';
import { DEFAULT_LOCALE, normalizeLocale, pick as pickText } from './locale.ts';
import * as records from './records.ts';
import { fileFacts, tablesOf } from './tables.ts';
import type { BreakSkillEntry, BuildFacts, Catalog, CatalogData, SetEntry, TierEntry } from './types.ts';

/**
 * `reload` has no effect together with `data`, since nothing is loaded then.
 */
interface CatalogOptions extends CatalogFolders {
  /** Where the page finds the icons folder. */
  iconBaseUrl?: string;
  /** Parsed data to use instead of files. The folders are then null unless given. */
  data?: CatalogData;
  /** Reads the files again. */
  reload?: boolean;
}

/**
 * Settles where data and icons come from, then leaves the lookups to `catalogOver`. Without `data`
 * it throws if a required file is missing or malformed, unless an earlier call has already loaded
 * the same folders.
 */
export function createCatalog(locale: string = DEFAULT_LOCALE, options: CatalogOptions = {}): Catalog {
  const { iconBaseUrl = DEFAULT_ICON_BASE_URL } = options;
  // Given data must not be paired with the shipped folders by default: `iconFile` would then name
  // files that may not belong to that data. With null it answers null.
  return catalogOver(options.data ?? loadCatalogData(options), locale, {
    dataDir: options.dataDir ?? (options.data ? null : catalogDataDir()),
    iconsDir: options.iconsDir ?? (options.data ? null : catalogIconsDir()),
    iconBaseUrl: iconBaseUrl.replace(/\/+$/, ''),
  });
}

/**
 * Settled once by `createCatalog` and handed on unchanged to the catalog of each further language.
 */
interface Places {
  dataDir: string | null;
  iconsDir: string | null;
  /**
   * Has no slash at the end, because `iconUrl` puts one before the path.
   */
  iconBaseUrl: string;
}

/**
 * Builds the lookups as closures over one data object and one language. Records are made anew at
 * each call and not kept, and the language affects only the texts picked for display.
 */
function catalogOver(data: CatalogData, tag: string, places: Places): Catalog {
  const locale = normalizeLocale(tag);
  const tables = tablesOf(data);
  /** What the capability table was made from; a build without the table has none. */
  const site = isPlainObject(data.capabilities.site) ? data.capabilities.site : null;

  // First the lookups that others need.
  const pick: Catalog['pick'] = (text) => pickText(text, locale);

  // Stands apart from the returned object because `equipment` calls it too. An id that is no whole
  // number, or that the table lacks, gives null, as in the other lookups by `recordOf`.
  const set: Catalog['set'] = (id) =>
    recordOf(tables.sets, id, (entry, key): SetEntry => {
      const record = records.setRecord(entry, key);
      return {
        ...record,
        displayName: pick(record.name) ?? `Set ${record.id}`,
        displayDesc: pick(record.desc),
      };
    });

  const breakSkill: Catalog['breakSkill'] = (id) =>
    recordOf(tables.breakSkills, id, (entry, key): BreakSkillEntry => {
      const record = records.breakSkillRecord(entry, key);
      return {
        ...record,
        displayName: pick(record.name) ?? record.strId,
        displayDesc: pick(record.desc),
        displayDomainName: pick(record.domain?.name ?? null),
        displayDomainDesc: pick(record.domain?.desc ?? null),
      };
    });

  // Without a group this takes the ranked one that the data names. An unknown group gives an empty
  // list, never null.
  const tiers: Catalog['tiers'] = (groupId = null) => {
    const key = idKey(groupId ?? data.tiers.rankedGroupId);
    const group = key === null ? null : entryOf(tables.tierGroups, key);
    // Unreadable rows go before the ceilings are worked out, so the tier below takes over their
    // range: with floors 0, 25 and 50 and the middle row unreadable, the first tier ends at 49.
    const rows = listOf(group?.tiers, records.tierRow) ?? [];
    return rows.map((row, index): TierEntry => {
      // Relies on the rows standing in ascending order. Floors 25 and 50 give the first a
      // `scoreMax` of 49, yet 49.9 still falls in it, as `findTier` compares floors alone.
      const next = rows[index + 1];
      return {
        ...row,
        groupId: Number(key),
        scoreMax: next ? next.scoreMin - 1 : null,
        displayName: pick(row.name) ?? row.tier,
      };
    });
  };
  // An omitted group passes through as undefined, which `tiers` turns into the ranked group.
  const tier: Catalog['tier'] = (rating, groupId) => findTier(tiers(groupId), rating);

  const iconEntry: Catalog['iconEntry'] = (kind, id) => findIcon(tables, kind, id);
  const iconPath: Catalog['iconPath'] = (kind, id) => iconEntry(kind, id)?.file ?? null;

  // The text in all its languages, for callers that choose themselves; `string` picks one from it.
  const strings: Catalog['strings'] = (key) => entryOf(tables.strings, key);

  return {
    locale,
    data,
    iconsDir: places.iconsDir,

    unit: (id) =>
      recordOf(tables.units, id, (entry, key) => {
        const record = records.unitRecord(entry, key);
        return {
          ...record,
          displayName: pick(record.name) ?? record.assetKey,
          displayTitle: pick(record.title),
        };
      }),
    skill: (id) =>
      recordOf(tables.skills, id, (entry, key) => {
        const record = records.skillRecord(entry, key);
        // The record keeps its texts in every language beside the `display` fields, which hold the
        // picked one or null.
        return {
          ...record,
          displayName: pick(record.name) ?? record.strId,
          displayDesc: pick(record.desc),
          displayLevels: record.levels.map(({ level, name, desc }) => ({
            level,
            name: pick(name),
            desc: pick(desc),
          })),
        };
      }),
    equipment: (id) =>
      recordOf(tables.items, id, (entry, key) => {
        const record = records.equipmentRecord(entry, key);
        // Gear names stand in a table of their own under `nameKey`. If it has no entry, the empty
        // object leaves `pick` nothing to find, and the key itself, such as GEAR_X, is shown.
        const name = entryOf(tables.gearNames, record.nameKey) ?? {};
        return { ...record, name, displayName: pick(name) ?? record.nameKey, set: set(record.setId) };
      }),
    set,
    potential: (id) =>
      recordOf(tables.potentials, id, (entry, key) => {
        const record = records.potentialRecord(entry, key);
        return {
          ...record,
          displayName: pick(record.name) ?? record.strId,
          displayEffect: pick(record.effect),
          displayLevels: record.levels.map(({ level, reqPp, desc }) => ({ level, reqPp, desc: pick(desc) })),
        };
      }),
    buff: (id) =>
      recordOf(tables.buffs, id, (entry, key) => {
        const record = records.buffRecord(entry, key);
        return { ...record, displayName: pick(record.name) ?? record.strId, displayDesc: pick(record.desc) };
      }),
    // Null for a buff that does not exist, so callers can tell that from a buff without the flag.
    buffHasFlag: (id, flag) =>
      recordOf(tables.buffs, id, (entry, key) => records.buffRecord(entry, key).flags.includes(flag)),
    breakSkill,
    breakSkillByUnit(unitId) {
      const owner = idKey(unitId);
      // A break skill without a readable `unitId` has a null key as well; without this return, an
      // invalid id would match it.
      if (owner === null) return null;
      // Both sides go through `idKey`, so the number 1001 and the text " 01001" name the same
      // unit.
      const isOwn = (key: string) => idKey(entryOf(tables.breakSkills, key)?.unitId) === owner;
      // The highest id, if a unit has several: an object's whole-number keys are always in ascending order.
      return breakSkill(Object.keys(tables.breakSkills).findLast(isOwn) ?? null);
    },

    capabilities(unitId) {
      const key = idKey(unitId);
      // The key can be used directly, without the check for own entries, because it is a whole
      // number in decimal and no inherited property has such a name. `listOf` turns a missing
      // entry into null.
      return key === null || site === null ? null : listOf(tables.capabilities[key], records.capabilityEntry);
    },
    // Does not look at `site`, so the needs can be listed even when no unit's capabilities can.
    capabilityNeeds: () =>
      (listOf(data.capabilities.needs, records.capabilityNeed) ?? []).map((need) => ({
        ...need,
        displayName: pick(need.name) ?? need.key,
      })),
    capabilityStatus: (buffStrId) => pick(entryOf(tables.statuses, buffStrId)),
    capabilitiesSource: () => site,

    tier,
    tiers,
    // False covers three cases: the tier has no ban, its row does not say, or no tier was found.
    rotationBanApplies: (rating, groupId) => tier(rating, groupId)?.rotationBan ?? false,
    banStack(level) {
      const stacks = listOf(tableOf(data.pvp.rotationBan).stacks, records.banStack) ?? [];
      // Levels are compared exactly, so one between or beyond the listed stacks gives null.
      return stacks.find((stack) => stack.level === level) ?? null;
    },
    pvp: () => data.pvp,
    seasons(pvpType) {
      const seasons = listOf(data.pvp.seasons, records.pvpSeason) ?? [];
      return pvpType ? seasons.filter((season) => season.pvpType === pvpType) : seasons;
    },

    string: (key) => pick(strings(key)),
    strings,
    pick,

    iconEntry,
    iconPath,
    iconUrl(kind, id) {
      const path = iconPath(kind, id);
      return path ? `${places.iconBaseUrl}/${path}` : null;
    },
    // Null when the icon is unknown or the catalog has no icons folder. Separators at the folder's
    // end are cut, so exactly one stands before the path.
    iconFile(kind, id) {
      const path = iconPath(kind, id);
      // Not by `join`, so that the path reads the same on every system: Windows opens one with "/", too.
      return path && places.iconsDir !== null ? `${places.iconsDir.replace(/[\\/]+$/, '')}/${path}` : null;
    },

    // Facts that the data lacks come out as null and missing icon counts as 0, so an incomplete
    // build can still be described.
    describeBuild: () => ({
      build: textOf(data.units.build),
      patchDate: textOf(data.units.patchDate),
      ripper: records.ripperRecord(data.units.ripper),
      locale,
      dataDir: places.dataDir,
      iconsDir: places.iconsDir,
      files: Object.fromEntries(
        CATALOG_DATA_FILES.map((name) => [name, fileFacts(data, name)]),
      ) as BuildFacts['files'],
      icons: {
        fileCount: numberOf(data.manifest.fileCount) ?? 0,
        totalBytes: numberOf(data.manifest.totalBytes) ?? 0,
        budgetBytes: numberOf(data.manifest.budgetBytes) ?? 0,
        build: textOf(data.manifest.build),
      },
    }),
    // Shares the data and places with this catalog, so changing the language reads no file.
    withLocale: (next) => catalogOver(data, next, places),
  };
}
