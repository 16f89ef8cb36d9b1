// What all statistics are made from: the sums of one week, or of all of them.
import type { StoreContext } from '../context.ts';
import { addedUp, type Named } from './add-up.ts';
import { untilChanged } from './changes.ts';
import { type WeekFacts, WeekReading } from './week-readings.ts';
import { joinSums, sumUpWeek, type WeekSums } from './week-statistics.ts';

const WEEKS = new WeekReading(sumUpWeek);

/** Reads the weeks that statistics need and nobody has read yet, one a step. */
export function readWeeks({ driver }: StoreContext): Generator<void, void> {
  return WEEKS.readAhead(driver);
}

/** The oldest week first. */
export function sumsByWeek({ driver }: StoreContext): readonly WeekFacts<WeekSums>[] {
  return WEEKS.ofAll(driver);
}

/** The sums of the week asked for; of all with null. */
export function sumsOf(context: StoreContext, asked: string | null): WeekSums {
  return untilChanged(context.driver, `sums ${asked}`, () => {
    const weeks = sumsByWeek(context).filter(({ weekOf }) => asked === null || weekOf === asked);
    return joinSums(weeks.map(({ facts }) => facts));
  });
}

/**
 * A unit's name by all stored matches, else by the catalog. Where the matches that are counted name it themselves, that
 * name goes first: the game may have renamed it since.
 */
export function unitNames(context: StoreContext): (templateId: number) => string | null {
  const names = untilChanged(context.driver, 'names', () => {
    const { self, opponent, otherUnits } = sumsOf(context, null);
    return addedUp<number, Named>([self.units, opponent.units, otherUnits]);
  });
  return (templateId) => names.get(templateId)?.name ?? context.unitName(templateId);
}
