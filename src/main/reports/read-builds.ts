// Reads the builds of some Champions from a database: the part of the builds report that takes long.
import type { SetContext } from '@orvane/stats';
import { newestBuilds, type SqliteDriver, unknownPotentials } from '@orvane/store';
import type { BuildReach } from '@orvane/store/types';
import { rankedFiguresOf } from '../catalog/unit-sheet.ts';
import { type ChampionBuilds, ChampionTally } from './champion-builds.ts';

export interface BuildReading {
  reach: BuildReach & { unknownPotentials: number };
  champions: ChampionBuilds[];
}

/** Which Champions a reader takes. */
export interface Share {
  reader: number;
  /** The reader of each template; the first one takes those that are not named. */
  readerOf: ReadonlyMap<number, number>;
}

export const ALL: Share = { reader: 0, readerOf: new Map() };

export function readBuilds(
  driver: SqliteDriver,
  catalog: SetContext,
  { reader, readerOf }: Share,
): BuildReading {
  const tallies = new Map<number, ChampionTally>();
  const pages = newestBuilds(driver, (templateId) => (readerOf.get(templateId) ?? 0) === reader);
  for (;;) {
    const page = pages.next();
    if (page.done) {
      const unknown = reader === 0 ? unknownPotentials(driver) : 0;
      return {
        reach: { ...page.value, unknownPotentials: unknown },
        champions: Array.from(tallies.values(), (tally) => tally.result()),
      };
    }
    for (const build of page.value) {
      const tally = tallies.getOrInsertComputed(build.templateId, () => new ChampionTally(build, catalog));
      tally.add(build, () => rankedFiguresOf(build.sheet(), build.mode, false));
    }
  }
}
