// The ranked week: it starts on Sunday at 19:00 UTC, is named by that instant and has one rotation-ban list.
import type { StoreContext } from './context.ts';
import { instant } from './instants.ts';

const WEEK_START_DAY_UTC = 0;
const WEEK_START_HOUR_UTC = 19;

/** The source of rotation lists that came with a match. Lists with any other source were seen in the lobby. */
export const ROTATION_EVIDENCE_SOURCE = 'match-evidence';

const WEEK_MS = 7 * 86_400_000;
/** The first start of a week since 1970, whose fourth day was a Sunday. */
const FIRST_START_MS = Date.UTC(1970, 0, 4 + WEEK_START_DAY_UTC, WEEK_START_HOUR_UTC);

/** The start of the week that contains an instant; null when the text is no zoned instant. */
export function containingWeek(text: string | null): string | null {
  const at = instant(text);
  return at === null ? null : new Date(weekStart(at)).toISOString();
}

/** Whether a text names the very start of a week, in whatever zone. */
export function isWeekStart(text: string): boolean {
  const at = instant(text);
  return at !== null && weekStart(at) === at;
}

export function weekStart(at: number): number {
  const weeks = Math.floor((at - FIRST_START_MS) / WEEK_MS);
  return FIRST_START_MS + weeks * WEEK_MS;
}

export function ensureWeek({ driver }: StoreContext, weekOf: string): void {
  driver.prepare('INSERT OR IGNORE INTO rotation_weeks (week_of) VALUES (?)').run(weekOf);
}

/**
 * Stores a week's rotation list if the week has none yet. A list seen in the lobby also replaces one that came with a
 * match.
 */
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
