// The rows of a potential board in words.
import type { SheetPotentialRow } from '@orvane/shared';
import { formatInteger } from '../../kit/formatters.ts';
import { t } from '../../kit/messages.tsx';

/** Whether a row has a potential. One of level 0 is an empty place on the board. */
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

/** Whether the game data of this revision knows the potential, and what that means for the stat sheet. */
export function potentialStateText(row: SheetPotentialRow, sheetRevision: string): string {
  const { state, potentialId, level, unmapped } = row;
  // Shortened, as the text has to fit on one line.
  const revision = sheetRevision.slice(0, 6);
  if (state === 'unmapped') {
    if (potentialId === null) return t('unit.potential.state.unmappedNoId', { revision });
    const id = String(potentialId);
    if (level === null || unmapped === 'id')
      return t('unit.potential.state.unmappedNoLevel', { id, revision });
    const known = { level: formatInteger(level), revision };
    // If `unmapped` does not say whether the level or the potential is missing, the text names both.
    return unmapped === 'level'
      ? t('sheet.potential.state.levelUnmapped', known)
      : t('unit.potential.state.unmapped', { id, ...known });
  }
  if (state === 'unknown' || level === null) return t('unit.potential.state.unknown');
  if (state === 'inactive') return t('unit.potential.state.inactive');
  return t('unit.potential.state.active', { level: formatInteger(level) });
}

/** The lower level whose text is shown if the game data has none for the row's own level; else null. */
export function lowerEffectLevel({ effectLevel, level }: SheetPotentialRow): number | null {
  return effectLevel === level ? null : effectLevel;
}

export function effectTip(row: SheetPotentialRow): string | null {
  const lower = lowerEffectLevel(row);
  if (row.effect === null || lower === null) return row.effect;
  return t('sheet.potential.effectBelow', { level: levelText(lower), effect: row.effect });
}
