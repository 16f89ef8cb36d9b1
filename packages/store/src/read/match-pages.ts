// Takes a reading of all matches page by page, so that others get their turn in between.
import type { SqlInteger, SqliteDriver, SqlValue } from '../driver.ts';

/** Some matches, as a condition over `matches`. */
export interface MatchPage {
  where: string;
  params: SqlValue[];
}

type Place = [startedAt: string, matchId: SqlInteger];

/** From the newest match back; those without a start come last. */
export function* matchPages(driver: SqliteDriver, size: number): Generator<MatchPage, void> {
  const ending = driver.prepare<{ started_at: string; match_id: SqlInteger }>(
    `SELECT started_at, match_id FROM matches WHERE (started_at, match_id) < (?, ?)
     ORDER BY started_at DESC, match_id DESC LIMIT 1 OFFSET ${size - 1}`,
  );
  const where = '(started_at, match_id) < (?, ?) AND (started_at, match_id) >= (?, ?)';
  for (let place: Place = ['~', 0]; ; ) {
    const last = ending.get(...place);
    const end: Place = last ? [last.started_at, last.match_id] : ['', 0];
    yield { where, params: [...place, ...end] };
    if (!last) break;
    place = end;
  }
  yield { where: 'started_at IS NULL', params: [] };
}

const COUNTED_AT_ONCE = 5_000;

/** What the columns count over all matches. Each step looks at some of them. */
export function* countMatches<Counts extends Record<string, number>>(
  driver: SqliteDriver,
  columns: string,
): Generator<void, Counts> {
  const sums: Record<string, number> = {};
  for (const { where, params } of matchPages(driver, COUNTED_AT_ONCE)) {
    const counts = driver.prepare<Counts>(`SELECT ${columns} FROM matches WHERE ${where}`).get(...params)!;
    for (const name in counts) sums[name] = (sums[name] ?? 0) + counts[name]!;
    yield;
  }
  return sums as Counts;
}
