// Regroups the cells of the bosses by unit.
import { textAsc } from './counts.ts';
import { noRows } from './patterns.ts';
import type { BandCount, SeasonCellDoc, UnitBlocks } from './types.ts';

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

/** The cell of every unit that a boss's document knows. */
export function championCells(doc: SeasonCellDoc): [string, ChampionCell][] {
  const { seasonKey, raidGroupId, presence } = doc;
  const units = new Map(doc.units.map((unit) => [unit.key, unit]));
  const keys = new Set([...Object.keys(presence), ...units.keys()]);
  return [...keys].sort(textAsc).map((key) => {
    const unit = units.get(key);
    const cell: ChampionCell = {
      seasonKey,
      raidGroupId,
      presence: presence[key] ?? noRows(),
      slug: unit?.slug ?? null,
      gameId: unit?.gameId ?? null,
      blocks: unit?.bands ?? null,
    };
    return [key, cell];
  });
}
