// What becomes of each stored match in the statistics, week by week.
import { hash } from 'node:crypto';
import type { SqliteDriver } from '../driver.ts';
import { RANKED_TYPES } from '../record.ts';
import { untilChanged } from './unchanged.ts';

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

export interface MatchWeek {
  /** How many matches met each fate. */
  fates: Record<Fate, number>;
  matches: number;
  /** Another one as soon as the week has other matches, or one of them or its fight was written anew. */
  stamp: string;
}

/** By the week's start; null for the matches without one. */
export function matchWeeks(driver: SqliteDriver): ReadonlyMap<string | null, MatchWeek> {
  return untilChanged(driver, 'weeks', () => {
    const weeks = driver
      .prepare<{ weekOf: string | null }>('SELECT DISTINCT week_of AS weekOf FROM matches ORDER BY week_of')
      .all();
    return new Map(weeks.map(({ weekOf }) => [weekOf, matchWeek(driver, weekOf)]));
  });
}

export function matchWeek(driver: SqliteDriver, weekOf: string | null): MatchWeek {
  const week: MatchWeek = {
    fates: { qualifying: 0, unfinished: 0, held: 0, conflicting: 0, notRanked: 0, qualityIssues: 0 },
    matches: 0,
    stamp: '',
  };
  const groups = driver
    .prepare<{ fate: Fate; matches: number; versions: string }>(
      `SELECT ${FATE_SQL} AS fate, count(*) AS matches,
         group_concat(concat(match_id, updated_at, summarised_at), '') AS versions
       FROM matches LEFT JOIN match_fight_state USING (match_id)
       WHERE week_of IS ? GROUP BY fate`,
    )
    .all(weekOf);
  for (const { fate, matches, versions } of groups) {
    week.fates[fate] = matches;
    week.matches += matches;
    week.stamp = hash('sha256', `${week.stamp} ${fate} ${versions}`);
  }
  return week;
}
