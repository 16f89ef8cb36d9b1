/*
 * Checks how tier keys are split and where a rating lands among the tiers. The tiers are listed
 * out of order, so the results also depend on `ladderPosition` sorting them by floor first.
 */
import type { TierMark } from '@orvane/shared';
import { describe, expect, it } from 'vitest';
import { ladderPosition, tierParts } from './ladder-position.ts';

const mark = (key: string, scoreMin: number): TierMark => ({ key, scoreMin, label: key, rotationBan: false });

describe('the ladder', () => {
  const tiers = [
    mark('platinum-2', 1200),
    mark('gold-1', 800),
    mark('platinum-3', 1000),
    mark('eternium', 1500),
  ];

  it('splits a tier key into the tier and its division', () => {
    // The greedy match splits at the last hyphen, so "a-b" stays whole. "-5" has nothing before
    // its hyphen and is kept as the tier itself.
    expect(
      ['grandMaster-5', 'a-b-12', 'eternium', '-5'].map((key) => Object.values(tierParts({ key }))),
    ).toEqual([
      ['grandMaster', 5],
      ['a-b', 12],
      ['eternium', null],
      ['-5', null],
    ]);
  });

  it('places a rating in its bracket and tells what the next one is', () => {
    expect(ladderPosition(950, tiers)).toMatchObject({
      current: { key: 'gold-1' },
      division: 1,
      aboveFloor: 150,
      next: { key: 'platinum-3' },
      toNext: 50,
      nextKind: 'tier',
    });
    expect(ladderPosition(1000, tiers)).toMatchObject({ aboveFloor: 0, toNext: 200, nextKind: 'division' });
    // The next tier, "eternium", has no division, so the kind of step stays open although the
    // distance is known.
    expect(ladderPosition(1300, tiers)).toMatchObject({ toNext: 200, nextKind: null });
    expect(ladderPosition(1600, tiers)).toMatchObject({ next: null, toNext: null, nextKind: null });
    expect(ladderPosition(500, tiers)).toMatchObject({ current: { key: 'gold-1' }, aboveFloor: -300 });
    // Of two equal floors the later in the list wins, as the sort is stable and the search runs
    // from the end.
    expect(ladderPosition(800, [...tiers, mark('gold-0', 800)])?.current.key).toBe('gold-0');
  });

  it('has no place for what is no number, or without tiers', () => {
    expect([ladderPosition(Number.NaN, tiers), ladderPosition(950, [])]).toEqual([null, null]);
  });
});
