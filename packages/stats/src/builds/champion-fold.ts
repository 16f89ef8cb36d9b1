// Folds the builds of one Champion, one after the other: those of a large history do not fit into memory together.
import type { LinedUpBuild } from '@orvane/store/types';
import { computeCharacterBuilds } from './cards.ts';
import { LOCAL_SEASON_KEY, wireUnitOf } from './local.ts';
import { type SeasonCounts, SeasonTally, signed, toBuildUnit } from './ranked.ts';
import type { Band, ChampionBuildCard, ItemToSet, SetContext, SkipRecord } from './types.ts';

export interface ChampionFold extends SeasonCounts {
  /** The builds of all players. */
  rows: number;
  /** Null when there are too few builds for one. */
  card: ChampionBuildCard | null;
  /** Null with a card, and when no build can be used. */
  skipped: SkipRecord | null;
}

/** A substat whose stat is left out. Summing up all of them would take most of the memory, and nothing shows the sums. */
const UNTOLD = { stat: null, value: 0 };

export class ChampionFolder {
  readonly #sets: SetContext['sets'];
  readonly #itemToSet: ItemToSet;
  readonly #season: SeasonTally;
  #rows = 0;

  constructor({ sets, itemToSet, itemInfo }: SetContext) {
    this.#sets = sets;
    this.#itemToSet = { ...itemToSet };
    this.#season = new SeasonTally(0, { itemToSet: this.#itemToSet, itemInfo });
  }

  /** Takes one build of each player. */
  add(build: LinedUpBuild, band: Band): void {
    this.#rows++;
    for (const { templateId, setId } of build.equipment) {
      if (templateId !== null && setId !== null) this.#itemToSet[templateId] ??= setId;
    }
    const { equipment, ...unit } = wireUnitOf(build, { potentials: 0 });
    this.#season.add([
      {
        band,
        unit: {
          ...toBuildUnit({ ...unit, equipment: [] }),
          equipment: equipment.map(({ templateId, level, mainStat, substats }) => ({
            equipId: templateId,
            enhance: level,
            mainStat: signed(mainStat),
            subStats: substats.map(() => UNTOLD),
          })),
        },
        mates: build.lineup.map((gameId) => ({ gameId })),
      },
    ]);
  }

  fold(): ChampionFold {
    const { dropped, invariants } = this.#season.counts;
    const cells = this.#season.cells(LOCAL_SEASON_KEY, null);
    const { docs, skipped } = computeCharacterBuilds(cells, {
      sets: this.#sets,
      liveSeasonKey: LOCAL_SEASON_KEY,
    });
    return { rows: this.#rows, dropped, invariants, card: docs[0] ?? null, skipped: skipped[0] ?? null };
  }
}
