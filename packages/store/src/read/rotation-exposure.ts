// How often units on the weekly rotation-ban lists are fielded all the same.
import type { RotationExposure, RotationExposureRow, StatsScope } from '../../types.ts';
import type { StoreContext } from '../context.ts';
import type { SqliteDriver } from '../driver.ts';
import { jsonOrNull } from '../json-columns.ts';
import { populationOf, weekOfScope } from './population.ts';
import { sumsByWeek, sumsOf } from './statistics.ts';

interface RotationEntry {
  game_id: number;
  level: number;
}

export function rotationExposure(context: StoreContext, scope: StatsScope = {}): RotationExposure {
  const weekOf = weekOfScope(scope);
  const population = populationOf(sumsOf(context, weekOf));
  const rows = new Map<string, RotationExposureRow>();
  let withRotation = 0;
  let weeks = 0;
  for (const { weekOf: week, facts } of sumsByWeek(context)) {
    const { standings, self, opponent } = facts;
    const matches = standings.qualifying;
    if (matches === 0 || (weekOf !== null && week !== weekOf)) continue;
    const entries = rotationOf(context.driver, week);
    if (entries === null) continue;
    withRotation += matches;
    weeks++;
    // The game lists no entry twice. If a damaged list does, the matches are counted for each entry, but the week only
    // once: otherwise the unit would be shown in more weeks than there were.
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
      row.matches += matches;
      row.fieldedBySelf += self.units.get(gameId)?.teams ?? 0;
      row.fieldedByOpponent += opponent.units.get(gameId)?.teams ?? 0;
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

/** A week's rotation-ban list without its damaged entries; null when no list was seen or the whole list is damaged. */
function rotationOf(driver: SqliteDriver, week: string | null): RotationEntry[] | null {
  const row = driver
    .prepare<{ entries: string | null }>('SELECT entries FROM rotation_weeks WHERE week_of = ?')
    .get(week);
  const entries = jsonOrNull(row?.entries ?? null);
  return Array.isArray(entries) ? entries.filter(isEntry) : null;
}

function isEntry(entry: unknown): entry is RotationEntry {
  const { game_id: gameId, level } = (entry ?? {}) as Partial<RotationEntry>;
  return Number.isInteger(gameId) && Number.isInteger(level);
}
