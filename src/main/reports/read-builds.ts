// Reads what players' newest builds add up to: the part of the builds report that takes long.
import { addUp, type SetContext } from '@orvane/stats';
import {
  countStandings,
  newestBuilds,
  type PlayerGroup,
  type SqliteDriver,
  unknownPotentials,
} from '@orvane/store/builds';
import type { BuildReach } from '@orvane/store/types';
import { rankedFiguresOf } from '../catalog/ranked-figures.ts';
import {
  type ChampionBuilds,
  ChampionTallies,
  type ChampionTally,
  championBuilds,
} from './champion-builds.ts';

export interface BuildReading {
  /** Of all matches. */
  standings: ReturnType<typeof countStandings>;
  reach: BuildReach & { unknownPotentials: number };
  champions: ChampionBuilds[];
}

/** What one group of players adds to it. */
export interface GroupReading {
  standings: BuildReading['standings'];
  reach: BuildReading['reach'];
  tallies: ChampionTally[];
}

/** All that is read is one state of the store: a match that changes meanwhile would be counted without its builds. */
export function readGroup(driver: SqliteDriver, catalog: SetContext, group: PlayerGroup): GroupReading {
  return driver.snapshot(() => {
    const champions = new ChampionTallies(catalog);
    const pages = newestBuilds(driver, group);
    for (;;) {
      const page = pages.next();
      if (page.done) {
        const unknown = group.reader === 0 ? unknownPotentials(driver) : 0;
        const reach = { ...page.value, unknownPotentials: unknown };
        return { standings: countStandings(driver), reach, tallies: champions.tallies() };
      }
      for (const build of page.value) {
        champions.add(build, () => rankedFiguresOf(build.sheet(), build.mode, false));
      }
    }
  });
}

export function joinReadings([first, ...others]: readonly GroupReading[], catalog: SetContext): BuildReading {
  const { standings, reach, tallies } = first!;
  for (const other of others) addUp(reach, other.reach);
  return {
    standings,
    reach,
    champions: championBuilds([tallies, ...others.map((other) => other.tallies)].flat(), catalog),
  };
}
