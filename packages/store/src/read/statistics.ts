// The sums from which all statistics are made: those of one week, or of all weeks together.
import type { StoreContext } from '../context.ts';
import { addedUp, type Named } from './add-up.ts';
import { untilChanged } from './changes.ts';
import { type WeekFacts, WeekReading } from './week-readings.ts';
import { joinSums, sumUpWeek, type WeekSums } from './week-statistics.ts';

const WEEKS = new WeekReading(sumUpWeek);

/** Reads the weeks that the statistics need and that are not in memory yet. Each step reads one week. */
export function readWeeks({ driver }: StoreContext): Generator<void, void> {
  return WEEKS.readAhead(driver);
}

/** The sums of each week, the oldest week first. */
export function sumsByWeek({ driver }: StoreContext): readonly WeekFacts<WeekSums>[] {
  return WEEKS.ofAll(driver);
}

/** The sums of the week that begins at `asked`, or of all weeks if that is null. */
export function sumsOf(context: StoreContext, asked: string | null): WeekSums {
  return untilChanged(context.driver, `sums ${asked}`, () => {
    const weeks = sumsByWeek(context).filter(({ weekOf }) => asked === null || weekOf === asked);
    return joinSums(weeks.map(({ facts }) => facts));
  });
}

/**
 * Finds a unit's name in all stored matches, else in the catalog. Statistics first take the name from the matches that
 * they count, since the game may have renamed the unit later.
 */
export function unitNames(context: StoreContext): (templateId: number) => string | null {
  const names = untilChanged(context.driver, 'names', () => {
    const { self, opponent, otherUnits } = sumsOf(context, null);
    return addedUp<number, Named>([self.units, opponent.units, otherUnits]);
  });
  return (templateId) => names.get(templateId)?.name ?? context.unitName(templateId);
}
