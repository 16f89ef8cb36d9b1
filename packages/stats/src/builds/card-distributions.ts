// How a Champion's builds are spread over skill levels, limit breaks, sigil stages, Journey points and teammates.
import { JOURNEY_KEYS } from '../stat-keys.ts';
import {
  addCounts,
  type CountRecord,
  type Counts,
  modalOf,
  objFromMap,
  sumOf,
  topEntries,
} from './counts.ts';
import { round1, round4 } from './rounding.ts';
import type { BandBlock, ChampionBuildCard } from './types.ts';

/** The average that counts as "at the cap". It lies below the cap, 1500, which few groups of players reach exactly. */
const JOURNEY_CAP_AVG = 1200;
const TEAMMATES_MAX = 3;
/**
 * A share of exactly one half is enough, so a tuple taken by 5 of 10 rows is still shown.
 */
const MODAL_TUPLE_MIN_SHARE = 0.5;

/**
 * Adds up the counts of the blocks first and takes shares and averages from the sums, so a boss
 * with many rows weighs more than one with few. foldChampion passes only the blocks of the
 * displayed season.
 */
export function distributionsOf(
  blocks: readonly BandBlock[],
): Pick<ChampionBuildCard, 'skills' | 'limitBreak' | 'sigil' | 'journey' | 'teamedWith'> {
  const summed = (pick: (block: BandBlock) => CountRecord): Counts => {
    const counts: Counts = new Map();
    for (const block of blocks) addCounts(counts, pick(block));
    return counts;
  };
  const tuple = modalOf(summed(({ skills }) => skills.tuples));
  const limitBreak = summed((block) => block.limitBreak);
  const stars = modalOf(limitBreak);
  const sigil = summed((block) => block.sigil);
  const sigilRows = sumOf(sigil);
  // The keys are levels and the values are rows. With 2 rows at level 0 and 4 rows at level 3 the
  // sum is 12, and the average below is 12 / 6 = 2.
  const sigilLevels = [...sigil].reduce((sum, [level, rows]) => sum + Number(level) * rows, 0);
  const journey = summed((block) => block.journey.sum);
  // The sums hold points, not rows, so the rows are counted apart to divide by. Without rows atCap
  // is false. A stat missing from the sums counts as 0 points, which also keeps atCap false.
  const journeyRows = blocks.reduce((sum, block) => sum + block.journey.n, 0);
  return {
    skills: {
      attack: { dist: objFromMap(summed(({ skills }) => skills.attack)) },
      special: { dist: objFromMap(summed(({ skills }) => skills.special)) },
      hyper: { dist: objFromMap(summed(({ skills }) => skills.hyper)) },
      ...(tuple &&
        tuple.share >= MODAL_TUPLE_MIN_SHARE && {
          modalTuple: { tuple: tuple.key, share: round4(tuple.share) },
        }),
    },
    limitBreak: {
      dist: objFromMap(limitBreak),
      mode: stars && Number(stars.key),
      modeShare: round4(stars?.share ?? 0),
    },
    sigil: { dist: objFromMap(sigil), avg: sigilRows === 0 ? 0 : round1(sigilLevels / sigilRows) },
    journey: {
      atCap:
        journeyRows > 0 &&
        JOURNEY_KEYS.every((key) => (journey.get(key) ?? 0) / journeyRows >= JOURNEY_CAP_AVG),
    },
    teamedWith: topEntries(
      summed((block) => block.coUnits),
      TEAMMATES_MAX,
    ).map(([id, count]) => ({ gameId: Number(id), count })),
  };
}
