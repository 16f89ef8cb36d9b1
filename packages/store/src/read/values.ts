// Turns stored columns into the values that the store answers with.
import type { Journey } from '../../types.ts';
import { ARCHIVE_KEYS } from '../stored-record.ts';

export function flagOf(column: number | null): boolean | null {
  return column === null ? null : column === 1;
}

/**
 * The items of a column's JSON list; none when the column holds no list. Fails for damaged JSON: otherwise the player
 * would see a list that silently lacks something.
 */
export function listOf<Item>(column: string | null): Item[] {
  const list = column === null ? null : JSON.parse(column);
  return Array.isArray(list) ? list : [];
}

export function numbersOf(column: string | null): (number | null)[] {
  return listOf(column).map((value) => (typeof value === 'number' ? value : null));
}

export function journeyOf(column: string | null): Journey {
  const journey: Journey = {};
  const levels = numbersOf(column);
  ARCHIVE_KEYS.forEach((key, place) => {
    const level = levels[place] ?? null;
    if (level !== null) journey[key] = level;
  });
  return journey;
}
