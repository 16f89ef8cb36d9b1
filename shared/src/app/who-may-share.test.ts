import { expect, it } from 'vitest';
import { effectiveSharing, type SharingAnswers, sharingBlock, sharingChoiceAfter } from './who-may-share.ts';

type Patch = Parameters<typeof sharingChoiceAfter>[1];

const YES = { playRegion: 'other', ageConfirmed: true } as const;

/** The stored choice after a patch, and whether it is in effect. */
function after(choice: boolean, patch: Patch, before: SharingAnswers = YES): [boolean, boolean] {
  const answers = { ...before, ...patch };
  const stored = sharingChoiceAfter(choice, patch, answers);
  return [stored, effectiveSharing(stored, answers)];
}

it('an answer that rules sharing out ends it for good, a withdrawn one only suspends it', () => {
  expect(after(true, { playRegion: 'kr' })).toEqual([false, false]);
  expect(after(true, { ageConfirmed: false })).toEqual([false, false]);
  expect(after(true, { ageConfirmed: false }, { playRegion: null, ageConfirmed: true })).toEqual([
    false,
    false,
  ]);
  expect(after(true, { playRegion: null })).toEqual([true, false]);
  expect(after(true, { playRegion: 'tw-hk-mo' })).toEqual([true, true]);
  // Another setting is no answer. Such a yes can come from a version that offered sharing in this region.
  expect(after(true, {}, { playRegion: 'kr', ageConfirmed: true })).toEqual([true, false]);
});

it('sharing is turned on only where nothing stands in its way', () => {
  expect(after(false, { shareMatches: true })).toEqual([true, true]);
  expect(after(false, { shareMatches: true }, { playRegion: null, ageConfirmed: true })).toEqual([
    false,
    false,
  ]);
  expect(after(false, { shareMatches: true, playRegion: 'jp' })).toEqual([false, false]);
  expect(after(true, { shareMatches: false })).toEqual([false, false]);
  expect(sharingBlock({ playRegion: 'other', ageConfirmed: false })).toBe('age');
});
