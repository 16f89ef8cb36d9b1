// Tells Champions of one name apart by their titles.
import { type Catalog, type CatalogLocale, tableOf } from '@orvane/catalog';

/** The languages that write brackets at full width and without a blank. */
const FULL_WIDTH_BRACKETS: readonly CatalogLocale[] = ['ja', 'zh-CN', 'zh-TW'];

/** The names that two or more Champions show. */
export function sharedNames(catalog: Catalog): Set<string> {
  const seen = new Set<string>();
  const shared = new Set<string>();
  for (const id of Object.keys(tableOf(catalog.data.units.units))) {
    const unit = catalog.unit(id);
    if (unit?.kind !== 'champion') continue;
    if (seen.has(unit.displayName)) shared.add(unit.displayName);
    seen.add(unit.displayName);
  }
  return shared;
}

/** Some of the game's texts end in a blank, which would show at a bracket. */
export function titledName(locale: CatalogLocale, name: string, title: string): string {
  return FULL_WIDTH_BRACKETS.includes(locale)
    ? `${name.trim()}（${title.trim()}）`
    : `${name.trim()} (${title.trim()})`;
}
