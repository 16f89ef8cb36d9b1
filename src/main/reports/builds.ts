// Makes the builds report out of what the Champions' builds add up to, with names and pictures put in.
import { textAsc } from '@orvane/base';
import type {
  BuildCard,
  BuildPattern,
  BuildsReport,
  CodedMessage,
  StatCount,
  ValueCount,
} from '@orvane/shared';
import {
  addFindings,
  blowsFuse,
  type ChampionBuildCard,
  type CountRecord,
  GATES,
  noFindings,
  type PatternDoc,
  PERCENTILE_MIN_N,
  RANKED_TOP_BAND_MIN_RATING,
  round1,
  type SetContext,
} from '@orvane/stats';
import type { BuildDenominators, LinedUpBuild, StoredUnitBuild, UnitBuilds } from '@orvane/store/types';
import type { RankedFigure } from '../catalog/ranked-figures.ts';
import type { CatalogView } from '../catalog/view-types.ts';
import { type ChampionBuilds, ChampionTallies } from './champion-builds.ts';

/** What is known of gear sets, and from where. */
export interface SetCatalog {
  context: SetContext;
  source: CodedMessage;
}

/** How much the Champions' builds cover. */
interface BuildCounts extends BuildDenominators {
  knownPlayers: number;
  /** Potentials whose id was not decoded. */
  unknownPotentials: number;
}

/** What is asked of the sample data. */
export interface BuildQueries {
  buildUnits(): UnitBuilds;
  /** The figures of the unit's ranked sheet; null when the sheet is held or the unit is not found. */
  rankedFigures(unit: StoredUnitBuild): RankedFigure[] | null;
}

/** For sample data, whose builds all fit into memory. */
export function buildBuildsReport(
  queries: BuildQueries,
  view: CatalogView,
  catalog: SetCatalog,
): BuildsReport {
  const { rows, denominators } = queries.buildUnits();
  const champions = new ChampionTallies(catalog.context);
  for (const build of withLineups(rows)) champions.add(build, () => queries.rankedFigures(build));
  const counts = {
    ...denominators,
    knownPlayers: new Set(rows.flatMap(({ player }) => player ?? [])).size,
    unknownPotentials: rows.flatMap(({ potentials }) => potentials).filter(({ id }) => id === null).length,
  };
  return reportOf(champions.sumUp(), counts, view, catalog);
}

function withLineups(rows: readonly StoredUnitBuild[]): LinedUpBuild[] {
  const lineups = new Map<string, number[]>();
  return rows.map((row) => {
    const lineup = lineups.getOrInsertComputed(`${row.matchId}|${row.team}`, () => []);
    lineup.push(row.templateId);
    return { ...row, lineup };
  });
}

export function reportOf(
  champions: readonly ChampionBuilds[],
  counts: BuildCounts,
  view: CatalogView,
  { context, source }: SetCatalog,
): BuildsReport {
  const { matches, qualifying, excluded, knownPlayers, ...reach } = counts;
  const findings = noFindings();
  for (const champion of champions) addFindings(findings, champion);
  const { dropped, invariants } = findings;
  return {
    denominators: {
      ...reach,
      rows: champions.reduce((sum, { rows }) => sum + rows, 0),
      players: champions.reduce((sum, { unknownPlayers }) => sum + unknownPlayers, knownPlayers),
      dropped,
    },
    gates: {
      thinMinN: GATES.thinMinN,
      fullCardEss: GATES.fullCardEss,
      fullCardEssWithN: GATES.fullCardEssWithN,
      percentileMinN: PERCENTILE_MIN_N,
      topMinRating: RANKED_TOP_BAND_MIN_RATING,
    },
    invariants: { ...invariants, fuse: blowsFuse(invariants.hard, invariants.total) },
    catalog: { items: Object.keys(context.itemToSet).length, sets: Object.keys(context.sets).length, source },
    champions: championRows(champions, view),
    population: { matches, qualifying, excluded },
  };
}

/** Champions with a card come first, then those with more players. Ties go by the id as text, as among cards. */
function championRows(champions: readonly ChampionBuilds[], view: CatalogView): BuildsReport['champions'] {
  return champions
    .flatMap(({ card, skipped, templateId, name, stats }) => {
      const found = card ?? skipped;
      if (!found) return [];
      const unit = view.unitRef(templateId);
      return {
        unit: { ...unit, name: unit.name ?? name },
        players: found.n.all,
        top: found.n.top,
        ess: card?.n.ess ?? skipped!.ess,
        status: statusOf(card),
        tier: card?.tier ?? null,
        card: card && cardOf(card, stats, view),
      };
    })
    .sort(
      (a, b) =>
        Number(b.card !== null) - Number(a.card !== null) ||
        b.players - a.players ||
        textAsc(`${a.unit.templateId}`, `${b.unit.templateId}`),
    );
}

function statusOf(card: ChampionBuildCard | null): BuildsReport['champions'][number]['status'] {
  if (card === null) return 'below';
  return card.tier === 'thin' ? 'thin' : 'full';
}

// ---- One card. ----

function cardOf(card: ChampionBuildCard, stats: BuildCard['stats'], view: CatalogView): BuildCard {
  const { potentials, skills, limitBreak, sigil } = card;
  const tierOf = (id: number) =>
    potentials.core.includes(id) ? 'core' : potentials.common.includes(id) ? 'common' : null;
  return {
    patterns: card.patterns.map((pattern) => patternOf(pattern, view)),
    otherShare: card.otherShare,
    potentials: potentials.top.map(({ potenId, count, levelSum, share, rising }) => {
      const { name = null, icon = null } = view.potential(potenId) ?? {};
      return {
        potentialId: potenId,
        name,
        icon,
        count,
        avgLevel: round1(levelSum / count),
        share,
        tier: tierOf(potenId),
        rising,
      };
    }),
    trajectories: card.trajectories.map(({ potenId, code, count }) => {
      return { potentialId: potenId, code, name: view.potential(potenId)?.name ?? null, count };
    }),
    stats,
    skills: {
      attack: valuesOf(skills.attack.dist),
      special: valuesOf(skills.special.dist),
      hyper: valuesOf(skills.hyper.dist),
      modalTuple: skills.modalTuple ?? null,
    },
    limitBreak: { ...limitBreak, dist: valuesOf(limitBreak.dist) },
    sigil: { ...sigil, dist: valuesOf(sigil.dist) },
    journey: card.journey,
    teamedWith: card.teamedWith.map(({ gameId, count }) => ({ unit: view.unitRef(gameId), count })),
  };
}

function patternOf(pattern: PatternDoc, view: CatalogView): BuildPattern {
  const { id, anchor, ring, order, n, share, niche, twoPiece, mains } = pattern;
  return {
    id,
    anchor: anchor && {
      setId: anchor.setId,
      set: view.set(anchor.setId),
      pieces: valuesOf(anchor.pieces),
    },
    ring,
    order,
    n,
    share,
    niche,
    twoPiece: mostFirst(twoPiece).map(([key, count]) => {
      const setId = key === 'none' ? null : Number(key);
      return { setId, set: view.set(setId), count };
    }),
    mains: { necklace: statsOf(mains.necklace), shoes: statsOf(mains.shoes) },
  };
}

function valuesOf(distribution: CountRecord): ValueCount[] {
  return Object.entries(distribution)
    .map(([value, count]) => ({ value: Number(value), count }))
    .sort((a, b) => a.value - b.value);
}

function statsOf(counts: CountRecord): StatCount[] {
  return mostFirst(counts).map(([stat, count]) => ({ stat, count }));
}

/** Ties among sets go by number, with "none" first. Ties among stats go by text, as their `place` is NaN. */
function mostFirst(counts: CountRecord): [string, number][] {
  const place = (key: string) => (key === 'none' ? -1 : Number(key));
  return Object.entries(counts).sort(
    ([a, countA], [b, countB]) => countB - countA || place(a) - place(b) || textAsc(a, b),
  );
}
