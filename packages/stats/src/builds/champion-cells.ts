// Regroups the cells of the bosses by unit.
import type { BandCount, SeasonCell, UnitBlocks } from './types.ts';

/** One unit in one season on one boss. */
export interface ChampionCell {
  seasonKey: string;
  raidGroupId: number;
  presence: BandCount;
  slug: string | null;
  gameId: number | null;
  /** Null when the unit appeared too rarely for its builds to be counted. */
  blocks: UnitBlocks | null;
}

export type CountedCell = ChampionCell & { blocks: UnitBlocks };

/** The cell of every unit that appeared on a boss. */
export function championCells(doc: SeasonCell): [string, ChampionCell][] {
  const { seasonKey, raidGroupId } = doc;
  const units = new Map(doc.units.map((unit) => [unit.key, unit]));
  return Object.entries(doc.presence).map(([key, presence]) => {
    const { slug = null, gameId = null, bands: blocks = null } = units.get(key) ?? {};
    return [key, { seasonKey, raidGroupId, presence, slug, gameId, blocks }];
  });
}
