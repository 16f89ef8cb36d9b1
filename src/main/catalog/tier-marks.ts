// Labels the ranked tiers in the player's language; without a catalog, the built-in ones in English.
import { type Catalog, type TierEntry, textIn } from '@orvane/catalog';
import type { TierMark } from '@orvane/shared';
import { divisionNumeral, type TierBracket, type TierTable, tierForRating, tierLabel } from '@orvane/stats';

/**
 * The game's texts for a tier with its division, by tier in lower case: the catalog writes "grandMaster". The ids are
 * written out, so that a search for one finds its use.
 */
const TIER_NUMBER_TERM: ReadonlyMap<string, string> = new Map([
  ['bronze', 'SI_BRONZE_NUMBER'],
  ['silver', 'SI_SILVER_NUMBER'],
  ['gold', 'SI_GOLD_NUMBER'],
  ['platinum', 'SI_PLATINUM_NUMBER'],
  ['diamond', 'SI_DIAMOND_NUMBER'],
  ['master', 'SI_MASTER_NUMBER'],
  ['grandmaster', 'SI_GRANDMASTER_NUMBER'],
]);

/** Where the catalog does not say whether the rotation list counts in a tier, `table` does. */
export function marksOf(catalog: Catalog | null, table: TierTable): TierMark[] {
  if (catalog === null) return table.brackets.map(builtInMark);
  return catalog.tiers().map((row) => ({
    key: row.key,
    label: tierMarkLabel(catalog, row),
    scoreMin: row.scoreMin,
    rotationBan: row.rotationBan ?? tierForRating(row.scoreMin, table)?.rotationBan ?? false,
  }));
}

export function builtInMark(bracket: TierBracket): TierMark {
  const { tier, division, scoreMin, rotationBan } = bracket;
  return { key: `${tier}-${division}`, label: tierLabel(bracket), scoreMin, rotationBan };
}

function tierMarkLabel(catalog: Catalog, row: TierEntry): string {
  const name = catalog.pick(row.name) ?? capitalise(row.tier);
  if (row.tier === 'eternium') return name;
  const numeral = divisionNumeral(row.division);
  // In English the numeral follows the name whatever the game's text says, as in the built-in labels.
  const term = catalog.locale === 'en' ? undefined : TIER_NUMBER_TERM.get(row.tier.toLowerCase());
  const template = term === undefined ? null : textIn(catalog.strings(term), catalog.locale);
  return template?.includes('{0}') ? template.replace('{0}', numeral) : `${name} ${numeral}`;
}

function capitalise(word: string): string {
  return word.charAt(0).toUpperCase() + word.slice(1);
}
