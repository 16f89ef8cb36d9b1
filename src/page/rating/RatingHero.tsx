// The newest rating, where it stands on the ladder, and when the ladder settles.
import type { MessageKey, RatingTimeline, TierMark } from '@orvane/shared';
import { formatDelta } from '../kit/formatters.ts';
import { formatWinRate, recordLabel } from '../kit/labels.ts';
import { useNow } from '../kit/layout.tsx';
import { wholeCounts, wholeTimes } from '../kit/line-ends.ts';
import { rich, t } from '../kit/messages.tsx';
import { Readout, Readouts } from '../kit/readouts.tsx';
import { gameText } from '../kit/terms.ts';
import { tipStop } from '../kit/tips.ts';
import { ladderOf, ladderRecord } from './ladder.ts';
import { type LadderPosition, ladderPosition } from './ladder-position.ts';
import { settlementHours, settlementText } from './settlement.ts';

function tierName({ label }: TierMark) {
  return (
    <span className="rating-hero__tier" {...gameText()}>
      {label}
    </span>
  );
}

interface TierFacts {
  tier: TierMark;
  /** The sentence around the tier's name, or null if the name stands alone. */
  sentence: MessageKey | null;
}

/** What the line about the tier says. */
export function tierFacts({ latest, tiers }: RatingTimeline): TierFacts | null {
  if (latest === null || latest.tier === null) return null;
  const { tier, rating } = latest;
  if (ladderPosition(rating, tiers)?.division === null)
    return { tier, sentence: tier.rotationBan ? 'rating.tier.noDivisionBan' : 'rating.tier.noDivision' };
  return { tier, sentence: tier.rotationBan ? 'rating.tier.ban' : null };
}

function TierLine({ timeline }: { timeline: RatingTimeline }) {
  const facts = tierFacts(timeline);
  if (facts === null) return t('rating.tier.unknown');
  const name = tierName(facts.tier);
  return facts.sentence === null ? name : rich(facts.sentence, { tier: name });
}

/** `RatingHero` with the present time, so that its countdown runs. */
export function LiveRatingHero({ timeline }: { timeline: RatingTimeline }) {
  return <RatingHero timeline={timeline} now={useNow()} />;
}

export function RatingHero({ timeline, now }: { timeline: RatingTimeline; now: number }) {
  const { latest, tiers } = timeline;
  if (latest === null) return null;
  const { points } = ladderOf(timeline);
  const { wins, losses, undecided } = ladderRecord(points);
  const position = ladderPosition(latest.rating, tiers);
  const first = points[0];
  const settlement = settlementText(now);
  const nextTerm = t(`rating.hero.next.${position?.nextKind ?? 'bracket'}`);
  const onMatches = points.filter(({ matchId }) => matchId !== null).length;
  return (
    <div className="rating-hero" data-hero="rating">
      <Readouts>
        <Readout
          label={<span className="spoken">{t('rating.col.rating')}</span>}
          size="hero"
          note={<TierLine timeline={timeline} />}
        >
          {latest.rating}
        </Readout>
        <Readout label={t('rating.hero.sinceFirst')}>
          {formatDelta(first === undefined ? null : latest.rating - first.rating)}
        </Readout>
        <Readout label={t('rating.hero.observed')}>
          {wholeCounts(t('rating.hero.observedCount', { points: points.length, matches: onMatches }))}
        </Readout>
        <Readout
          label={t('rating.hero.winRate')}
          note={recordLabel(wins, losses, undecided)}
          data-figure="winRate"
          {...tipStop({ title: t('rating.hero.winRate'), body: t('rating.hero.winRate.tip') })}
        >
          {formatWinRate(wins + losses === 0 ? null : wins / (wins + losses))}
        </Readout>
        <Readout
          label={t('rating.hero.aboveFloor')}
          note={floorNote(position)}
          data-figure="floor"
          {...tipStop({ title: t('rating.hero.aboveFloor'), body: floorTip(position) })}
        >
          {position === null ? t('rating.hero.unknown') : `+${position.aboveFloor}`}
        </Readout>
        <Readout
          label={nextTerm}
          note={nextNote(position)}
          data-figure="next"
          {...tipStop({ title: nextTerm, body: nextTip(position) })}
        >
          {nextValue(position)}
        </Readout>
        <Readout
          label={
            <>
              {/* Only for screen readers, as the visible value below says it too. */}
              <span className="spoken">{t('rating.hero.settlement')} </span>
              {wholeTimes(settlementHours())}
            </>
          }
          data-figure="settlement"
          {...tipStop({ title: t('rating.hero.weeklySettlement'), body: settlement.note })}
        >
          {settlement.headline}
        </Readout>
      </Readouts>
    </div>
  );
}

function floorNote(position: LadderPosition | null) {
  if (position === null) return t('rating.hero.noTable');
  const { current } = position;
  return rich('rating.hero.floorFrom', { tier: tierName(current), floor: String(current.scoreMin) });
}

function floorTip(position: LadderPosition | null): string {
  if (position === null) return t('rating.hero.aboveFloor.noTable.tip');
  const { label, scoreMin } = position.current;
  return t('rating.hero.aboveFloor.tip', { tier: label, floor: String(scoreMin) });
}

function nextValue(position: LadderPosition | null): string {
  if (position === null) return t('rating.hero.unknown');
  return position.toNext === null
    ? t('rating.hero.top')
    : t('rating.hero.away', { points: String(position.toNext) });
}

function nextNote(position: LadderPosition | null) {
  if (position === null) return t('rating.hero.noTable');
  const { current, next } = position;
  if (next === null) return tierName(current);
  return rich('rating.hero.nextAt', { tier: tierName(next), floor: String(next.scoreMin) });
}

function nextTip(position: LadderPosition | null): string {
  if (position === null) return t('rating.hero.next.noTable.tip');
  const { next, nextKind } = position;
  if (next === null) return t('rating.hero.next.top.tip');
  return t(`rating.hero.next.${nextKind ?? 'unsure'}.tip`, {
    tier: next.label,
    floor: String(next.scoreMin),
  });
}
