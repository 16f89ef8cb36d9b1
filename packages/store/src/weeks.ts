// The ranked week: it starts on Sunday at 19:00 UTC, is named by that instant and has one rotation-ban list.
import type { StoreContext } from './context.ts';
import { instant } from './instants.ts';

const WEEK_START_DAY_UTC = 0;
const WEEK_START_HOUR_UTC = 19;

/** The source of lists that a match record carried; every other source saw the list in the lobby. */
export const ROTATION_EVIDENCE_SOURCE = 'match-evidence';

const DAY_MS = 86_400_000;

/** The start of the week that contains an instant; null when the text is no zoned instant. */
export function containingWeek(text: string | null): string | null {
  const at = instant(text);
  return at === null ? null : weekStart(at);
}

/** Whether a text names the very start of a week, in whatever zone. */
export function isWeekStart(text: string): boolean {
  const at = instant(text);
  return at !== null && Date.parse(weekStart(at)) === at;
}

function weekStart(at: number): string {
  const date = new Date(at);
  const daysSince = (date.getUTCDay() - WEEK_START_DAY_UTC + 7) % 7;
  const start = Date.UTC(
    date.getUTCFullYear(),
    date.getUTCMonth(),
    date.getUTCDate() - daysSince,
    WEEK_START_HOUR_UTC,
  );
  return new Date(start > at ? start - 7 * DAY_MS : start).toISOString();
}

export function ensureWeek({ driver }: StoreContext, weekOf: string): void {
  driver.prepare('INSERT OR IGNORE INTO rotation_weeks (week_of) VALUES (?)').run(weekOf);
}

/** Offers a list to a week. The first one stays, but one seen in the lobby replaces one from a match record. */
export function fillWeek(
  { driver }: StoreContext,
  weekOf: string,
  entriesJson: string,
  observedAt: string,
  source: string,
): void {
  driver
    .prepare(
      `UPDATE rotation_weeks SET entries = ?, observed_at = ?, source = ?
       WHERE week_of = ? AND (entries IS NULL OR (source = '${ROTATION_EVIDENCE_SOURCE}' AND ? <> source))`,
    )
    .run(entriesJson, observedAt, source, weekOf, source);
}
