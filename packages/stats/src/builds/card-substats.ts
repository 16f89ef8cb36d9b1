// Averages the substats of a Champion's builds over the cells of one season.
import type { CountedCell } from './champion-cells.ts';
import { addCounts, type CountRecord, type Counts, objFromMap, sumOf } from './counts.ts';
import { PERCENTILE_MIN_N, round4 } from './rounding.ts';
import type { CardSubstats, UnitBlocks } from './types.ts';

interface BandSum {
  n: number;
  totals: Counts;
  lines: Counts;
  /** Percentiles of several bosses cannot be added up, so they are taken from the boss with the most units. */
  best: { raidGroupId: number; n: number; p25: CountRecord; p75: CountRecord } | null;
}

/** Averages the top band when it has enough units, otherwise all units. Null when even these are too few. */
export function pickSubstatBlock(cells: readonly CountedCell[], seasonKey: string): CardSubstats | null {
  const top = bandSum(cells, 'top');
  const band = top.n >= PERCENTILE_MIN_N ? 'top' : 'all';
  const { n, totals, lines, best } = band === 'top' ? top : bandSum(cells, 'all');
  if (n < PERCENTILE_MIN_N) return null;
  const lineCount = sumOf(lines);
  const block: CardSubstats = {
    seasonKey,
    band,
    n,
    avg: objFromMap(totals, (total) => round4(total / n)),
    lineMix: objFromMap(lines, (count) => round4(count / lineCount)),
  };
  if (best) {
    block.p25 = best.p25;
    block.p75 = best.p75;
    block.pctSource = { raidGroupId: best.raidGroupId, n: best.n };
  }
  const field = bandSum(cells, 'field');
  if (top.n >= PERCENTILE_MIN_N && field.n >= PERCENTILE_MIN_N) block.topVsFieldPp = difference(top, field);
  return block;
}

function bandSum(cells: readonly CountedCell[], band: keyof UnitBlocks): BandSum {
  const sum: BandSum = { n: 0, totals: new Map(), lines: new Map(), best: null };
  for (const { raidGroupId, blocks } of cells) {
    const substats = blocks[band]?.substats;
    if (!substats) continue;
    const { n, totals, lines, p25, p75 } = substats;
    sum.n += n;
    addCounts(sum.totals, totals);
    addCounts(sum.lines, lines);
    const { best } = sum;
    const isLarger = !best || n > best.n || (n === best.n && raidGroupId < best.raidGroupId);
    if (p25 && p75 && isLarger) sum.best = { raidGroupId, n, p25, p75 };
  }
  return sum;
}

/** For each stat, the average of the top band minus the average of the field. */
function difference(top: BandSum, field: BandSum): CountRecord {
  const stats = new Set([...top.totals.keys(), ...field.totals.keys()]);
  return objFromMap(
    new Map(
      [...stats].map((stat) => [
        stat,
        round4((top.totals.get(stat) ?? 0) / top.n - (field.totals.get(stat) ?? 0) / field.n),
      ]),
    ),
  );
}
