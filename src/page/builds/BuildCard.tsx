// One Champion's card: the gear, potentials, levels and teammates that its players choose.

import type { BuildCard, BuildPattern, BuildsReport, ValueCount } from '@orvane/shared';
import { Fragment, type ReactNode } from 'react';
import { useArt } from '../kit/art.ts';
import { Bar } from '../kit/bars.tsx';
import { formatFixed, formatInteger, formatList, joinSentences } from '../kit/formatters.ts';
import { SHEET_STAT_LABELS, sheetNumber } from '../kit/labels.ts';
import { Icon } from '../kit/layout.tsx';
import { POINT } from '../kit/line-ends.ts';
import { ColumnTable, type TableColumn } from '../kit/lists/ColumnTable.tsx';
import { countColumn, UnitCell } from '../kit/lists/cells.tsx';
import { dim, mute as muted } from '../kit/message-tags.ts';
import { rich, t } from '../kit/messages.tsx';
import { nodeList } from '../kit/node-list.tsx';
import { gameText, SHEET_STAT_TERM, term } from '../kit/terms.ts';
import { type TipContent, tipItem } from '../kit/tips.ts';
import { buildStatLabel, nicheText, pct, statMark, tally, times } from './words.ts';
import './BuildCard.css';

/**
 * Turns one finished `BuildCard` into the two columns of an opened card. `BuildCardView` hands the
 * whole card or one slice of it to small sections, and these turn counts and shares into text
 * through the helpers in `words.ts`. Nothing is fetched or kept in state here, and the statistics
 * are shown as the report gives them. What the code does decide is the wording: parts that are
 * null or empty are either left out or replaced by a sentence that says so.
 */
type Gates = BuildsReport['gates'];
type Potential = BuildCard['potentials'][number];
/**
 * Without null, because `BuildCardView` handles a card without stats before it calls the caption
 * and the grid.
 */
type RankedStats = NonNullable<BuildCard['stats']>;

/** The renderers of the tags in this card's messages, listed here for all lines that share them. */
const mute = () => ({ mute: muted });
/**
 * For the two messages with an extra remark: a pattern that has a niche and a potential that is
 * rising. The plain forms of both lines get `mute` alone.
 */
const muteAndDim = () => ({ mute: muted, dim });

/**
 * Writes each value with its count, in the order of the list: value 10 counted 3 times and value 8
 * counted once become "10 ×3" and "8 ×1". An empty list gives a text of its own, so that the
 * messages built around it never end in a blank.
 */
function distribution(dist: readonly ValueCount[]): string {
  if (dist.length === 0) return t('builds.card.notRecorded');
  return formatList(
    dist.map(({ value, count }) => tally(formatInteger(value), count)),
    'plain',
  );
}

interface BuildCardViewProps {
  card: BuildCard;
  /** How many players the card counts. */
  players: number;
  gates: Gates;
}

/**
 * `players` comes from the caller and not from the card. The teammates lose their heading too when
 * there are none, while the stats keep theirs and say below it that there is nothing to show.
 */
export function BuildCardView({ card, players, gates }: BuildCardViewProps) {
  return (
    <div className="build-card" data-card="">
      <div>
        <Patterns card={card} />
        <h2>{t('builds.card.stats.title')}</h2>
        {card.stats === null ? (
          <p className="dim">{t('builds.card.stats.none')}</p>
        ) : (
          <>
            <p className="small mute">{rankedStatsCaption(card.stats, gates)}</p>
            <RankedStatGrid rows={card.stats.rows} />
          </>
        )}
      </div>
      <div>
        <Potentials card={card} />
        <Skills skills={card.skills} />
        <Progress card={card} />
        {card.teamedWith.length > 0 && (
          <>
            <h2>{t('builds.card.teamedWith.title')}</h2>
            <ul className="build-card__team">
              {card.teamedWith.map(({ unit, count }) => (
                <li key={unit.templateId} data-unit={unit.templateId}>
                  <UnitCell unit={unit} />
                  <span className="mute">{`×${formatInteger(count)}`}</span>
                </li>
              ))}
            </ul>
          </>
        )}
        <p className="small dim">{t('builds.card.players', { n: players })}</p>
      </div>
    </div>
  );
}

/**
 * Each row carries the tip of its pattern, and `id` is both the row's key and its `data-pattern`.
 * The line about other builds appears only for a share above 0.
 */
function Patterns({ card: { patterns, otherShare } }: { card: BuildCard }) {
  const columns: TableColumn<BuildPattern>[] = [
    {
      key: 'anchor',
      label: t('builds.card.patterns.col.anchor'),
      words: true,
      cell: (pattern) => <PatternLine pattern={pattern} />,
    },
    countColumn('rows', t('builds.card.patterns.col.rows'), ({ n }) => n.all),
    countColumn('top', t('builds.card.patterns.col.top'), ({ n }) => n.top),
    {
      key: 'share',
      label: t('builds.card.patterns.col.share'),
      strong: true,
      // This is the weighted share from the report. It is not worked out from the two counts
      // beside it, so don't expect it to equal their quotient.
      cell: ({ share }) => pct(share.weighted),
    },
  ];
  return (
    <>
      <h2>{t('builds.card.patterns.title')}</h2>
      <ColumnTable
        name="patterns"
        columns={columns}
        rows={patterns}
        rowKey={({ id }) => id}
        rowProps={(pattern) => ({ 'data-pattern': pattern.id, ...tipItem(patternTip(pattern)) })}
      />
      {otherShare > 0 && (
        <p className="small dim">{t('builds.card.otherBuilds', { share: pct(otherShare) })}</p>
      )}
    </>
  );
}

/**
 * The set's icon, then the sentence about the pattern. `anchor` and `ring` can both be null, and
 * each then has words of its own inside the same sentence.
 */
function PatternLine({ pattern: { anchor, ring, order, niche } }: { pattern: BuildPattern }) {
  // Shared by both messages below: the one for a niche takes the same three values and adds
  // `niche` to them.
  const line = {
    order: String(order),
    anchor: <AnchorName anchor={anchor} />,
    ring:
      ring === null ? (
        <span className="dim">{t('builds.pattern.noRing')}</span>
      ) : (
        <strong {...statMark(ring)}>{buildStatLabel(ring)}</strong>
      ),
  };
  // The icon's source is null both without an anchor and with an anchor whose set is unknown.
  return (
    <span className="pattern">
      <Icon src={anchor?.set?.icon ?? null} className="pattern__icon" />
      <span>
        {niche === null
          ? rich('builds.pattern.line', line, mute())
          : rich('builds.pattern.line.niche', { ...line, niche: nicheText(niche) }, muteAndDim())}
      </span>
    </span>
  );
}

/**
 * Three cases, and the first must stay first because the others read fields of `anchor`. An anchor
 * whose set has no entry is named by its number. Only a real set name gets the `gameText`
 * attributes, as the other two texts are messages of the page.
 */
function AnchorName({ anchor }: Pick<BuildPattern, 'anchor'>) {
  if (anchor === null) return t('builds.pattern.noAnchor');
  if (anchor.set === null) return t('builds.set.numbered', { id: String(anchor.setId) });
  return <strong {...gameText()}>{anchor.set.name}</strong>;
}

/**
 * Builds the lines of the tip. A part without anything to list becomes `false` instead of a line
 * with an empty list; the last line, with the counts in `n`, is there for every pattern.
 */
function patternTip({ order, anchor, twoPiece, mains, n }: BuildPattern): TipContent {
  const list = (items: readonly string[]) => ({ list: formatList(items, 'plain') });
  // Undefined only when there is no anchor. For example, 4 pieces counted 12 times become the
  // words for `n` = 4, followed by "×12".
  const pieces = anchor?.pieces.map(({ value, count }) =>
    tally(t('builds.pattern.tip.pieces', { n: value }), count),
  );
  // Entries without a set id are dropped, so the counts listed here can add up to less than those
  // of `twoPiece`. If no entry has an id, the whole line is left out. A set without a name falls
  // back to its number.
  const second = twoPiece
    .filter(({ setId }) => setId !== null)
    .map(({ setId, set, count }) =>
      tally(set?.name ?? t('builds.set.numbered', { id: String(setId) }), count),
    );
  // The type is taken from `shoes`, but the lists of `necklace` go through here too, so both must
  // keep the same shape.
  const stats = (counts: BuildPattern['mains']['shoes']) =>
    counts.map(({ stat, count }) => tally(buildStatLabel(stat), count));
  return {
    title: t('builds.pattern.tip.title', { order: String(order) }),
    meta: [
      pieces !== undefined && t('builds.pattern.tip.anchorPieces', list(pieces)),
      second.length > 0 && t('builds.pattern.tip.secondSet', list(second)),
      mains.necklace.length > 0 && t('builds.pattern.tip.necklace', list(stats(mains.necklace))),
      mains.shoes.length > 0 && t('builds.pattern.tip.shoes', list(stats(mains.shoes))),
      t('builds.pattern.tip.rows', n),
    ],
    body: t('builds.pattern.tip.body'),
  };
}

/**
 * Up to three sentences; those that don't apply are null. With `percentileMinN` at 20, an `n` of
 * 12 adds the sentence about the missing range, and an `n` of 20 doesn't. The grid doesn't look at
 * this gate: it hides a range when a quartile is null, so the report has to follow the same limit
 * for caption and grid to agree.
 */
function rankedStatsCaption({ band, n, held }: RankedStats, gates: Gates): string {
  return joinSentences([
    t('builds.card.stats.caption', { band, n }),
    n < gates.percentileMinN ? t('builds.card.stats.noRange', { min: gates.percentileMinN }) : null,
    held > 0 ? t('builds.card.stats.held', { n: held }) : null,
  ]);
}

/**
 * The average and both ends of the range are written with the same `percent` flag, so they share
 * one unit. The range needs both quartiles: if either is null, only the average is shown.
 */
function RankedStatGrid({ rows }: Pick<RankedStats, 'rows'>) {
  const { stats } = useArt();
  return (
    <dl className="ranked-stats" data-grid="ranked-stats">
      {rows.map(({ stat, percent, avg, p25, p75 }) => (
        <div key={stat} data-stat={stat}>
          <dt>
            <Icon src={stats[stat]} className="ranked-stats__icon" />
            <span className="mute" {...gameText(SHEET_STAT_TERM[stat])}>
              {SHEET_STAT_LABELS[stat]}
            </span>
          </dt>
          <dd className="strong">{sheetNumber(avg, percent)}</dd>
          {p25 !== null && p75 !== null && (
            <dd className="mute">
              {t('builds.card.stats.range', {
                from: sheetNumber(p25, percent),
                to: sheetNumber(p75, percent),
              })}
            </dd>
          )}
        </div>
      ))}
    </dl>
  );
}

/**
 * The order here is the order on the card. The null entry takes the potentials whose `tier` is
 * null. A new tier must be added here, or its potentials match no entry and don't appear.
 */
const TIERS = [
  ['core', 'builds.card.potentials.core'],
  ['common', 'builds.card.potentials.common'],
  [null, 'builds.card.potentials.other'],
] as const;

/**
 * Sorts the potentials into the groups of `TIERS`, and lists the trajectories below them in one
 * sentence.
 */
function Potentials({ card: { potentials, trajectories } }: { card: BuildCard }) {
  return (
    <>
      <h2>{t('builds.card.potentials.title')}</h2>
      {potentials.length === 0 && <p className="dim">{t('builds.card.potentials.none')}</p>}
      <div className="build-card__potentials" data-tips="">
        {TIERS.map(([tier, label]) => {
          // Keeps the report's order within a group. An empty group ends up as `false`, which
          // React doesn't draw, so its label disappears along with its list.
          const group = potentials.filter((potential) => potential.tier === tier);
          return (
            group.length > 0 && (
              <Fragment key={label}>
                <span className="small mute">{t(label)}</span>
                <ul className={tier === null ? 'mute' : undefined}>
                  {group.map((potential) => (
                    <PotentialItem key={potential.potentialId} potential={potential} />
                  ))}
                </ul>
              </Fragment>
            )
          );
        })}
      </div>
      {trajectories.length > 0 && (
        <p className="small mute">
          {rich('builds.card.trajectories', {
            list: <>{nodeList(trajectories.map(trajectory), 'plain')}</>,
          })}
        </p>
      )}
    </>
  );
}

/**
 * Returns nodes and not a string, because the name needs a `span` with its own attributes. That is
 * why the caller joins these with `nodeList` and not with `formatList`. The count brings its own
 * non-breaking space, so none is written before it.
 */
function trajectory({ code, name, count }: BuildCard['trajectories'][number]): ReactNode {
  const words =
    name === null
      ? code
      : rich('builds.card.trajectory.named', { code, name: <span {...gameText()}>{name}</span> });
  return (
    <>
      {words}
      {times(count)}
    </>
  );
}

/**
 * Shows the same level and share in the line and in its tip, while the count of rows is in the tip
 * alone. `rising` changes both: the tip gets one more entry and the line uses another message.
 */
function PotentialItem({ potential }: { potential: Potential }) {
  const { potentialId, name, icon, count, avgLevel, share, rising } = potential;
  const label = name ?? t('builds.potential.numbered', { id: String(potentialId) });
  const level = formatFixed(avgLevel, 1);
  const tip = {
    title: label,
    meta: [
      t('builds.potential.tip.rows', { n: count }),
      t('builds.potential.tip.level', { level }),
      t('builds.potential.tip.share', { share: pct(share) }),
      rising && t('builds.potential.tip.rising'),
    ],
  };
  // The label is marked as game text only if it is the potential's own name. For a numbered label
  // the spread value is `false`, which adds no attributes.
  const line = {
    name: <span {...(name !== null && gameText())}>{label}</span>,
    level,
    share: pct(share),
  };
  return (
    <li data-potential={potentialId} {...tipItem(tip)}>
      <Icon src={icon} className="build-card__potential-icon" />
      <span>
        {rising
          ? rich('builds.potential.line.rising', line, muteAndDim())
          : rich('builds.potential.line', line, mute())}
      </span>
      <Bar value={share} />
    </li>
  );
}

/**
 * Pairs the term that names a slot with the field of `skills` that holds its levels. `as const`
 * keeps the field names as literal types, without which `skills[levels]` would not type-check.
 */
const SLOTS = [
  ['SI_SKILL1', 'attack'],
  ['SI_SKILL2', 'special'],
  ['SI_SKILL3', 'hyper'],
] as const;

/**
 * The most frequent combination may be missing while the levels of the slots are known, so the
 * second line is drawn in both cases. A slot without levels says so through `distribution`.
 */
function Skills({ skills }: Pick<BuildCard, 'skills'>) {
  const { modalTuple } = skills;
  return (
    <>
      <h2>{t('builds.card.skills.title')}</h2>
      {modalTuple === null ? (
        <p className="dim">{t('builds.card.skills.noMode')}</p>
      ) : (
        <p>
          {rich(
            'builds.card.skills.mode',
            { tuple: <strong>{modalTuple.tuple}</strong>, share: pct(modalTuple.share) },
            mute(),
          )}
        </p>
      )}
      <p className="small mute">
        {SLOTS.map(([slot, levels], at) => (
          <Fragment key={slot}>
            {at > 0 && POINT}
            <span {...gameText(slot)}>{term(slot)}</span> {distribution(skills[levels])}
          </Fragment>
        ))}
      </p>
    </>
  );
}

/**
 * The limit break is compared with null and not tested for truth, so a mode of 0 is still shown as
 * a number. Without a mode its distribution is left out as well. The sigil has no such case: its
 * average is always written.
 */
function Progress({ card: { limitBreak, sigil, journey } }: { card: BuildCard }) {
  return (
    <>
      <h2>{t('builds.card.progress.title')}</h2>
      {limitBreak.mode === null ? (
        <p className="dim">{t('builds.card.limitBreak.none')}</p>
      ) : (
        <p>
          {rich(
            'builds.card.limitBreak',
            {
              mode: <strong>{formatInteger(limitBreak.mode)}</strong>,
              share: pct(limitBreak.modeShare),
              dist: distribution(limitBreak.dist),
            },
            mute(),
          )}
        </p>
      )}
      <p>
        {rich(
          'builds.card.sigil',
          { avg: <strong>{formatFixed(sigil.avg, 1)}</strong>, dist: distribution(sigil.dist) },
          mute(),
        )}
      </p>
      <p className="mute">
        {t(journey.atCap ? 'builds.card.journey.atCap' : 'builds.card.journey.belowCap')}
      </p>
    </>
  );
}
