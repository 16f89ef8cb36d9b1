// Folds the builds of one Champion one at a time, since all builds of a large history do not fit into memory together.
import type { LinedUpBuild } from '@orvane/store/types';
import { toBuildUnit } from './build-unit.ts';
import { computeCharacterBuilds } from './cards.ts';
import { LOCAL_SEASON_KEY, wireUnitOf } from './local.ts';
import { type BuildFindings, SeasonTally } from './season-tally.ts';
import { learnSets } from './set-context.ts';
import type { Band, ChampionBuildCard, SetContext, SkipRecord } from './types.ts';

export interface ChampionFold extends BuildFindings {
  /** How many builds were added, one of each player. */
  rows: number;
  /** Null when there are too few builds for one. */
  card: ChampionBuildCard | null;
  /** Says that there are too few builds for a card. Null when there is a card, or no usable build at all. */
  skipped: SkipRecord | null;
}

export class ChampionTally {
  readonly #catalog: SetContext;
  readonly #season: SeasonTally;
  #rows = 0;

  constructor(catalog: SetContext) {
    // A copy, because `learnSets` writes into it.
    this.#catalog = { ...catalog, itemToSet: { ...catalog.itemToSet } };
    this.#season = new SeasonTally(0, { ...this.#catalog, isBrief: true });
  }

  /** Takes one build of each player. */
  add(build: LinedUpBuild, band: Band): void {
    this.#rows++;
    learnSets(this.#catalog.itemToSet, build);
    const mates = build.lineup.map((gameId) => ({ gameId }));
    this.#season.add([{ band, unit: toBuildUnit(wireUnitOf(build)), mates }]);
  }

  fold(): ChampionFold {
    const cells = this.#season.cells(LOCAL_SEASON_KEY, null);
    const { docs, skipped } = computeCharacterBuilds(cells, { sets: this.#catalog.sets });
    return {
      ...this.#season.findings,
      rows: this.#rows,
      card: docs[0] ?? null,
      skipped: skipped[0] ?? null,
    };
  }
}
