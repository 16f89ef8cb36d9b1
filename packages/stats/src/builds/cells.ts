// Folds a season's boards into one cell per boss: how its teams did, and how each unit was built.
import { textAsc } from '@orvane/base';
import { addUnitRow, type BandAcc, bandBlockOf, newBandAcc, type RowContext } from './band-block.ts';
import { type Counts, inc, objFromMap } from './counts.ts';
import { percentile, round1, roundScore } from './rounding.ts';
import type { BandStats, BossBuildsDoc, BuildUnit, Composition, Era, UsableTeam } from './types.ts';

interface CellContext extends Partial<RowContext> {
  seasonId: number;
  /** "overall", or the name of one server. */
  view: string;
  minUses?: number;
}

/** The fewest appearances for a unit's builds to be shown. */
const MIN_USES = { overall: 10, server: 5 };
/** The fewest scores for a median, and the fewest rows for a unit's top or field block. */
const BAND_MIN_N = 5;
const COMP_MIN_COUNT = 2;
const COMPS_MAX = 8;
const MODIFIER_ERA_SEASON_ID = 1016;
const STAGE_ERA_FROM_SEASON_ID = 1017;

type BandName = 'all' | 'top' | 'field';

/** What was seen of one boss. */
interface BossAcc {
  teamCount: number;
  scores: Record<BandName, number[]>;
  challenges: Record<BandName, number[]>;
  comps: Record<BandName, Counts>;
  units: Map<string, UnitAcc>;
}

interface UnitAcc {
  gameId: number;
  slug: string | null;
  bands: Record<BandName, BandAcc>;
}

function minUsesFor(view: string): number {
  return view === 'overall' ? MIN_USES.overall : MIN_USES.server;
}

/** How the season's bosses were made harder. */
function eraOf(seasonId: number): Era {
  if (seasonId >= STAGE_ERA_FROM_SEASON_ID) return 'stage';
  return seasonId === MODIFIER_ERA_SEASON_ID ? 'modifier' : 'none';
}

/** Counts the boards of all servers together. The builds of ranked play come to `CellTally` one by one. */
export function computeCosmoBuilds(
  teamsByServer: Readonly<Record<string, readonly UsableTeam[]>>,
  context: CellContext,
): BossBuildsDoc[] {
  const tally = new CellTally(context);
  for (const team of Object.values(teamsByServer).flat()) tally.add(team);
  return tally.docs();
}

/** Counts teams one by one, so that their builds need not be in memory together. */
export class CellTally {
  readonly #context: CellContext & RowContext;
  readonly #bosses = new Map<number, BossAcc>();

  constructor(context: CellContext) {
    this.#context = { itemToSet: {}, itemInfo: null, ...context };
  }

  add(team: UsableTeam): void {
    if (team.raidGroupId === null) return;
    const boss = this.#bosses.getOrInsertComputed(team.raidGroupId, newBossAcc);
    addTeam(boss, team, this.#context);
    for (const unit of team.usable) {
      const entry = boss.units.getOrInsertComputed(keyOf(unit), () => newUnitAcc(unit.gameId));
      entry.slug ??= unit.slug ?? null;
      for (const band of ['all', team.band] as const) {
        addUnitRow(entry.bands[band], unit, team, this.#context);
      }
    }
  }

  docs(): BossBuildsDoc[] {
    const { seasonId, view, minUses = minUsesFor(view) } = this.#context;
    return [...this.#bosses]
      .sort(([a], [b]) => a - b)
      .map(([raidGroupId, boss]) => bossDoc(raidGroupId, boss, eraOf(seasonId), minUses));
  }
}

function newBossAcc(): BossAcc {
  return {
    teamCount: 0,
    scores: { all: [], top: [], field: [] },
    challenges: { all: [], top: [], field: [] },
    comps: { all: new Map(), top: new Map(), field: new Map() },
    units: new Map(),
  };
}

function newUnitAcc(gameId: number): UnitAcc {
  return {
    gameId,
    slug: null,
    bands: { all: newBandAcc(), top: newBandAcc(), field: newBandAcc() },
  };
}

function addTeam(boss: BossAcc, team: UsableTeam, { isBrief }: CellContext): void {
  const { band, score, starChallenge, characters } = team;
  const ids = isBrief ? [] : characters.map(({ gameId }) => gameId).sort((a, b) => a - b);
  boss.teamCount++;
  for (const name of ['all', band] as const) {
    if (score !== undefined) boss.scores[name].push(score);
    if (starChallenge !== null) boss.challenges[name].push(starChallenge);
    if (ids.length > 0) inc(boss.comps[name], ids.join());
  }
}

/** The unit's key in documents and cards. The prefix says that it is the game's id. */
function keyOf({ gameId }: BuildUnit): string {
  return `g:${gameId}`;
}

function bossDoc(raidGroupId: number, boss: BossAcc, era: Era, minUses: number): BossBuildsDoc {
  const statsOf = (band: BandName) => bandStatsOf(boss.scores[band], boss.challenges[band], era);
  const [top, field, all] = [topComps(boss.comps.top), topComps(boss.comps.field), topComps(boss.comps.all)];
  const units = [...boss.units].sort(
    ([a, first], [b, second]) => second.bands.all.n - first.bands.all.n || textAsc(a, b),
  );
  const shown = units.filter(([, { bands }]) => bands.all.n >= minUses);
  return {
    raidGroupId,
    era,
    scoreOnly: era === 'none',
    teamCount: boss.teamCount,
    hiddenUnits: units.length - shown.length,
    bands: { top: statsOf('top'), field: statsOf('field'), all: statsOf('all') },
    comps: {
      top: top.comps,
      field: field.comps,
      all: all.comps,
      otherCount: { top: top.otherCount, field: field.otherCount, all: all.otherCount },
    },
    presence: objFromMap(boss.units, ({ bands }) => ({ all: bands.all.n, top: bands.top.n })),
    units: shown.map(([key, { gameId, slug, bands }]) => ({
      key,
      ...(slug !== null && { slug }),
      gameId,
      bands: {
        all: bandBlockOf(bands.all),
        ...(bands.top.n >= BAND_MIN_N && { top: bandBlockOf(bands.top) }),
        ...(bands.field.n >= BAND_MIN_N && { field: bandBlockOf(bands.field) }),
      },
    })),
  };
}

export function bandStatsOf(scores: readonly number[], challenges: readonly number[], era: Era): BandStats {
  const stats: BandStats = { n: scores.length };
  if (scores.length >= BAND_MIN_N) {
    const sorted = scores.toSorted((a, b) => a - b);
    stats.medianScore = roundScore(percentile(sorted, 0.5)!);
    stats.scoreRange = [roundScore(sorted[0]!), roundScore(sorted.at(-1)!)];
  }
  if (challenges.length === 0) return stats;
  if (era === 'stage') {
    const mix: Counts = new Map();
    for (const level of challenges) inc(mix, level);
    stats.stageMix = objFromMap(mix);
    stats.medianStage = round1(
      percentile(
        challenges.toSorted((a, b) => a - b),
        0.5,
      )!,
    );
  } else if (era === 'modifier') {
    stats.modifierMax = Math.max(...challenges);
  }
  return stats;
}

/** The teams that recur, the most frequent first, and how many teams did not. */
export function topComps(compCounts: Counts): { comps: Composition[]; otherCount: number } {
  let otherCount = 0;
  const recurring: [string, number][] = [];
  for (const [comp, count] of compCounts) {
    if (count >= COMP_MIN_COUNT) recurring.push([comp, count]);
    else otherCount += count;
  }
  const comps = recurring
    .sort(([a, inA], [b, inB]) => inB - inA || textAsc(a, b))
    .slice(0, COMPS_MAX)
    .map(([comp, count]) => ({ units: comp.split(',').map(Number), count }));
  return { comps, otherCount };
}
