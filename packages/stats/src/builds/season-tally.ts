// Checks and counts the builds of one ranked season, a unit of one player each.
import type { RowContext } from './band-block.ts';
import { CellTally } from './cells.ts';
import { addUp } from './counts.ts';
import type { Band, BuildUnit, SeasonCellDoc } from './types.ts';
import {
  type DroppedCounts,
  isHard,
  reasonToDrop,
  type ViolationKind,
  violationsOf,
} from './usable-builds.ts';

/** The lowest rating of the top band. */
export const RANKED_TOP_BAND_MIN_RATING = 3200;
/** The window counts all builds as of one season. */
export const LOCAL_SEASON_KEY = 'local';
/** Ranked play has no boss: every cell stands under this one. */
const RANKED_CELL_ID = 0;
/** Season ids are counted from here in the order of the seasons. */
const RANKED_SEASON_ID_BASE = 2000;

/** What the checks found in builds, and how many they dropped. */
export interface BuildFindings {
  dropped: DroppedCounts;
  invariants: {
    total: number;
    violating: number;
    /** Builds with more wrong than a number of substats. */
    hard: number;
    byKind: Partial<Record<ViolationKind, number>>;
  };
}

export function noFindings(): BuildFindings {
  return {
    dropped: { pieces: 0, board: 0, filler: 0, invariant: 0 },
    invariants: { total: 0, violating: 0, hard: 0, byKind: {} },
  };
}

export function addFindings(sum: BuildFindings, { dropped, invariants }: BuildFindings): void {
  addUp(sum.dropped, dropped);
  sum.invariants.total += invariants.total;
  sum.invariants.violating += invariants.violating;
  sum.invariants.hard += invariants.hard;
  addUp(sum.invariants.byKind, invariants.byKind);
}

export function bandOf(rating: number | null): Band {
  return rating !== null && rating >= RANKED_TOP_BAND_MIN_RATING ? 'top' : 'field';
}

export class SeasonTally {
  readonly findings = noFindings();
  readonly #seasonId: number;
  readonly #tally: CellTally;

  /** The place is the season's in the order of the seasons. */
  constructor(place: number, context: Omit<RowContext, 'seasonId'>) {
    this.#seasonId = RANKED_SEASON_ID_BASE + place;
    this.#tally = new CellTally({ ...context, seasonId: this.#seasonId, view: 'overall' });
  }

  /** Takes a build with the templates of its whole side. */
  add(unit: BuildUnit, band: Band, lineup: readonly number[]): void {
    const { dropped, invariants } = this.findings;
    const violations = violationsOf(unit);
    const reason = reasonToDrop(unit, violations);
    invariants.total++;
    if (violations.length > 0) invariants.violating++;
    if (violations.some(isHard)) invariants.hard++;
    for (const kind of violations) invariants.byKind[kind] = (invariants.byKind[kind] ?? 0) + 1;
    if (reason) dropped[reason]++;
    this.#tally.add({
      raidGroupId: RANKED_CELL_ID,
      band,
      starChallenge: null,
      characters: lineup.map((gameId) => ({ gameId })),
      usable: reason ? [] : [unit],
    });
  }

  cells(seasonKey: string): SeasonCellDoc[] {
    return this.#tally.docs().map((doc) => ({ ...doc, seasonKey, seasonId: this.#seasonId }));
  }
}
