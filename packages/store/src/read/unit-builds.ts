// How units were built: every fielded unit of the counted matches, and where one was last fielded.
import type { TeamName } from '@orvane/engine';
import type {
  BuildGear,
  SideFilter,
  StatRef,
  StoredUnitBuild,
  UnitBuildRef,
  UnitBuilds,
} from '../../types.ts';
import type { StoreContext } from '../context.ts';
import type { SqlInteger, SqliteDriver } from '../driver.ts';
import { idOf } from '../ids.ts';
import { statsPopulation } from './population.ts';
import { QUALIFYING_SQL } from './qualifying-matches.ts';
import type { StoredSubstat } from './sides.ts';
import { journeyOf, listOf, numbersOf } from './values.ts';

// ---- The newest build of a unit. ----

export interface UnitBuildQuery {
  templateId: number;
  side: SideFilter;
  excludeMatchId?: string | SqlInteger | null;
}

/** The latest match in which a unit fought; null when there is none. */
export function latestUnitBuild({ driver }: StoreContext, query: UnitBuildQuery): UnitBuildRef | null {
  const { templateId, side, excludeMatchId = null } = query;
  if (!Number.isInteger(templateId)) return null;
  const sideCondition =
    side === 'self' ? 'AND side = self_team' : side === 'opponent' ? 'AND side <> self_team' : '';
  const build = driver
    .prepare<UnitBuildRef>(
      `SELECT CAST(match_id AS TEXT) AS matchId, started_at AS playedAt, side AS team
       FROM matches CROSS JOIN match_units USING (match_id)
       WHERE template_id = ? AND fielded = 1 AND match_id IS NOT ? AND self_team IS NOT NULL ${sideCondition}
       ORDER BY started_at DESC, match_id DESC LIMIT 1`,
    )
    .get(templateId, idOf(excludeMatchId));
  return build ?? null;
}

// ---- All builds at once. Only tests read them, to check `newestBuilds`: a large history has too many. ----

const TIMED_CTE = `WITH counted AS (
  SELECT match_id, started_at, self_team, opponent_rating_candidate FROM matches
  WHERE ${QUALIFYING_SQL} AND started_at IS NOT NULL
)`;

interface UnitRow {
  match_id: SqlInteger;
  started_at: string;
  side: TeamName;
  is_self: 0 | 1;
  slot: number;
  pseudonym: string | null;
  observed_rating: number | null;
  candidate_rating: number | null;
  template_id: number;
  name: string | null;
  level: number | null;
  limit_break: number | null;
  sigil: number | null;
  skill_levels: string | null;
  journey: string | null;
}

interface UnitKey {
  match_id: SqlInteger;
  side: TeamName;
  slot: number;
}

interface GearRow extends UnitKey {
  template_id: number | null;
  level: number | null;
  set_id: number | null;
  main_stat_id: number | null;
  main_value_raw: number | null;
  substats: string;
}

interface PotentialRow extends UnitKey {
  potential_id: number | null;
  level: number | null;
}

export function buildUnits(context: StoreContext): UnitBuilds {
  return context.driver.snapshot(() => readBuilds(context));
}

function readBuilds(context: StoreContext): UnitBuilds {
  const { driver } = context;
  const population = statsPopulation(context);
  const counted = driver
    .prepare<{ count: number }>(`${TIMED_CTE} SELECT count(*) AS count FROM counted`)
    .get()!.count;
  const gear = partsByUnit<GearRow, BuildGear>(driver, 'match_equipment', 'gear_slot', gearOf);
  const potentials = partsByUnit<PotentialRow, StoredUnitBuild['potentials'][number]>(
    driver,
    'match_potentials',
    'ordinal',
    ({ potential_id: id, level }) => ({ id, level }),
  );
  const rows = unitRows(driver).map((row): StoredUnitBuild => {
    const isSelf = row.is_self === 1;
    const rating = isSelf ? row.observed_rating : row.candidate_rating;
    const journey = journeyOf(row.journey);
    return {
      matchId: row.match_id.toString(),
      playedAt: row.started_at,
      team: row.side,
      side: isSelf ? 'self' : 'opponent',
      player: row.pseudonym,
      rating,
      ratingSource: rating === null ? null : isSelf ? 'observed' : 'candidate',
      templateId: row.template_id,
      name: row.name,
      level: row.level,
      limitBreak: row.limit_break ?? 0,
      sigil: row.sigil ?? 0,
      skillLevels: numbersOf(row.skill_levels),
      journey: Object.keys(journey).length > 0 ? journey : null,
      potentials: potentials.get(unitKey(row)) ?? [],
      equipment: gear.get(unitKey(row)) ?? [],
    };
  });
  const sidesOf = (units: readonly StoredUnitBuild[]) =>
    new Set(units.map(({ matchId, team }) => `${matchId}|${team}`)).size;
  return {
    rows,
    denominators: {
      ...population,
      counted,
      noPlayTime: population.qualifying - counted,
      units: rows.length,
      sides: sidesOf(rows),
      sidesWithPlayer: sidesOf(rows.filter(({ player }) => player !== null)),
    },
  };
}

/** The newest match comes first, and within each match the collecting player's units. */
function unitRows(driver: SqliteDriver): UnitRow[] {
  return driver
    .prepare<UnitRow>(
      `${TIMED_CTE}
       SELECT match_id, started_at, side, side = self_team AS is_self, slot, pseudonym,
              (SELECT rating FROM rating_observations
               WHERE rating_observations.match_id = counted.match_id
               ORDER BY observed_at DESC, id DESC LIMIT 1) AS observed_rating,
              opponent_rating_candidate AS candidate_rating,
              template_id, name, match_units.level, limit_break, sigil, skill_levels, journey
       FROM counted
       JOIN match_units USING (match_id)
       LEFT JOIN match_players USING (match_id, side)
       LEFT JOIN players USING (uid)
       WHERE fielded = 1 AND template_id IS NOT NULL
       ORDER BY started_at DESC, match_id DESC, is_self DESC, slot`,
    )
    .all();
}

/** The gear or the potentials of each fielded unit, by `unitKey`. */
function partsByUnit<Row extends UnitKey, Part>(
  driver: SqliteDriver,
  table: string,
  order: string,
  partOf: (row: Row) => Part,
): Map<string, Part[]> {
  const parts = new Map<string, Part[]>();
  const rows = driver
    .prepare<Row>(
      `${TIMED_CTE}
       SELECT ${table}.* FROM counted
       JOIN match_units USING (match_id)
       JOIN ${table} USING (match_id, side, slot)
       WHERE fielded = 1
       ORDER BY match_id, side, slot, ${order}`,
    )
    .all();
  for (const row of rows) {
    parts.getOrInsertComputed(unitKey(row), () => []).push(partOf(row));
  }
  return parts;
}

function unitKey({ match_id, side, slot }: UnitKey): string {
  return `${match_id}|${side}|${slot}`;
}

function gearOf(row: GearRow): BuildGear {
  return {
    templateId: row.template_id,
    level: row.level ?? 0,
    setId: row.set_id,
    mainStat: row.main_value_raw === null ? null : { statId: row.main_stat_id, valueRaw: row.main_value_raw },
    substats: listOf<StoredSubstat>(row.substats).flatMap(statRef),
  };
}

/** Reports only use raw values, so a substat without one is left out. */
function statRef({ stat_id: statId, value_raw: valueRaw }: StoredSubstat): StatRef[] {
  return valueRaw === null ? [] : [{ statId, valueRaw }];
}
