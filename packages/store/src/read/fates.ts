// What becomes of a stored match in the statistics: it counts, or there is a reason why not.
import type { SqliteDriver } from '../driver.ts';
import { RANKED_TYPES } from '../stored-record.ts';

const RANKED = `mode IN (${RANKED_TYPES.map((type) => `'${type}'`).join(', ')})`;

/** Over a row of `matches`; true or false, never NULL, except for a match without a mode. */
export const QUALIFYING_SQL = `(status = 'complete' AND conflict = 0 AND ${RANKED}
  AND issues = '[]' AND holds = '[]' AND self_team IS NOT NULL)`;

export type Fate = 'qualifying' | 'unfinished' | 'held' | 'conflicting' | 'notRanked' | 'qualityIssues';

const FATE_SQL = `CASE
  WHEN ${QUALIFYING_SQL} THEN 'qualifying'
  WHEN status <> 'complete' THEN status
  WHEN conflict = 1 THEN 'conflicting'
  WHEN ${RANKED} THEN 'qualityIssues'
  ELSE 'notRanked'
END`;

/** How many matches met each fate: those of a week, or all. */
export function countFates(driver: SqliteDriver, week?: { weekOf: string | null }): Record<Fate, number> {
  const fates = noFates();
  const groups = driver
    .prepare<{ fate: Fate; matches: number }>(
      `SELECT ${FATE_SQL} AS fate, count(*) AS matches FROM matches ${week ? 'WHERE week_of IS ?' : ''} GROUP BY fate`,
    )
    .all(...(week ? [week.weekOf] : []));
  for (const { fate, matches } of groups) fates[fate] = matches;
  return fates;
}

export function noFates(): Record<Fate, number> {
  return { qualifying: 0, unfinished: 0, held: 0, conflicting: 0, notRanked: 0, qualityIssues: 0 };
}
