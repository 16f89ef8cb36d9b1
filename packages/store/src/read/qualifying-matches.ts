// Tells which stored matches count in the statistics, and why the others do not.
import type { SqliteDriver } from '../driver.ts';
import { RANKED_TYPES } from '../stored-record.ts';

const RANKED = `mode IN (${RANKED_TYPES.map((type) => `'${type}'`).join(', ')})`;

/**
 * SQL condition for a row of `matches` that counts. It is true or false, and can only be NULL for a match without a
 * mode.
 */
export const QUALIFYING_SQL = `(status = 'complete' AND conflict = 0 AND ${RANKED}
  AND issues = '[]' AND holds = '[]' AND self_team IS NOT NULL)`;

export type Standing = 'qualifying' | 'unfinished' | 'held' | 'conflicting' | 'notRanked' | 'qualityIssues';

const STANDING_SQL = `CASE
  WHEN ${QUALIFYING_SQL} THEN 'qualifying'
  WHEN status <> 'complete' THEN status
  WHEN conflict = 1 THEN 'conflicting'
  WHEN ${RANKED} THEN 'qualityIssues'
  ELSE 'notRanked'
END`;

/** Counts the matches of one week, or all matches, by their standing. */
export function countStandings(
  driver: SqliteDriver,
  week?: { weekOf: string | null },
): Record<Standing, number> {
  const standings = noStandings();
  const groups = driver
    .prepare<{ standing: Standing; matches: number }>(
      `SELECT ${STANDING_SQL} AS standing, count(*) AS matches FROM matches ${week ? 'WHERE week_of IS ?' : ''} GROUP BY standing`,
    )
    .all(...(week ? [week.weekOf] : []));
  for (const { standing, matches } of groups) standings[standing] = matches;
  return standings;
}

export function noStandings(): Record<Standing, number> {
  return { qualifying: 0, unfinished: 0, held: 0, conflicting: 0, notRanked: 0, qualityIssues: 0 };
}
