import type { RatingTimeline, TierMark } from '@orvane/shared';
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { RatingHero, tierFacts } from './RatingHero.tsx';

const mark = (key: string, scoreMin: number, rotationBan = false): TierMark => ({
  key,
  scoreMin,
  label: key,
  rotationBan,
});
const TIERS = [mark('gold-1', 800), mark('platinum-3', 1000, true), mark('eternium', 1500, true)];

function timeline(rating: number, tier: TierMark | null, tiers = TIERS): RatingTimeline {
  const observedAt = '2026-10-04T09:00:00Z';
  return { points: [], latest: { rating, observedAt, tier }, tiers };
}

test.each([
  ['alone', 950, TIERS[0]!, null],
  ['with the ban', 1100, TIERS[1]!, 'rating.tier.ban'],
  ['without a division', 1600, mark('eternium', 1500), 'rating.tier.noDivision'],
  ['without a division and with the ban', 1600, TIERS[2]!, 'rating.tier.noDivisionBan'],
])('a tier is named %s', (_, rating, tier, sentence) => {
  expect(tierFacts(timeline(rating, tier))).toEqual({ tier, sentence });
});

test('the hero tells where the rating stands, and when the ladder settles as of the given moment', () => {
  const heroAt = (at: string, of: RatingTimeline) =>
    renderToStaticMarkup(<RatingHero timeline={of} now={Date.parse(at)} />).replaceAll(/<[^>]*>/g, '|');
  const hero = heroAt('2026-10-04T10:00:00Z', timeline(950, TIERS[0]!));
  for (const words of ['|950|', '|+150|', '|Settlement in 4 h 0 min|']) expect(hero).toContain(words);
  expect(heroAt('2026-10-04T14:00:00Z', timeline(950, null, []))).toMatch(
    /tier unknown.*Settling now, ends in 5 h/,
  );
});
