// The addresses of the pictures that belong to no single thing: stars, stats, classes and elements.
import { type Catalog, UNIT_CLASSES, UNIT_ELEMENTS } from '@orvane/catalog';
import type { CatalogArt, SheetStat } from '@orvane/shared';

const SHEET_STAT_KEYS: Readonly<Record<SheetStat, string>> = {
  atk: 'NST_ATK',
  hp: 'NST_HP',
  def: 'NST_DEF',
  spd: 'NST_TURN_SPEED',
  crit_rate: 'NST_RATE_CRITICAL',
  crit_dmg: 'NST_RATE_CRITICAL_DAMAGE',
  eff_rate: 'NST_RATE_EFFECT_HIT',
  eff_resist: 'NST_RATE_EFFECT_EVADE',
};

/**
 * Null beside the name of a class or element says that the catalog lacks this picture. Without a catalog the answer is
 * what the page begins with: no address, and no names.
 */
export function catalogArt(catalog: Catalog | null): CatalogArt {
  const icon = (kind: string, name: string) => catalog?.iconUrl(kind, name) ?? null;
  const pictures = (prefix: string, names: readonly string[]) =>
    Object.fromEntries((catalog ? names : []).map((name) => [name, icon('ui', `${prefix}-${name}`)]));
  return {
    limitBreakStarOn: icon('ui', 'limit-break-star-on'),
    limitBreakStarOff: icon('ui', 'limit-break-star-off'),
    sigilBadge: icon('ui', 'stellar-sigil-badge'),
    stats: Object.fromEntries(
      Object.entries(SHEET_STAT_KEYS).map(([stat, name]) => [stat, icon('stat', name)]),
    ) as CatalogArt['stats'],
    classes: pictures('class', UNIT_CLASSES),
    elements: pictures('element', UNIT_ELEMENTS),
    squares: pictures('square', UNIT_ELEMENTS),
  };
}
