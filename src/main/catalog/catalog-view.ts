// Shows the catalog to the rest of the main process. Without a catalog it knows no name and no picture.
import {
  CATALOG_LOCALES,
  type Catalog,
  DEFAULT_ICON_BASE_URL,
  DEFAULT_LOCALE,
  findTier,
  type PotentialEntry,
} from '@orvane/catalog';
import { type CatalogInfo, NO_TERMS } from '@orvane/shared';
import { RANKED_TIER_TABLE, type TierTable, tierTableFrom } from '@orvane/stats';
import { catalogArt } from './art.ts';
import { localeTerms } from './game-terms.ts';
import { plainText } from './rich-text.ts';
import { builtInMark, marksOf } from './tier-marks.ts';
import { sharedNames, titledName } from './unit-names.ts';
import type { CatalogView, PotentialEffect } from './view-types.ts';

/** The background of a potential's icon, by its icon category. */
const POTENTIAL_BACKGROUND: ReadonlyMap<string | null, string> = new Map([
  ['offensive', 'red'],
  ['defensive', 'blue'],
  ['stat', 'normal'],
  ['stat_special', 'yellow'],
]);

/** For where no catalog is at hand. */
export function emptyCatalogView(): CatalogView {
  return createCatalogView(null);
}

/**
 * Builds a view for one language. The tier marks and shared names are worked out once, up front;
 * things are looked up on first use and then kept in this view's closures. A view in another
 * language therefore starts with caches of its own, and no name crosses from one language to the
 * other.
 */
export function createCatalogView(catalog: Catalog | null): CatalogView {
  // Null without a catalog, and also when the catalog has no tiers for its ranked group. The view
  // passes this null on, while `knownTable` falls back to the built-in table, so `tierSource`
  // names a source either way.
  const tierTable = catalog && rankedTierTable(catalog);
  const knownTable = tierTable ?? RANKED_TIER_TABLE;
  const marks = marksOf(catalog, knownTable);
  // A tier is found by its lowest rating, as the two tables spell its name differently.
  const marksByFloor = new Map(marks.map((mark) => [mark.scoreMin, mark]));
  // Names are compared in the catalog's language, so the same two champions may share a name in
  // one language and not in another.
  const shared = catalog && sharedNames(catalog);

  const icon: Catalog['iconUrl'] = (kind, id) => catalog?.iconUrl(kind, id) ?? null;

  const unit: CatalogView['unit'] = once((id) => {
    const entry = catalog?.unit(id);
    // The test of `catalog` narrows its type, and it also makes `shared!` below hold: `shared` is
    // built whenever there is a catalog.
    if (!catalog || !entry) return null;
    const { kind, displayName, displayTitle } = entry;
    // Only a champion with a title and a shared name gets the title into its name: `Rose` with
    // `Red` becomes `Rose (Red)` and its title null. Otherwise the two stay apart.
    const titled = kind === 'champion' && displayTitle !== null && shared!.has(displayName);
    return {
      name: titled ? titledName(catalog.locale, displayName, displayTitle) : displayName,
      title: titled ? null : displayTitle,
      class: entry.class,
      element: entry.element,
      portrait: icon('unit-small', id),
      portraitMedium: icon('unit-medium', id),
      portraitLarge: icon('unit-portrait', id),
      skills: entry.skills,
    };
  });

  // Stands outside the view object because `gear` below calls it too, so both use one cache.
  const set: CatalogView['set'] = once((id) => {
    const entry = catalog?.set(id);
    if (!entry) return null;
    const { displayName, displayDesc, needParts } = entry;
    return {
      id: entry.id,
      name: displayName,
      pieces: needParts,
      icon: icon('set', entry.id),
      // The lines below the first tell how many pieces complete the set.
      desc: plainText(displayDesc?.split('\n')[0] ?? null),
    };
  });

  const view: CatalogView = {
    present: catalog !== null,
    locale: catalog?.locale ?? DEFAULT_LOCALE,
    iconsDir: catalog?.iconsDir ?? null,
    tierTable,
    tierSource: knownTable.source,

    unit,
    // Answers an object for unknown ids as well, with the id kept and the rest null, so callers
    // need no check of their own. It shares the cache of `unit`.
    unitRef(templateId) {
      const known = unit(templateId);
      return { templateId, name: known?.name ?? null, portrait: known?.portrait ?? null };
    },
    skill: once((id) => {
      const entry = catalog?.skill(id);
      if (!entry) return null;
      const { displayName, displayDesc, displayLevels, slot, damage } = entry;
      return {
        name: displayName,
        icon: icon('skill', id),
        slot,
        // Only a row of exactly this level counts. The summary steps in before the tags are
        // removed, so a row that holds nothing but tags gives null and not the summary, unlike
        // `effectAt`.
        descAt: (level) => plainText(displayLevels.find((row) => row.level === level)?.desc ?? displayDesc),
        ...(damage === undefined ? {} : { damage }),
      };
    }),
    gear: once((id) => {
      const entry = catalog?.equipment(id);
      if (!entry) return null;
      const { displayName, grade, tier, setId } = entry;
      return { name: displayName, icon: icon('equipment', id), grade, tier, set: set(setId) };
    }),
    set,
    potential: once((id) => {
      const entry = catalog?.potential(id);
      if (!entry) return null;
      const background = POTENTIAL_BACKGROUND.get(entry.iconCategory);
      return {
        name: entry.displayName,
        type: entry.type,
        icon: icon('potential', id),
        background: background === undefined ? null : icon('potential-bg', background),
        effectAt: (level) => effectAt(entry, level),
      };
    }),
    statIcon: once((stat) => icon('stat', stat)),
    art: () => catalogArt(catalog),
    buff: once((id) => {
      const entry = catalog?.buff(id);
      if (!entry) return null;
      const { displayName, displayDesc, positive, shown, infinite, undispellable } = entry;
      return {
        name: displayName,
        desc: plainText(displayDesc),
        icon: icon('buff', id),
        positive,
        shown,
        infinite,
        undispellable,
      };
    }),
    // Not kept by `once`, which takes a single key. False means that the buff lacks the flag, null
    // that there is no answer.
    buffHasFlag: (id, flag) => catalog?.buffHasFlag(id, flag) ?? null,
    breakSkill: once((id) => {
      const entry = catalog?.breakSkill(id);
      if (!entry) return null;
      const { domain } = entry;
      return {
        id: entry.id,
        name: entry.displayName,
        desc: plainText(entry.displayDesc),
        icon: icon('break-skill', id),
        unitId: entry.unitId,
        cooldown: entry.cooldown,
        breakPoints: entry.breakPoints,
        target: entry.target,
        novaForce: entry.novaForce,
        maxLevel: entry.maxLevel,
        domain: domain && {
          id: domain.id,
          name: entry.displayDomainName,
          desc: plainText(entry.displayDomainDesc),
          turns: domain.turns,
        },
      };
    }),

    capabilitiesPresent: Boolean(catalog?.capabilitiesSource()),
    capabilities: once((unitId) => catalog?.capabilities(unitId) ?? null),
    capabilityNeeds: () => catalog?.capabilityNeeds() ?? [],
    capabilityStatus: (buffStrId) => catalog?.capabilityStatus(buffStrId) ?? null,

    // Every call hands out the same array, which `tierFor` searches too, so callers must not
    // change or sort it.
    tierMarks: () => marks,
    tierFor: (rating) => (rating === null ? null : findTier(marks, rating)),
    // Finds the mark that starts at the same rating. With a catalog tier from 500 on, a built-in
    // bracket from 500 takes the catalog's label; a bracket whose floor is in no mark gets the
    // built-in one. Null stays null.
    markOf: (bracket) => bracket && (marksByFloor.get(bracket.scoreMin) ?? builtInMark(bracket)),

    terms: (ui) => (catalog ? localeTerms(catalog.strings, catalog.locale, ui) : NO_TERMS),
    info: () => catalogInfo(catalog),
    // Without a catalog there is nothing to translate, so the same view comes back and its locale
    // stays the default.
    withLocale: (next) => (catalog ? createCatalogView(catalog.withLocale(next)) : view),
  };
  return view;
}

/**
 * Keeps what the catalog knows of a thing, as matches name the same few hundred over and over. What it lacks is not kept:
 * a crafted capture may name any number of things.
 */
function once<Key, Answer>(look: (key: Key) => Answer | null): (key: Key) => Answer | null {
  // Nothing is ever removed, so the map is bounded only by the number of things the catalog knows.
  // Keys are compared as a `Map` does: the number 1001 and the text `1001` are two entries.
  const known = new Map<Key, Answer>();
  return (key) => {
    // A null answer is looked up again on every call. A kept answer is the same object for all
    // callers, so they must treat it as read-only.
    const answer = known.get(key) ?? look(key);
    if (answer !== null) known.set(key, answer);
    return answer;
  };
}

function rankedTierTable(catalog: Catalog): TierTable | null {
  const { rankedGroupId, build } = catalog.data.tiers;
  // The source tells which group and build the brackets came from, for example `catalog tiers.json
  // group 9 (b1)`.
  return tierTableFrom(catalog.tiers(), `catalog tiers.json group ${rankedGroupId} (${build})`);
}

/** The text of the highest board level up to the one asked for, else the summary. At level 0 a potential is not in use. */
function effectAt(
  { displayLevels, displayEffect }: PotentialEntry,
  level: number | null,
): PotentialEffect | null {
  // Null and 0 leave the list empty, which leads straight to the summary. `filter` makes a new
  // array, so the sort below does not reorder the catalog's own rows.
  const reached = displayLevels.filter((row) => level !== null && level > 0 && row.level <= level);
  // Goes down from the highest level reached until a row has text left without its tags. With rows
  // for 1, 5, 2 and 3, where 3 holds only tags, level 3 tries 3 and then answers with the text and
  // level of 2.
  for (const row of reached.sort((a, b) => b.level - a.level)) {
    const text = plainText(row.desc);
    if (text !== null) return { text, level: row.level };
  }
  const summary = plainText(displayEffect);
  // The null level tells the caller that this is the summary and not the text of a board level.
  return summary === null ? null : { text: summary, level: null };
}

function catalogInfo(catalog: Catalog | null): CatalogInfo {
  // Undefined without a catalog, which turns the facts below into null and the list of files into
  // an empty one.
  const facts = catalog?.describeBuild();
  const ripper = facts?.ripper;
  const icons = facts?.icons;
  // The fields are picked one by one, so a fact added to the build description does not reach
  // `CatalogInfo` until it is named here.
  return {
    present: catalog !== null,
    locale: catalog?.locale ?? DEFAULT_LOCALE,
    locales: CATALOG_LOCALES,
    build: facts?.build ?? null,
    patchDate: facts?.patchDate ?? null,
    // The application never sets another address.
    iconBaseUrl: DEFAULT_ICON_BASE_URL,
    files: Object.entries(facts?.files ?? {}).map(([name, { entries, build }]) => ({ name, entries, build })),
    icons: icons
      ? { fileCount: icons.fileCount, totalBytes: icons.totalBytes, budgetBytes: icons.budgetBytes }
      : null,
    ripper: ripper
      ? { head: ripper.head, bridgesCommit: ripper.bridgesCommit, bridgesDirty: ripper.bridgesDirty }
      : null,
    art: catalogArt(catalog),
  };
}
