// Checks and counts the builds of one ranked season.
import type { RowContext } from './band-block.ts';
import { CellTally } from './cells.ts';
import { addUp } from './counts.ts';
import type { Band, BoardTeam, BuildUnit, SeasonCell } from './types.ts';
import {
  checkInvariants,
  type DroppedCounts,
  filterBuildRows,
  isHard,
  type ViolationKind,
} from './usable-builds.ts';

/** Stands where builds of boss fights have their boss, as ranked play has none. */
const RANKED_CELL_ID = 0;
/** The id of the first ranked season. It lies above all season ids of boss fights. */
const RANKED_SEASON_ID_BASE = 2000;

/** One player's build of a unit, with the units of its whole side. */
export interface BuildRow {
  band: Band;
  unit: BuildUnit;
  mates: readonly Pick<BuildUnit, 'gameId'>[];
}

/** What the checks found in builds, and how many they dropped. */
export interface BuildFindings {
  dropped: DroppedCounts;
  invariants: {
    total: number;
    violating: number;
    /** Builds with a violation other than a wrong number of substats. */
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

export class SeasonTally {
  readonly findings = noFindings();
  readonly #seasonId: number;
  readonly #tally: CellTally;

  /** `place` is the season's position among all seasons; the oldest has 0. */
  constructor(place: number, context: Partial<RowContext>) {
    this.#seasonId = RANKED_SEASON_ID_BASE + place;
    this.#tally = new CellTally({ ...context, seasonId: this.#seasonId, view: 'overall' });
  }

  /** Makes each build a team of its own, so that it is checked and counted like a team of a boss fight. */
  add(rows: readonly BuildRow[]): void {
    const teams = rows.map(
      ({ band, unit }, index): BoardTeam => ({
        server: null,
        raidGroupId: RANKED_CELL_ID,
        entryIndex: index,
        bossRank: index + 1,
        band,
        starChallenge: null,
        characters: [unit],
      }),
    );
    const found = checkInvariants(teams);
    const { teams: usable, dropped } = filterBuildRows(teams, found);
    const { total, violating, byKind, violations } = found;
    const hard = new Set(violations.filter(isHard).map(({ bossRank }) => bossRank)).size;
    addFindings(this.findings, { dropped, invariants: { total, violating, hard, byKind } });
    for (const [index, team] of usable.entries()) {
      // Compositions and teammates come from the whole side.
      this.#tally.add({ ...team, characters: rows[index]!.mates });
    }
  }

  cells(seasonKey: string, sourceCapturedAt: string | null): SeasonCell[] {
    const season = { seasonKey, seasonId: this.#seasonId, sourceCapturedAt };
    return this.#tally.docs().map((doc) => ({ ...doc, ...season }));
  }
}
