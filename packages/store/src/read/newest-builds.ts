// Reads how each player last built each unit. It reads a few matches at a time, because the builds of a large history
// do not fit into memory.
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
import type { SqliteDriver } from '../driver.ts';
import { QUALIFYING_SQL } from './qualifying-matches.ts';
import type { StoredSubstat } from './sides.ts';
import { journeyOf, numbersOf } from './values.ts';

interface NewestBuild extends LinedUpBuild {
  mode: string;
  /**
   * Gives what the unit's stat sheet is made from. It is a function because most builds are counted without their
   * sheet.
   */
  sheet: () => StoredUnitDetail;
}

/** What the units of one side share. */
type Side = Pick<
  NewestBuild,
  'matchId' | 'playedAt' | 'team' | 'side' | 'player' | 'rating' | 'ratingSource' | 'lineup' | 'mode'
>;

interface FoundUnit {
  templateId: number;
  row: number;
  side: Side;
}

const MATCHES_AT_ONCE = 25;
/** A place after all matches: every start begins with a digit, and "~" is sorted behind digits. */
const AFTER_ALL = { playedAt: '~', matchId: '0' };

/**
 * Goes through the counted matches, the newest first. `take` gets each player's newest build of each unit, and all
 * builds of unknown players. The answer says how many matches, units and players there were.
 */
export function newestBuilds(driver: SqliteDriver, take: (build: NewestBuild) => void): BuildReach {
  const reach: BuildReach = { counted: 0, units: 0, sides: 0, sidesWithPlayer: 0, knownPlayers: 0 };
  /** The unit templates that were already found, by player. */
  const seen = new Map<string, Set<number>>();
  let page = readSides(driver, AFTER_ALL);
  while (page.length > 0) {
    const found: FoundUnit[] = [];
    for (const { side, units } of page) {
      if (side.side === 'self') reach.counted++;
      if (units.length === 0) continue;
      const { player } = side;
      reach.sides++;
      reach.units += units.length;
      if (player !== null) reach.sidesWithPlayer++;
      const known = player === null ? null : seen.getOrInsertComputed(player, () => new Set());
      for (const [row, templateId] of units) {
        if (known?.has(templateId)) continue;
        known?.add(templateId);
        found.push({ templateId, row, side });
      }
    }
    for (const build of readBuilds(driver, found)) take(build);
    page = readSides(driver, page.at(-1)!.side);
  }
  return { ...reach, knownPlayers: seen.size };
}

/** Both sides of the next counted matches that are older than the given one, with their fielded units. */
function readSides(
  driver: SqliteDriver,
  { playedAt: before, matchId: beforeId }: Pick<Side, 'playedAt' | 'matchId'>,
): { side: Side; units: [row: number, templateId: number][] }[] {
  const sides = driver.lists<
    [
      matchId: string,
      playedAt: string,
      team: TeamName,
      isSelf: 0 | 1,
      mode: string,
      player: string | null,
      rating: number | null,
      fielded: string,
    ]
  >(
    `SELECT CAST(counted.match_id AS TEXT), started_at, team, team = self_team, mode, pseudonym,
            iif(team = self_team,
                (SELECT rating FROM rating_observations AS seen WHERE seen.match_id = counted.match_id
                 ORDER BY observed_at DESC, id DESC LIMIT 1),
                opponent_rating_candidate),
            (SELECT json_group_array(json_array(rowid, template_id) ORDER BY slot) FROM match_units AS fought
             WHERE fought.match_id = counted.match_id AND fought.side = team
               AND fielded = 1 AND template_id IS NOT NULL)
     FROM (SELECT match_id, started_at, self_team, mode, opponent_rating_candidate FROM matches
           WHERE (started_at, match_id) < (?, ?) AND ${QUALIFYING_SQL}
           ORDER BY started_at DESC, match_id DESC LIMIT ${MATCHES_AT_ONCE}) AS counted
     CROSS JOIN (SELECT 'Ateam' AS team UNION ALL SELECT 'Bteam')
     LEFT JOIN match_players AS player ON player.match_id = counted.match_id AND player.side = team
     LEFT JOIN players USING (uid)
     ORDER BY started_at DESC, counted.match_id DESC`,
    before,
    BigInt(beforeId),
  );
  return sides.map(([matchId, playedAt, team, isSelf, mode, player, rating, fielded]) => {
    const units: [row: number, templateId: number][] = JSON.parse(fielded);
    const side: Side = {
      matchId,
      playedAt,
      team,
      side: isSelf ? 'self' : 'opponent',
      player,
      rating,
      ratingSource: rating === null ? null : isSelf ? 'observed' : 'candidate',
      lineup: units.map(([, templateId]) => templateId),
      mode,
    };
    return { side, units };
  });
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

type StoredGear = [
  piece: [
    templateId: number | null,
    level: number | null,
    setId: number | null,
    slot: string | null,
    statId: number | null,
    valueRaw: number | null,
  ],
  substats: StoredSubstat[],
];

function readBuilds(driver: SqliteDriver, units: readonly FoundUnit[]): NewestBuild[] {
  const rows = driver.lists<
    [
      place: number,
      name: string | null,
      level: number | null,
      limitBreak: number | null,
      sigil: number | null,
      resonance: number | null,
      favor: number | null,
      skillLevels: string | null,
      journey: string | null,
      statVector: string | null,
      gear: string,
      potentials: string,
    ]
  >(
    `SELECT json_each.key, name, level, limit_break, sigil, resonance, favor, skill_levels, journey, stat_vector,
            (SELECT json_group_array(json_array(
                      json_array(template_id, level, set_id, slot_name, main_stat_id, main_value_raw), json(substats)
                    ) ORDER BY gear_slot)
             FROM match_equipment WHERE match_id = unit.match_id AND side = unit.side AND slot = unit.slot),
            (SELECT json_group_array(json_array(potential_id, level) ORDER BY ordinal)
             FROM match_potentials WHERE match_id = unit.match_id AND side = unit.side AND slot = unit.slot)
     FROM json_each(?) CROSS JOIN match_units AS unit ON unit.rowid = value`,
    JSON.stringify(units.map(({ row }) => row)),
  );
  return rows.map(([place, name, level, limitBreak, sigil, resonance, favor, ...texts]) => {
    const [skillLevelsText, journeyText, statVector, gearText, potentialsText] = texts;
    const { templateId, side } = units[place]!;
    const skillLevels = numbersOf(skillLevelsText);
    const journey = journeyOf(journeyText);
    const gear = (JSON.parse(gearText) as StoredGear[]).map(gearLine);
    const potentials = (JSON.parse(potentialsText) as [id: number | null, level: number | null][]).map(
      ([id, level]) => ({ id, level }),
    );
    return {
      ...side,
      templateId,
      name,
      level,
      limitBreak: limitBreak ?? 0,
      sigil: sigil ?? 0,
      skillLevels,
      journey: Object.keys(journey).length > 0 ? journey : null,
      potentials,
      equipment: gear.map(rawGear),
      sheet: () => {
        const vector = numbersOf(statVector);
        return {
          templateId,
          name,
          level: level ?? 0,
          levelObserved: level !== null,
          limitBreak,
          sigil,
          fielded: true,
          bannedInDraft: false,
          resonance,
          favor,
          skillLevels,
          journey,
          equipment: gear,
          potentials: potentials.map(({ id: potentialId, level }) => ({ potentialId, level })),
          isLeader: null,
          statVector: vector.length > 0 ? vector : null,
        };
      },
    };
  });
}

function gearLine([[templateId, level, setId, slot, statId, valueRaw], substats]: StoredGear): GearLine {
  return {
    slot,
    templateId: templateId ?? 0,
    name: null,
    level,
    setId,
    mainStat: rawLine(statId, valueRaw),
    substats: substats.map(({ stat_id, value_raw }) => rawLine(stat_id, value_raw)),
  };
}

function rawLine(statId: number | null, valueRaw: number | null): StatLine {
  return { statId, stat: null, value: null, valueRaw };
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
