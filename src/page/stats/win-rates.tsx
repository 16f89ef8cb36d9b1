// The words of the columns and notes that several statistics share.
import type { SideName } from '@orvane/shared';
import { t } from '../kit/messages.tsx';
import { THIN_DECIDED } from '../kit/sorting.ts';
import type { TipContent } from '../kit/tips.ts';

export function winRateLabel(side: SideName): string {
  return t('stats.col.winRate', { side });
}

export function winRateTip(side: SideName, what: 'unit' | 'composition'): TipContent {
  const params = { side, gate: THIN_DECIDED };
  return {
    title: winRateLabel(side),
    body: t(`stats.col.winRate.${what === 'unit' ? 'units' : 'compositions'}.tip`, params),
  };
}

export function recordTip(): TipContent {
  return { title: t('common.record'), body: t('stats.col.record.tip') };
}

export function thinSentence(
  count: number,
  noun: 'unit' | 'composition',
  total = Number.POSITIVE_INFINITY,
): string {
  const all = count >= total ? '.all' : '';
  return t(`stats.thin.${noun === 'unit' ? 'units' : 'compositions'}${all}`, {
    n: count,
    gate: THIN_DECIDED,
  });
}

export interface ThinNoteProps {
  count: number;
  total: number;
  noun: 'unit' | 'composition';
}

/** Says how many rows stand last because little is known of them. */
export function ThinNote({ count, total, noun }: ThinNoteProps) {
  if (count === 0) return null;
  return (
    <p className="small dim" data-note="thin">
      {thinSentence(count, noun, total)}
    </p>
  );
}
