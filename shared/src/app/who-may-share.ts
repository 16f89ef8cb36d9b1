// Who may share matches, and how a changed answer changes the stored choice. The main process and the page both use it.
import type { PlayRegion } from './constants.ts';

/** Where sharing is offered. */
const SHARING_REGIONS: readonly PlayRegion[] = ['tw-hk-mo', 'other'];
export const SHARING_MIN_AGE = 16;

export interface SharingAnswers {
  playRegion: PlayRegion | null;
  ageConfirmed: boolean;
}

type SharingBlock = 'unanswered' | 'region' | 'age';

/** Whether the player is asked for their age once they have named this region. */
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
 * The sharing choice to store with a patch of the settings; `answers` already include the patch. If the player takes
 * back the region, the choice stays stored, but has no effect.
 */
export function sharingChoiceAfter(
  choice: boolean,
  patch: Partial<SharingAnswers & { shareMatches: boolean }>,
  answers: SharingAnswers,
): boolean {
  if (patch.shareMatches === false || patch.ageConfirmed === false) return false;
  const block = sharingBlock(answers);
  if (patch.playRegion && block === 'region') return false;
  return choice || (patch.shareMatches === true && block === null);
}

export function effectiveSharing(choice: boolean, answers: SharingAnswers): boolean {
  return choice && sharingBlock(answers) === null;
}
