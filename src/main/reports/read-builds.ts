// Reads what players' newest builds add up to: the part of the builds report that takes long.
import type { SetContext } from '@orvane/stats';
import { countStandings, newestBuilds, type SqliteDriver, unknownPotentials } from '@orvane/store/builds';
import type { BuildReach } from '@orvane/store/types';
import { rankedFiguresOf } from '../catalog/ranked-figures.ts';
import { type ChampionBuilds, ChampionTallies } from './champion-builds.ts';

export interface BuildReading {
  /** Of all matches. */
  standings: ReturnType<typeof countStandings>;
  reach: BuildReach & { unknownPotentials: number };
  champions: ChampionBuilds[];
}

/**
 * Reads everything from one state of the store. Otherwise a match that is stored meanwhile could be counted without its
 * builds.
 */
export function readBuilds(driver: SqliteDriver, catalog: SetContext): BuildReading {
  return driver.snapshot(() => {
    const champions = new ChampionTallies(catalog);
    const reach = newestBuilds(driver, (build) => {
      // `false`: matches in conflict are not among the counted ones.
      champions.add(build, () => rankedFiguresOf(build.unit, build.mode, false));
    });
    return {
      standings: countStandings(driver),
      reach: { ...reach, unknownPotentials: unknownPotentials(driver) },
      champions: champions.sumUp(),
    };
  });
}
