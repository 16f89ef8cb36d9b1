// Tells builds that belong to one boss from those that are used everywhere.
import { type Counts, type Modal, modalOf } from './counts.ts';
import { GATES } from './gates.ts';
import { round4 } from './rounding.ts';
import type { Gates } from './types.ts';

/** How often each pattern or trajectory was chosen, by season and boss. */
type CellsBySeason = ReadonlyMap<string, ReadonlyMap<number, Counts>>;

interface SwapBoss {
  raidGroupId: number;
  n: number;
  counts: Counts;
  modal: Modal;
}

/** Two bosses with different favourites. On the other boss, each favourite's share is lower by at least `swap`. */
interface SwapPair {
  a: number;
  b: number;
  swap: number;
  strong: boolean;
}

export interface SwapTestResult {
  testable: boolean;
  /** Whether one of the pairs is strong. */
  fired: boolean;
  bosses: SwapBoss[];
  pairs: SwapPair[];
}

export interface SeasonSwapTest extends SwapTestResult {
  seasonKey: string;
}

export function swapTest(
  cellsByBoss: ReadonlyMap<number, Counts>,
  gates: Readonly<Gates> = GATES,
): SwapTestResult {
  const bosses = [...cellsByBoss]
    .flatMap(([raidGroupId, counts]): SwapBoss[] => {
      const modal = modalOf(counts);
      return modal && modal.total >= gates.swapMinN ? [{ raidGroupId, n: modal.total, counts, modal }] : [];
    })
    .sort((a, b) => a.raidGroupId - b.raidGroupId);
  const pairs = bosses
    .flatMap((a, index) => bosses.slice(index + 1).map((b) => [a, b] as const))
    .filter(([a, b]) => a.modal.key !== b.modal.key)
    .map(([a, b]): SwapPair => {
      const swap = Math.min(lossOn(a, b), lossOn(b, a));
      return { a: a.raidGroupId, b: b.raidGroupId, swap: round4(swap), strong: swap >= gates.swapStrong };
    })
    .sort((first, second) => second.swap - first.swap || first.a - second.a || first.b - second.b);
  return { testable: bosses.length >= 2, fired: pairs.some(({ strong }) => strong), bosses, pairs };
}

/** How much lower the share of a boss's favourite is on the other boss. */
function lossOn({ modal }: SwapBoss, other: SwapBoss): number {
  return modal.share - (other.counts.get(modal.key) ?? 0) / other.n;
}

/** The result of the newest season that can be tested; null when none can. */
export function newestSwapTest(
  cellsBySeason: CellsBySeason,
  seasonKeysDesc: readonly string[],
  gates: Readonly<Gates> = GATES,
): SeasonSwapTest | null {
  for (const seasonKey of seasonKeysDesc) {
    const result = swapTest(cellsBySeason.get(seasonKey) ?? new Map(), gates);
    if (result.testable) return { seasonKey, ...result };
  }
  return null;
}
