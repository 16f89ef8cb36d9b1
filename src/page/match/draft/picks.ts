// The draft in numbers: ten picks, taken by the two sides in turn.
import type { SideDetailView } from '@orvane/shared';
import { formatInteger } from '../../kit/formatters.ts';
import { type SideRef, sideSelect } from '../../kit/labels.ts';
import { t } from '../../kit/messages.tsx';
import type { TipContent } from '../../kit/tips.ts';

const FIRST_PICKER_PICKS: readonly number[] = [1, 4, 5, 8, 9];
const SECOND_PICKER_PICKS: readonly number[] = [2, 3, 6, 7, 10];

interface PickMark {
  /** The number of the pick among those of its side, from 1. */
  own: number;
  /** The number of the pick among all ten; null when it is unknown who picked first. */
  draft: number | null;
}

function draftPickNumber(index: number, pickedFirst: boolean): number | null {
  return (pickedFirst ? FIRST_PICKER_PICKS : SECOND_PICKER_PICKS)[index] ?? null;
}

/** The numbers of a side's picks, or null unless all five picks are known. */
export function pickMarks({
  roster,
  firstPick,
}: Pick<SideDetailView, 'roster' | 'firstPick'>): PickMark[] | null {
  if (roster.length !== FIRST_PICKER_PICKS.length) return null;
  return roster.map((_, index) => ({
    own: index + 1,
    draft: firstPick === null ? null : draftPickNumber(index, firstPick),
  }));
}

export function pickTip({ own, draft }: PickMark, owner: SideRef): { label: string; tip: TipContent } {
  const whose = { ...sideSelect(owner), own };
  if (draft === null) {
    const tip = { title: t('match.pick.own', whose), body: t('match.pick.own.tip') };
    return { label: t('match.pick.own.aria', whose), tip };
  }
  const n = formatInteger(draft);
  const tip = { title: t('match.pick.draft', { n }), meta: [t('match.pick.draft.meta', whose)] };
  return { label: t('match.pick.draft.aria', { n }), tip };
}
