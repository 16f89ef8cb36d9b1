// How a unit is called, and the letters that stand for its picture.
import type { UnitRef } from '@orvane/shared';
import { firstGrapheme, graphemes, isWide } from '../formatters.ts';
import { t } from '../messages.tsx';

/** The id that stands for a missing one. */
export const NO_ID = 0;

export function unitLabel({ name, templateId }: Pick<UnitRef, 'name' | 'templateId'>): string {
  return (
    name ??
    (templateId === NO_ID ? t('format.unit.noId') : t('format.unit.unnamed', { id: String(templateId) }))
  );
}

/** The letters in place of a unit's missing picture. */
export function monogram(name: string | null, templateId: number): string {
  if (!name?.trim()) return `#${String(templateId).slice(-2)}`;
  const variant = /[(（](.*?)[)）]/s.exec(name)?.[1]?.trim() ?? '';
  const base = name.replace(/\s*[(（].*[)）]\s*/s, '').trim();
  const [first = '', second = ''] = graphemes(base);
  const head = first.toUpperCase();
  if (isWide(head)) return head;
  return head + (variant === '' ? second.toLowerCase() : firstGrapheme(variant).toUpperCase());
}
