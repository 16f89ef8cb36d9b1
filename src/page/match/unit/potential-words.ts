// The rows of a potential board in words: texts of `unit`, and of `sheet` where the catalog lacks only a row's level.
import type { SheetPotentialRow } from '@orvane/shared';
import { formatInteger } from '../../kit/formatters.ts';
import { t } from '../../kit/messages.tsx';

/** A row of level 0 is an empty place of the board. */
export function isOnBoard({ level }: Pick<SheetPotentialRow, 'level'>): boolean {
  return level === null || level > 0;
}

export function levelText(level: number | null): string {
  return level === null ? t('unit.levelUnknown') : t('unit.level', { level: formatInteger(level) });
}

export function potentialName({
  potentialId,
  name,
}: Pick<SheetPotentialRow, 'potentialId' | 'name'>): string {
  return name ?? (potentialId === null ? t('unit.potential.idNotRecorded') : `#${potentialId}`);
}

/** What the stat catalog of this revision knows of the row, and whether it holds the sheet. */
export function potentialStateText(row: SheetPotentialRow, sheetRevision: string): string {
  const { state, potentialId, level, unmapped } = row;
  // Shorter than in the note of the sheet: here it is a part of one line.
  const revision = sheetRevision.slice(0, 6);
  if (state === 'unmapped') {
    if (potentialId === null) return t('unit.potential.state.unmappedNoId', { revision });
    const id = String(potentialId);
    if (level === null || unmapped === 'id')
      return t('unit.potential.state.unmappedNoLevel', { id, revision });
    const known = { level: formatInteger(level), revision };
    // Whether the level or the potential is missing may be untold: then both are named.
    return unmapped === 'level'
      ? t('sheet.potential.state.levelUnmapped', known)
      : t('unit.potential.state.unmapped', { id, ...known });
  }
  if (state === 'unknown' || level === null) return t('unit.potential.state.unknown');
  if (state === 'inactive') return t('unit.potential.state.inactive');
  return t('unit.potential.state.active', { level: formatInteger(level) });
}

/** The level whose text stands for the row, where the catalog has none for the row's own. */
export function lowerEffectLevel({ effectLevel, level }: SheetPotentialRow): number | null {
  return effectLevel === level ? null : effectLevel;
}

export function effectTip(row: SheetPotentialRow): string | null {
  const lower = lowerEffectLevel(row);
  if (row.effect === null || lower === null) return row.effect;
  return t('sheet.potential.effectBelow', { level: levelText(lower), effect: row.effect });
}
