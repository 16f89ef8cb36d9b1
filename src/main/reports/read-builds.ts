// Reads the builds of some Champions from a database: the part of the builds report that takes long.
import type { SetContext } from '@orvane/stats';
import { newestBuilds, type SqliteDriver, unknownPotentials } from '@orvane/store';
import type { BuildReach } from '@orvane/store/types';
import { rankedFiguresOf } from '../catalog/unit-sheet.ts';
import { type ChampionBuilds, championBuilds } from './champion-builds.ts';

export interface BuildReading {
  reach: BuildReach & { unknownPotentials: number };
  champions: ChampionBuilds[];
}

/** One reader's share of the Champions. */
export interface Share {
  reader: number;
  readers: number;
}

export function readBuilds(
  driver: SqliteDriver,
  catalog: SetContext,
  { reader, readers }: Share,
): BuildReading {
  const { reach, templateIds, read } = newestBuilds(driver, (id) => mixed(id) % readers === reader);
  const champions = templateIds.map((id) =>
    championBuilds(read(id), catalog, ({ sheet, mode }) => rankedFiguresOf(sheet(), mode, false)),
  );
  return { reach: { ...reach, unknownPotentials: reader === 0 ? unknownPotentials(driver) : 0 }, champions };
}

/** Spreads template ids evenly, whatever step the game numbers them in. */
function mixed(templateId: number): number {
  return Math.imul(templateId, 0x9e3779b1) >>> 16;
}
