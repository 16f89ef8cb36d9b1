// How the weekly rotation-ban lists meet what both sides field all the same.
import type { RotationExposure, RotationExposureRow, StatsScope } from '../../types.ts';
import type { StoreContext } from '../context.ts';
import type { SqliteDriver } from '../driver.ts';
import { countedTeams, isSelf } from './counted-teams.ts';
import { statsPopulation, weekOfScope } from './population.ts';

interface RotationEntry {
  game_id: number;
  level: number;
}

/** How many teams of a week fielded each unit. */
interface WeekTally {
  matches: number;
  self: Map<number, number>;
  opponent: Map<number, number>;
}

export function rotationExposure(context: StoreContext, scope: StatsScope = {}): RotationExposure {
  const weekOf = weekOfScope(scope);
  const population = statsPopulation(context, { weekOf });
  const rows = new Map<string, RotationExposureRow>();
  let withRotation = 0;
  let weeks = 0;
  for (const [week, tally] of weekTallies(context.driver)) {
    const entries = weekOf === null || week === weekOf ? rotationOf(context.driver, week) : null;
    if (entries === null) continue;
    withRotation += tally.matches;
    weeks++;
    // An entry listed twice counts its matches twice, but its week once.
    const listed = new Set<string>();
    for (const { game_id: gameId, level } of entries) {
      const key = `${gameId} ${level}`;
      const row = rows.getOrInsertComputed(key, () => ({
        gameId,
        level,
        weeks: 0,
        matches: 0,
        fieldedBySelf: 0,
        fieldedByOpponent: 0,
      }));
      if (!listed.has(key)) row.weeks++;
      listed.add(key);
      row.matches += tally.matches;
      row.fieldedBySelf += tally.self.get(gameId) ?? 0;
      row.fieldedByOpponent += tally.opponent.get(gameId) ?? 0;
    }
  }
  return {
    rows: [...rows.values()].sort(
      (a, b) => b.matches - a.matches || a.gameId - b.gameId || a.level - b.level,
    ),
    denominators: {
      ...population,
      withRotation,
      rotationUnknown: population.qualifying - withRotation,
      weeks,
    },
  };
}

function weekTallies(driver: SqliteDriver): Map<string | null, WeekTally> {
  const tallies = new Map<string | null, WeekTally>();
  const { weeks, lineups } = countedTeams(driver);
  lineups.forEach((lineup, team) => {
    const week = weeks[team >> 1]!;
    const tally = tallies.getOrInsertComputed(week, () => ({
      matches: 0,
      self: new Map(),
      opponent: new Map(),
    }));
    if (isSelf(team)) tally.matches++;
    const counts = isSelf(team) ? tally.self : tally.opponent;
    lineup.forEach((templateId, place) => {
      // A unit fielded twice is one that the team fielded.
      if (lineup.indexOf(templateId) === place) counts.set(templateId, (counts.get(templateId) ?? 0) + 1);
    });
  });
  return tallies;
}

/** A week's list, without the entries that are none; null when it was not observed or is damaged. */
function rotationOf(driver: SqliteDriver, week: string | null): RotationEntry[] | null {
  const row = driver
    .prepare<{ entries: string | null }>('SELECT entries FROM rotation_weeks WHERE week_of = ?')
    .get(week);
  try {
    const entries: unknown = JSON.parse(row?.entries ?? 'null');
    return Array.isArray(entries) ? entries.filter(isEntry) : null;
  } catch {
    // Counted among the matches whose list is unknown.
    return null;
  }
}

function isEntry(entry: unknown): entry is RotationEntry {
  const { game_id: gameId, level } = (entry ?? {}) as Partial<RotationEntry>;
  return Number.isInteger(gameId) && Number.isInteger(level);
}
