// Reads how each player last built each unit.
import type { TeamName } from '@orvane/engine';
import type {
  BuildGear,
  BuildReach,
  GearLine,
  LinedUpBuild,
  StatLine,
  StatRef,
  StoredUnitDetail,
} from '../../types.ts';
import type { SqlInteger, SqliteDriver } from '../driver.ts';
import { QUALIFYING_SQL } from './qualifying-matches.ts';
import { isFielded, readSides, readUnit } from './sides.ts';

interface NewestBuild extends LinedUpBuild {
  mode: string;
  /** What the unit's stat sheet is made from. */
  unit: StoredUnitDetail;
}

interface CountedMatch {
  match_id: SqlInteger;
  started_at: string;
  self_team: TeamName;
  mode: string;
  self_rating: number | null;
  opponent_rating: number | null;
}

/**
 * Goes through the counted matches, the newest first. `take` gets each player's newest build of each unit, and all
 * builds of unknown players: one by one, because those of a large history do not fit into memory. The answer says how
 * many matches, units and players there were.
 */
export function newestBuilds(driver: SqliteDriver, take: (build: NewestBuild) => void): BuildReach {
  const reach: BuildReach = { counted: 0, units: 0, sides: 0, sidesWithPlayer: 0, knownPlayers: 0 };
  /** The unit templates that were already found, by player. */
  const seen = new Map<string, Set<number>>();
  for (const match of countedMatches(driver)) {
    reach.counted++;
    for (const side of Object.values(readSides(driver, match.match_id))) {
      const units = side.units.filter((unit) => isFielded(unit) && unit.template_id !== null);
      if (units.length === 0) continue;
      const player = side.player?.pseudonym ?? null;
      reach.sides++;
      reach.units += units.length;
      if (player !== null) reach.sidesWithPlayer++;
      const known = player === null ? null : seen.getOrInsertComputed(player, () => new Set());
      const isSelf = side.team === match.self_team;
      const rating = isSelf ? match.self_rating : match.opponent_rating;
      const lineup = units.map((unit) => unit.template_id!);
      for (const row of units) {
        const templateId = row.template_id!;
        if (known?.has(templateId)) continue;
        known?.add(templateId);
        const unit = readUnit(driver, match.match_id, row);
        take({
          matchId: match.match_id.toString(),
          playedAt: match.started_at,
          team: side.team,
          side: isSelf ? 'self' : 'opponent',
          player,
          rating,
          ratingSource: rating === null ? null : isSelf ? 'observed' : 'candidate',
          lineup,
          mode: match.mode,
          templateId,
          name: unit.name,
          level: row.level,
          limitBreak: unit.limitBreak ?? 0,
          sigil: unit.sigil ?? 0,
          skillLevels: unit.skillLevels,
          journey: Object.keys(unit.journey).length > 0 ? unit.journey : null,
          potentials: unit.potentials.map(({ potentialId: id, level }) => ({ id, level })),
          equipment: unit.equipment.map(rawGear),
          unit,
        });
      }
    }
  }
  return { ...reach, knownPlayers: seen.size };
}

function countedMatches(driver: SqliteDriver): CountedMatch[] {
  return driver
    .prepare<CountedMatch>(
      `SELECT match_id, started_at, self_team, mode, opponent_rating_candidate AS opponent_rating,
              (SELECT rating FROM rating_observations AS seen WHERE seen.match_id = matches.match_id
               ORDER BY observed_at DESC, id DESC LIMIT 1) AS self_rating
       FROM matches WHERE ${QUALIFYING_SQL} AND started_at IS NOT NULL
       ORDER BY started_at DESC, match_id DESC`,
    )
    .all();
}

/** How many potentials of the counted units have an id that was not decoded. */
export function unknownPotentials(driver: SqliteDriver): number {
  return driver
    .prepare<{ count: number }>(
      `SELECT count(*) AS count FROM match_potentials
       CROSS JOIN match_units USING (match_id, side, slot) CROSS JOIN matches USING (match_id)
       WHERE potential_id IS NULL AND fielded = 1 AND template_id IS NOT NULL
         AND ${QUALIFYING_SQL} AND started_at IS NOT NULL`,
    )
    .get()!.count;
}

/**
 * A piece of gear for the cards. They only use raw values, so stats without one are left out. An unknown template is
 * null here, but 0 in stat sheets.
 */
function rawGear({ templateId, level, setId, mainStat, substats }: GearLine): BuildGear {
  return {
    templateId: templateId || null,
    level: level ?? 0,
    setId,
    mainStat: mainStat && hasRaw(mainStat) ? mainStat : null,
    substats: substats.filter(hasRaw),
  };
}

function hasRaw(line: StatLine): line is StatLine & StatRef {
  return line.valueRaw !== null;
}
