// Who may share matches, and what a changed answer does to the choice: one set of rules for both processes.
import type { PlayRegion } from './constants.ts';

/** Where sharing is offered. */
const SHARING_REGIONS: readonly PlayRegion[] = ['tw-hk-mo', 'other'];
export const SHARING_MIN_AGE = 16;

export interface SharingAnswers {
  playRegion: PlayRegion | null;
  ageConfirmed: boolean;
}

type SharingBlock = 'unanswered' | 'region' | 'age';

/** Whether the question for the age follows the answer to that for the region. */
export function asksAge(playRegion: PlayRegion | null): boolean {
  return playRegion !== null && SHARING_REGIONS.includes(playRegion);
}

/** What stands in the way of sharing; null when nothing does. */
export function sharingBlock({ playRegion, ageConfirmed }: SharingAnswers): SharingBlock | null {
  if (playRegion === null) return 'unanswered';
  if (!asksAge(playRegion)) return 'region';
  return ageConfirmed ? null : 'age';
}

/**
 * The choice to be stored once the patch is applied; `answers` are those after it. Taking the region back leaves
 * the choice stored, though without effect.
 */
export function sharingChoiceAfter(
  choice: boolean,
  patch: Partial<SharingAnswers & { shareMatches: boolean }>,
  answers: SharingAnswers,
): boolean {
  const block = sharingBlock(answers);
  if (patch.shareMatches === false) return false;
  if (patch.shareMatches === true && block === null) return true;
  if (patch.playRegion != null && block === 'region') return false;
  if (patch.ageConfirmed === false && block === 'age') return false;
  return choice;
}

export function effectiveSharing(choice: boolean, answers: SharingAnswers): boolean {
  return choice && sharingBlock(answers) === null;
}
