// Which matches the statistics count, and why the others are left out.
import type { SideFilter, StatsPopulation, StatsScope, StatsWeeks } from '../../types.ts';
import type { StoreContext } from '../context.ts';
import type { SqliteDriver } from '../driver.ts';
import { StoreError } from '../errors.ts';
import { RANKED_TYPES } from '../record.ts';
import { isWeekStart } from '../weeks.ts';
import { untilChanged } from './unchanged.ts';

const RANKED = `mode IN (${RANKED_TYPES.map((type) => `'${type}'`).join(', ')})`;

/** Over a row of `matches`; true or false, never NULL, except for a match without a mode. */
export const QUALIFYING_SQL = `(status = 'complete' AND conflict = 0 AND ${RANKED}
  AND issues = '[]' AND holds = '[]' AND self_team IS NOT NULL)`;

// ---- What a caller may ask for. ----

export function checkSide(side: SideFilter | undefined): SideFilter {
  if (side === 'self' || side === 'opponent' || side === 'both') return side;
  throw new StoreError(`side must be one of self, opponent, both; got ${JSON.stringify(side)}`);
}

/** The week asked for; null for all. */
export function weekOfScope({ weekOf = null }: StatsScope): string | null {
  if (weekOf === null) return null;
  const isStart =
    typeof weekOf === 'string' && isWeekStart(weekOf) && new Date(weekOf).toISOString() === weekOf;
  if (isStart) return weekOf;
  throw new StoreError(
    'weekOf must be a week start as the store writes it (a Sunday 19:00 UTC instant, ' +
      `"2026-09-27T19:00:00.000Z"); got ${JSON.stringify(weekOf)}`,
  );
}

// ---- The matches of each week, by what becomes of them. ----

interface WeekRow {
  week_of: string | null;
  matches: number;
  qualifying: number;
  unfinished: number;
  held: number;
  conflicting: number;
  notRanked: number;
}

export function statsPopulation({ driver }: StoreContext, scope: StatsScope = {}): StatsPopulation {
  const weekOf = weekOfScope(scope);
  const weeks = weekRows(driver).filter((week) => weekOf === null || week.week_of === weekOf);
  const total = (bucket: Exclude<keyof WeekRow, 'week_of'>) =>
    weeks.reduce((sum, week) => sum + week[bucket], 0);
  const qualifying = total('qualifying');
  const excluded = {
    unfinished: total('unfinished'),
    held: total('held'),
    conflicting: total('conflicting'),
    notRanked: total('notRanked'),
  };
  const others = Object.values(excluded).reduce((sum, count) => sum + count, qualifying);
  const matches = total('matches');
  return { matches, qualifying, excluded: { ...excluded, qualityIssues: matches - others } };
}

export function statsWeeks({ driver }: StoreContext): StatsWeeks {
  const weeks: StatsWeeks = { weeks: [], withoutWeek: { matches: 0, qualifying: 0 } };
  for (const { week_of: weekOf, matches, qualifying } of weekRows(driver)) {
    if (weekOf === null) weeks.withoutWeek = { matches, qualifying };
    else weeks.weeks.push({ weekOf, matches, qualifying });
  }
  return weeks;
}

function weekRows(driver: SqliteDriver): WeekRow[] {
  return untilChanged(driver, 'weeks', () =>
    driver
      .prepare<WeekRow>(
        `SELECT week_of,
           count(*) AS matches,
           count(*) FILTER (WHERE ${QUALIFYING_SQL}) AS qualifying,
           count(*) FILTER (WHERE status = 'unfinished') AS unfinished,
           count(*) FILTER (WHERE status = 'held') AS held,
           count(*) FILTER (WHERE status = 'complete' AND conflict = 1) AS conflicting,
           count(*) FILTER (WHERE status = 'complete' AND conflict = 0 AND ${RANKED} IS NOT TRUE) AS notRanked
         FROM matches GROUP BY week_of ORDER BY week_of DESC`,
      )
      .all(),
  );
}
