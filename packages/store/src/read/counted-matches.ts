// What becomes of each stored match in the statistics, and a number for those that count: one pass for all questions.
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

/** Teams go by number: in match n, from 0, the collecting player's is 2n and the opponent's 2n + 1. */
export interface CountedMatches {
  /** How many matches met each fate, by week. */
  fates: Map<string | null, Record<Fate, number>>;
  /** By match. */
  weeks: (string | null)[];
  selfWon: (0 | 1 | null)[];
}

/** A team's number, over a side of a match joined to `counted`. NULL in a match that does not count. */
export const TEAM_SQL = '(counted.self + (side <> counted.self_team))';

/**
 * Fills the temporary table `counted` as well, with the number and the name of the collecting player's team in each
 * match. Joined to sides or units it is several times as fast as `matches`.
 */
export function countedMatches(driver: SqliteDriver): CountedMatches {
  return untilChanged(driver, 'matches', () => {
    const matches: CountedMatches = { fates: new Map(), weeks: [], selfWon: [] };
    driver.exec(
      `CREATE TEMP TABLE IF NOT EXISTS counted (match_id INTEGER PRIMARY KEY, self INTEGER, self_team TEXT);
       DELETE FROM counted`,
    );
    // Most matches follow one of the same week.
    let last = { week: null as string | null, fates: noFates() };
    driver.visit(
      `INSERT INTO counted
       SELECT match_id, visit(week_of, ${FATE_SQL}, winner_team = self_team), self_team FROM matches`,
      (week: string | null, fate: Fate, selfWon: 0 | 1 | null) => {
        if (week !== last.week || matches.fates.size === 0) {
          last = { week, fates: matches.fates.getOrInsertComputed(week, noFates) };
        }
        last.fates[fate]++;
        if (fate !== 'qualifying') return null;
        matches.selfWon.push(selfWon);
        return 2 * matches.weeks.push(last.week) - 2;
      },
    );
    return matches;
  });
}

function noFates(): Record<Fate, number> {
  return { qualifying: 0, unfinished: 0, held: 0, conflicting: 0, notRanked: 0, qualityIssues: 0 };
}
