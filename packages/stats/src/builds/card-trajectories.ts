// The trajectories that a Champion's players take most.

import { newestSwapTest } from './boss-swap.ts';
import type { CountedCell } from './champion-cells.ts';
import { addCounts, type Counts, topEntries } from './counts.ts';
import { trajectoryCode } from './trajectories.ts';
import type { ChampionBuildCard, TrajectoryCount } from './types.ts';

const TRAJECTORIES_MAX = 3;

/** The most taken trajectories. When the bosses clearly differ in them, also those of each boss. */
export function trajectoriesOf(
  cells: readonly CountedCell[],
  seasonsDesc: readonly string[],
): Pick<ChampionBuildCard, 'trajectories' | 'trajectoryBossSplit'> {
  // These totals run over all the seasons given, while the swap test needs the same counts kept
  // apart by season and boss.
  const totals: Counts = new Map();
  const bySeason = new Map<string, Map<number, Counts>>();
  for (const { seasonKey, raidGroupId, blocks } of cells) {
    const bosses = bySeason.getOrInsertComputed(seasonKey, () => new Map());
    addCounts(totals, blocks.all.trajectories);
    addCounts(
      bosses.getOrInsertComputed(raidGroupId, () => new Map()),
      blocks.all.trajectories,
    );
  }
  const swap = newestSwapTest(bySeason, seasonsDesc);
  const trajectories = topTrajectories(totals);
  // The split is left out both when no season can be tested and when the tested bosses have no
  // strong pair.
  if (!swap?.fired) return { trajectories };
  // Lists each boss that had enough rows for the test, even one that is in no strong pair. The
  // counts come from the tested season alone, so they can be smaller than those in the list over
  // all seasons.
  const byBoss = Object.fromEntries(
    swap.bosses.map(({ raidGroupId, n, counts }) => [raidGroupId, { n, top: topTrajectories(counts) }]),
  );
  return { trajectories, trajectoryBossSplit: { seasonKey: swap.seasonKey, byBoss } };
}

function topTrajectories(counts: Counts): TrajectoryCount[] {
  return topEntries(counts, TRAJECTORIES_MAX).map(([id, count]) => ({
    potenId: Number(id),
    code: trajectoryCode(Number(id)),
    count,
  }));
}
