// How each player built each unit last. The builds of a large history are read one unit template at a time.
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
import { QUALIFYING_SQL } from './fates.ts';
import { type StoredSubstat, substat } from './sides.ts';
import { journeyOf, numbersOf } from './values.ts';

/** One unit's newest build, with what its stat sheet is made from. */
export interface NewestBuild extends LinedUpBuild {
  mode: string;
  sheet: () => StoredUnitDetail;
}

export interface NewestBuilds {
  reach: BuildReach;
  templateIds: number[];
  /** The builds of one template: one a player, and every one of players who are not known. */
  read(templateId: number): NewestBuild[];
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

/** Their texts stay in memory until the statement ends. */
const UNITS_AT_ONCE = 500;

/** Looks through all counted matches, the newest first. Only templates for which `wanted` is true are kept. */
export function newestBuilds(
  driver: SqliteDriver,
  wanted: (templateId: number) => boolean = () => true,
): NewestBuilds {
  const reach: BuildReach = {
    counted: 0,
    units: 0,
    sides: 0,
    sidesWithPlayer: 0,
    knownPlayers: 0,
  };
  const players = new Set<string>();
  const found = new Map<number, { players: Set<string>; units: FoundUnit[] }>();
  driver.visit(
    `SELECT count(visit(CAST(match_id AS TEXT), started_at, team, is_self, mode, pseudonym, rating, units)) FROM (
       SELECT matches.match_id, started_at, team, team = self_team AS is_self, mode, pseudonym,
              iif(team = self_team,
                  (SELECT rating FROM rating_observations AS seen WHERE seen.match_id = matches.match_id
                   ORDER BY observed_at DESC, id DESC LIMIT 1),
                  coalesce(rating_candidate, opponent_rating_candidate)) AS rating,
              (SELECT group_concat(unit) FROM (
                 SELECT rowid || ',' || template_id AS unit FROM match_units AS fought
                 WHERE fought.match_id = matches.match_id AND fought.side = team
                   AND fielded = 1 AND template_id IS NOT NULL
                 ORDER BY slot)) AS units
       FROM matches
       CROSS JOIN (SELECT 'Ateam' AS team UNION ALL SELECT 'Bteam')
       LEFT JOIN match_players AS player ON player.match_id = matches.match_id AND player.side = team
       LEFT JOIN players USING (uid)
       WHERE ${QUALIFYING_SQL} AND started_at IS NOT NULL
       ORDER BY started_at DESC, matches.match_id DESC LIMIT -1
     )`,
    (
      matchId: string,
      playedAt: string,
      team: TeamName,
      isSelf: 0 | 1,
      mode: string,
      player: string | null,
      rating: number | null,
      units: string | null,
    ) => {
      reach.counted += isSelf;
      if (units === null) return;
      const numbers = units.split(',').map(Number);
      const lineup = numbers.filter((_, place) => place % 2 === 1);
      const side: Side = {
        matchId,
        playedAt,
        team,
        side: isSelf ? 'self' : 'opponent',
        player,
        rating,
        ratingSource: rating === null ? null : isSelf ? 'observed' : 'candidate',
        lineup,
        mode,
      };
      reach.sides++;
      reach.units += lineup.length;
      if (player !== null) {
        reach.sidesWithPlayer++;
        players.add(player);
      }
      for (const [place, templateId] of lineup.entries()) {
        if (!wanted(templateId)) continue;
        const known = found.getOrInsertComputed(templateId, () => ({ players: new Set(), units: [] }));
        if (player !== null && known.players.has(player)) continue;
        if (player !== null) known.players.add(player);
        known.units.push({ templateId, row: numbers[2 * place]!, side });
      }
    },
  );
  reach.knownPlayers = players.size;
  return {
    reach,
    templateIds: [...found.keys()],
    read: (templateId) => {
      const units = found.get(templateId)?.units ?? [];
      const builds: NewestBuild[] = [];
      for (let from = 0; from < units.length; from += UNITS_AT_ONCE) {
        builds.push(...readBuilds(driver, units.slice(from, from + UNITS_AT_ONCE)));
      }
      return builds;
    },
  };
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

/** A piece's own columns, followed by its substats. */
type StoredGear = (StoredPiece | StoredSubstat[])[];
type StoredPiece = [
  templateId: number | null,
  level: number | null,
  setId: number | null,
  slot: string | null,
  statId: number | null,
  valueRaw: number | null,
];

function readBuilds(driver: SqliteDriver, units: readonly FoundUnit[]): NewestBuild[] {
  const builds: NewestBuild[] = [];
  driver.visit(
    `SELECT count(visit(place, name, level, limit_break, sigil, resonance, favor, skill_levels, journey, stat_vector,
                        gear, potentials)) FROM (
       SELECT json_each.key AS place, unit.*,
              (SELECT group_concat(piece) FROM (
                 SELECT json_array(template_id, level, set_id, slot_name, main_stat_id, main_value_raw)
                          || ',' || substats AS piece
                 FROM match_equipment WHERE match_id = unit.match_id AND side = unit.side AND slot = unit.slot
                 ORDER BY gear_slot)) AS gear,
              (SELECT group_concat(potential) FROM (
                 SELECT json_array(potential_id, level) AS potential
                 FROM match_potentials WHERE match_id = unit.match_id AND side = unit.side AND slot = unit.slot
                 ORDER BY ordinal)) AS potentials
       FROM json_each(?) CROSS JOIN match_units AS unit ON unit.rowid = value
       LIMIT -1
     )`,
    (
      place: number,
      name: string | null,
      level: number | null,
      limitBreak: number | null,
      sigil: number | null,
      resonance: number | null,
      favor: number | null,
      skillLevelsText: string | null,
      journeyText: string | null,
      statVector: string | null,
      gearText: string | null,
      potentialsText: string | null,
    ) => {
      const { templateId, side } = units[place]!;
      const skillLevels = numbersOf(skillLevelsText);
      const journey = journeyOf(journeyText);
      const gear = gearOf(JSON.parse(`[${gearText ?? ''}]`));
      const potentials = (
        JSON.parse(`[${potentialsText ?? ''}]`) as [id: number | null, level: number | null][]
      ).map(([id, level]) => ({ id, level }));
      builds.push({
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
      });
    },
    JSON.stringify(units.map(({ row }) => row)),
  );
  return builds;
}

function gearOf(stored: StoredGear): GearLine[] {
  const pieces: GearLine[] = [];
  for (let place = 0; place < stored.length; place += 2) {
    const [templateId, level, setId, slot, statId, valueRaw] = stored[place] as StoredPiece;
    pieces.push({
      slot,
      templateId: templateId ?? 0,
      name: null,
      level,
      setId,
      mainStat: { statId, stat: null, value: null, valueRaw },
      substats: (stored[place + 1] as StoredSubstat[]).map(substat),
    });
  }
  return pieces;
}

/** The cards work with raw values: a line without one tells them nothing. */
function rawGear({ templateId, level, setId, mainStat, substats }: GearLine): BuildGear {
  return {
    templateId: templateId || null,
    level: level ?? 0,
    setId,
    mainStat: mainStat && hasRaw(mainStat) ? mainStat : null,
    substats: substats.every(hasRaw) ? substats : substats.filter(hasRaw),
  };
}

function hasRaw(line: StatLine): line is StatLine & StatRef {
  return line.valueRaw !== null;
}
