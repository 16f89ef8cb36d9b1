// Folds all builds of a store at once. The window cannot do that, as those of a large history do not fit into memory: it
// folds them one by one (champion-fold.ts), and tests hold that to what is answered here.
import type { StoredUnitBuild } from '@orvane/store/types';
import { playerOf, toBuildUnit } from './build-unit.ts';
import { computeCharacterBuilds } from './cards.ts';
import {
  addFindings,
  type BuildFindings,
  bandOf,
  LOCAL_SEASON_KEY,
  noFindings,
  SeasonTally,
} from './season-tally.ts';
import { learnSets } from './set-context.ts';
import type { Band, ChampionBuildCard, SetContext, SkipRecord } from './types.ts';
import { blowsFuse } from './usable-builds.ts';

type SeasonOf = (playedAt: string) => string;

export interface LocalFoldOptions {
  catalog: SetContext;
  seasonOf?: SeasonOf;
  /** Oldest first. */
  seasonOrder?: readonly string[];
}

interface LocalFold {
  report: BuildFindings & {
    rows: number;
    players: number;
    /** Seasons with rows that have no place in the order of the seasons. */
    unknownSeasons: string[];
    invariants: { fuse: boolean };
  };
  cards: ChampionBuildCard[];
  skipped: SkipRecord[];
}

interface KeptUnit<Unit extends StoredUnitBuild = StoredUnitBuild> {
  unit: Unit;
  band: Band;
}

const localSeason: SeasonOf = () => LOCAL_SEASON_KEY;

export function foldLocalBuilds(rows: readonly StoredUnitBuild[], options: LocalFoldOptions): LocalFold {
  const { seasonOf = localSeason, seasonOrder = [LOCAL_SEASON_KEY] } = options;
  const catalog = { ...options.catalog, itemToSet: { ...options.catalog.itemToSet } };
  for (const row of rows) learnSets(catalog.itemToSet, row);
  const lineups = Map.groupBy(rows, sideOf);
  const kept = keptBuilds(rows, seasonOf);
  const seasons = Map.groupBy(kept, ({ unit }) => seasonOf(unit.playedAt));
  const findings = noFindings();
  const cells = seasonOrder.flatMap((seasonKey, place) => {
    const season = new SeasonTally(place, { ...catalog, isBrief: false });
    for (const { unit, band } of seasons.get(seasonKey) ?? []) {
      const lineup = lineups.get(sideOf(unit))!.map(({ templateId }) => templateId);
      season.add(toBuildUnit(unit), band, lineup);
    }
    addFindings(findings, season.findings);
    return season.cells(seasonKey);
  });
  const { docs, skipped } = computeCharacterBuilds(cells, catalog);
  const { total, hard } = findings.invariants;
  return {
    report: {
      rows: kept.length,
      players: new Set(rows.map(playerOf)).size,
      unknownSeasons: [...seasons.keys()].filter((season) => !seasonOrder.includes(season)),
      dropped: findings.dropped,
      invariants: { ...findings.invariants, fuse: blowsFuse(hard, total) },
    },
    cards: docs,
    skipped,
  };
}

function sideOf({ matchId, team }: StoredUnitBuild): string {
  return `${matchId}|${team}`;
}

/** Each player's newest build of each unit in a season, before any check. */
export function keptBuilds<Unit extends StoredUnitBuild>(
  rows: readonly Unit[],
  seasonOf: SeasonOf = localSeason,
): KeptUnit<Unit>[] {
  const kept = new Map<string, Unit>();
  for (const unit of rows) {
    const key = `${seasonOf(unit.playedAt)}|${playerOf(unit)}|${unit.templateId}`;
    const earlier = kept.get(key);
    if (!earlier || isNewer(unit, earlier)) kept.set(key, unit);
  }
  return [...kept.values()].map((unit) => ({ unit, band: bandOf(unit.rating) }));
}

/** Match ids decide between equal times. */
function isNewer(build: StoredUnitBuild, kept: StoredUnitBuild): boolean {
  return build.playedAt === kept.playedAt ? build.matchId > kept.matchId : build.playedAt > kept.playedAt;
}
