// Who acted first when the fights opened, against what the odds said.
import type { StatsReport } from '@orvane/shared';
import { formatFixed, formatInteger, formatNumber, joinSentences, MINUS } from '../kit/formatters.ts';
import { NoRows, percent } from '../kit/lists/cells.tsx';
import { t } from '../kit/messages.tsx';
import { Readout, Readouts } from '../kit/readouts.tsx';
import { type TipContent, tipStop } from '../kit/tips.ts';

/**
 * Compares how often the player's side really had turn one with how often the odds led one to
 * expect it. Four figures are drawn as readouts with tips, and a sentence above them says which
 * fights were counted. Both parts check the same two counts first, since fights may be missing
 * altogether or be there without a readable opening.
 */
type Speed = StatsReport['speed'];
/**
 * Each key is also part of the message keys for the label and the tip, and marks the readout as
 * `data-figure`.
 */
type Figure = 'turnOne' | 'expected' | 'forYou' | 'against';

function speedTip(figure: Figure): TipContent {
  return { title: t(`stats.speed.${figure}`), body: t(`stats.speed.${figure}.tip`) };
}

export function SpeedFigures({ usage }: { usage: Speed }) {
  const { turnOneSelf, expectedTurnOneSelf, flippedFor, flippedAgainst, denominators } = usage;
  const { withFight, withOpening } = denominators;
  // Has to come before the figures, as the percentage divides by `withOpening`. The words tell
  // whether there are no fights or only none with an opening.
  if (withOpening === 0)
    return <NoRows>{t(withFight === 0 ? 'stats.fights.noneSummarised' : 'stats.speed.noOpening')}</NoRows>;
  // Written with a sign, even if it is 0.
  const luck = turnOneSelf - expectedTurnOneSelf;
  // With 14 turn ones against 12.5 expected, the note says +1.5. The sign is put in by hand before
  // the absolute value, so that a negative number doesn't get two.
  const figures: [Figure, value: string, note: string][] = [
    [
      'turnOne',
      t('stats.speed.turnOne.value', { n: formatInteger(turnOneSelf), total: formatInteger(withOpening) }),
      t('stats.speed.turnOne.note', { percent: percent(turnOneSelf / withOpening) }),
    ],
    [
      'expected',
      formatFixed(expectedTurnOneSelf, 1),
      t('stats.speed.expected.note', {
        luck: `${luck < 0 ? MINUS : '+'}${formatFixed(Math.abs(luck), 1)}`,
      }),
    ],
    ['forYou', formatInteger(flippedFor), t('stats.speed.forYou.note', { n: flippedFor })],
    ['against', formatInteger(flippedAgainst), t('stats.speed.against.note', { n: flippedAgainst })],
  ];
  return (
    <div data-table="speed">
      <Readouts>
        {figures.map(([key, value, note]) => (
          <Readout
            key={key}
            label={t(`stats.speed.${key}`)}
            note={note}
            data-figure={key}
            {...tipStop(speedTip(key))}
          >
            {value}
          </Readout>
        ))}
      </Readouts>
    </div>
  );
}

export function speedSentence(usage: Speed): string {
  const { turnOneSelf, expectedTurnOneSelf, flippedFor, flippedAgainst, denominators } = usage;
  const { withFight, withOpening, withoutOpening, qualifying } = denominators;
  // `withFight` is checked first, because `withOpening` is 0 in that case too and the second
  // message would then speak of 0 unread fights.
  if (withFight === 0) return t('stats-text.speed.none');
  if (withOpening === 0) return t('stats-text.speed.unread', { n: withFight });
  return joinSentences([
    t('stats-text.speed.over', { withOpening, withFight, qualifying }),
    t('stats-text.speed.turnOne', {
      turnOne: turnOneSelf,
      withOpening,
      // With group separators, like the other numbers in the sentence.
      expected: formatNumber(expectedTurnOneSelf, { decimals: 1 }),
    }),
    t('stats-text.speed.flips', { flippedFor, flippedAgainst }),
    withoutOpening > 0 ? t('stats-text.speed.withoutOpening', { n: withoutOpening }) : null,
  ]);
}
