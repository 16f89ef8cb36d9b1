// The ranked stat sheet of a stored unit, before anything of it is worded.
import {
  type RankedSheet,
  reconstructRanked,
  type SheetStat,
  type SheetUnit,
  sheetHold,
  statFigures,
  unitFromDetail,
} from '@orvane/stats';
import type { StoredUnitDetail } from '@orvane/store/types';

export interface RankedFigure {
  stat: SheetStat;
  ranked: number;
  percent: boolean;
}

/** A stored unit as its ranked sheet reads it, with that sheet. */
export interface RankedUnit {
  unit: SheetUnit;
  sheet: RankedSheet;
}

export function rankedUnit(stored: StoredUnitDetail, mode: string): RankedUnit {
  const unit = unitFromDetail(stored);
  return { unit, sheet: reconstructRanked(unit, mode) };
}

/** The figures of a unit's ranked sheet; null when it is held. */
export function rankedFiguresOf(
  stored: StoredUnitDetail,
  mode: string,
  conflict: boolean,
): RankedFigure[] | null {
  const { sheet } = rankedUnit(stored, mode);
  if (sheet.result === null || sheetHold(sheet, conflict).held) return null;
  return statFigures(sheet.result).map(({ stat, ranked, percent }) => ({ stat, ranked, percent }));
}
