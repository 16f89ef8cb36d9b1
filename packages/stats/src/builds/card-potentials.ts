// How many of a Champion's players take each potential: nearly everyone, many of them, or fewer.
import type { CountedCell } from './champion-cells.ts';
import { GATES } from './gates.ts';
import { round4 } from './rounding.ts';
import type { Gates, PotentialCount, PotentialShare, PotentialTiers, SharedFold } from './types.ts';

/** The potentials of one season's rows. */
interface SeasonPotentials {
  /**
   * Counts rows that lack a given potential too, because it is what the shares are divided by.
   */
  n: number;
  byId: Map<string, PotentialCount>;
}

/** How many of the rows take each potential, over the seasons since it was first seen. */
export function potentialSharesOf(
  cells: readonly CountedCell[],
  seasons: { displaySeasonKey: string | null; prevSeasonKey: string | null },
  shared: SharedFold,
): Omit<PotentialShare, 'rising'>[] {
  const bySeason = new Map<string, SeasonPotentials>();
  for (const { seasonKey, blocks } of cells) {
    const season = bySeason.getOrInsertComputed(seasonKey, () => ({ n: 0, byId: new Map() }));
    season.n += blocks.all.n;
    for (const [id, { count, levelSum }] of Object.entries(blocks.all.potentials)) {
      const sum = season.byId.getOrInsertComputed(id, () => ({ count: 0, levelSum: 0 }));
      sum.count += count;
      sum.levelSum += levelSum;
    }
  }
  // Null means that the season is not known or has no cells here. A season with rows in which
  // nobody took the potential gives 0 instead.
  const shareIn = (seasonKey: string | null, id: string) => {
    const season = seasonKey !== null && bySeason.get(seasonKey);
    return season ? (season.byId.get(id)?.count ?? 0) / season.n : null;
  };
  const ids = new Set([...bySeason.values()].flatMap(({ byId }) => [...byId.keys()]));
  return [...ids].map((id) => {
    // computeCharacterBuilds fills this map from the units of the documents before it folds any
    // Champion, and the assertion relies on that order.
    const firstSeenSeasonId = shared.firstSeen.get(id)!;
    const sums = { count: 0, levelSum: 0, taken: 0, rows: 0 };
    for (const { seasonKey, seasonId } of shared.sourceSeasons) {
      const season = bySeason.get(seasonKey);
      // Seasons before the potential existed must not lower its share. With 30 of 100 rows at
      // weight 1 and 0 of 100 in an older season at weight 0.5, the share is 30 / 100 if it was
      // first seen in the newer season, but 30 / 150 if it was there in both.
      if (!season || seasonId < firstSeenSeasonId) continue;
      // Once the potential has been seen, a season in which nobody took it adds 0 to the count but
      // still adds its rows.
      const { count, levelSum } = season.byId.get(id) ?? { count: 0, levelSum: 0 };
      sums.count += count;
      sums.levelSum += levelSum;
      const weight = shared.seasonWeights.get(seasonKey)!;
      sums.taken += weight * count;
      sums.rows += weight * season.n;
    }
    return {
      potenId: Number(id),
      count: sums.count,
      levelSum: sums.levelSum,
      share: sums.taken / sums.rows,
      firstSeenSeasonId,
      newestShare: shareIn(seasons.displaySeasonKey, id),
      prevShare: shareIn(seasons.prevSeasonKey, id),
    };
  });
}

export function potentialTiers(
  input: {
    shares: readonly Omit<PotentialShare, 'rising'>[];
    /** The ids that were core in the previous card. */
    prevCore?: readonly number[] | undefined;
    hasPrevSeason: boolean;
  },
  gates: Readonly<Gates> = GATES,
): PotentialTiers {
  const { shares, prevCore = [], hasPrevSeason } = input;
  // Equal shares are ordered by id, so the same input gives the same list.
  const byShare = (a: PotentialShare, b: PotentialShare) => b.share - a.share || a.potenId - b.potenId;
  const entries = shares
    .map((entry): PotentialShare => {
      // A missing previous share counts as 0, so without the check for a previous season a merely
      // popular potential would pass as rising.
      const rising =
        hasPrevSeason &&
        (entry.newestShare ?? 0) >= gates.risingNewest &&
        (entry.prevShare ?? 0) < gates.risingPrev;
      return { ...entry, rising };
    })
    .sort(byShare);
  // Two gates keep a potential from going in and out of the core on small changes. With gates of
  // 0.8 and 0.7, say, a share of 0.75 stays core if it was core in the previous card, but does not
  // become core.
  const isCore = ({ share, potenId }: PotentialShare) =>
    share >= gates.coreIn || (share >= gates.coreOut && prevCore.includes(potenId));
  const core = entries.filter(isCore);
  const others = entries.filter((entry) => !isCore(entry));
  const common = others.filter(({ share }) => share >= gates.common);

  // Every core potential is listed. The most taken of the others fill the places that are left.
  const top = [...core, ...others.slice(0, Math.max(0, gates.potentialsTop - core.length))];
  // Shares are rounded only here, after the gates have seen the exact values. The list is sorted
  // again because a potential kept in the core by the lower gate can have a smaller share than one
  // outside it.
  return {
    core: core.map(({ potenId }) => potenId),
    common: common.map(({ potenId }) => potenId),
    top: top.sort(byShare).map((entry) => ({
      ...entry,
      share: round4(entry.share),
      newestShare: entry.newestShare === null ? null : round4(entry.newestShare),
      prevShare: entry.prevShare === null ? null : round4(entry.prevShare),
    })),
  };
}
