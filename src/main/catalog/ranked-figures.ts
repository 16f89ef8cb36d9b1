// The ranked stat sheet of a stored unit, before anything of it is worded.
import { reconstructRanked, type SheetStat, sheetHold, statFigures, unitFromDetail } from '@orvane/stats';
import type { StoredUnitDetail } from '@orvane/store/types';

export interface RankedFigure {
  stat: SheetStat;
  ranked: number;
  percent: boolean;
}

/** The figures of a unit's ranked sheet; null when it is held. */
export function rankedFiguresOf(
  stored: StoredUnitDetail,
  mode: string,
  conflict: boolean,
): RankedFigure[] | null {
  const sheet = reconstructRanked(unitFromDetail(stored), mode);
  if (sheetHold(sheet, conflict).held) return null;
  return statFigures(sheet.result!).map(({ stat, ranked, percent }) => ({ stat, ranked, percent }));
}
