// Who took the first turn, and how much of that was the hidden roll on everyone's speed.

import type { LeaderOptionView, OpeningView, OpeningViewUnit, SideName, SpeedEffect } from '@orvane/shared';
import { Fragment, type ReactNode } from 'react';
import { Bar } from '../../kit/bars.tsx';
import { Fold } from '../../kit/Fold.tsx';
import {
  formatFixed,
  formatList,
  formatOrdinal,
  formatPercent,
  formatPercentValue,
  formatSigned,
  joinSentences,
  NOTHING,
  sentenceGap,
} from '../../kit/formatters.ts';
import { sideSelect } from '../../kit/labels.ts';
import { POINT } from '../../kit/line-ends.ts';
import { Table } from '../../kit/lists/Table.tsx';
import { dim, mute } from '../../kit/message-tags.ts';
import { rich, t, wrap } from '../../kit/messages.tsx';
import { nodeList } from '../../kit/node-list.tsx';
import { gameText, term } from '../../kit/terms.ts';
import { type TipContent, tipItem, tipStop } from '../../kit/tips.ts';
import { chancePct, EVEN_ROLL, GAUGE_FULL, n, rollPct } from '../figures.ts';
import { type BattleNames, catalogNamed, SIDES } from '../names.ts';
import { inlineName, Who } from '../Who.tsx';
import './tables.css';
import './speed-roll.css';

interface SpeedRollProps {
  opening: OpeningView;
  names: BattleNames;
}

/**
 * Rows keep the order in which `units` arrives; nothing is sorted here. The cells of `UnitRow`
 * follow the header by position, including the column without a heading, which holds the marks for
 * speed effects.
 */
export function SpeedRoll({ opening, names }: SpeedRollProps) {
  const { units, firstUnitId, fits } = opening;
  return (
    <Fold open title={t('opening.title')} readout={openingVerdict(opening, names)} className="roll">
      <Table className="battle-table" name="speed-roll" label={t('opening.table.aria')}>
        <thead>
          <tr>
            <th scope="col">{t('opening.col.lineup')}</th>
            <th scope="col">{t('common.col.unit')}</th>
            <th scope="col" className="num" {...gameText('NST_TURN_SPEED')}>
              {term('NST_TURN_SPEED')}
            </th>
            <td />
            <th scope="col" className="num">
              {t('opening.col.roll')}
            </th>
            <th scope="col">{t('opening.col.gauge')}</th>
            <th scope="col" className="num">
              {t('opening.col.chance')}
            </th>
          </tr>
        </thead>
        <tbody>
          {units.map((unit) => (
            <UnitRow
              key={unit.unitId}
              unit={unit}
              first={unit.unitId === firstUnitId}
              opening={opening}
              names={names}
            />
          ))}
        </tbody>
      </Table>
      <LeaderChoices opening={opening} names={names} />
      <p className="roll__note dim small">
        {joinSentences([
          t(fits ? 'opening.note.fits' : 'opening.note.unfit'),
          t('opening.note.tick'),
          t('opening.note.spd'),
        ])}
      </p>
    </Fold>
  );
}

// ---- The verdict ----

interface Overtake {
  /**
   * Ahead in the line-up, not in speed: this is the slower unit of the pair.
   */
  ahead: OpeningViewUnit;
  behind: OpeningViewUnit;
}

/** Every pair in which the slower unit was lined up first. */
export function overtakes(units: readonly OpeningViewUnit[]): Overtake[] {
  // `toSorted` works on a copy, so the caller's order is kept. Each unit is compared only with
  // those lined up after it, which yields a pair once at most, and the strict comparison leaves
  // out ties. Speeds of 177, 182 and 182 in line-up order give two pairs, both with the first unit
  // ahead.
  const lined = units.toSorted((a, b) => a.lineup - b.lineup);
  return lined.flatMap((ahead, at) =>
    lined
      .slice(at + 1)
      .filter((behind) => ahead.speed < behind.speed)
      .map((behind) => ({ ahead, behind })),
  );
}

/**
 * A unit's place by speed. Equally fast units keep the order of their lineup, so that a tie never counts as a move. In
 * `speedRank` they have the order of the log.
 */
export function speedPlace(unit: OpeningViewUnit, units: readonly OpeningViewUnit[]): number {
  // Counts the units that come before this one, so places start at 1 and are unique as long as no
  // two units share a line-up position. For 177, 182 and 182 lined up in that order the places are
  // 3, 1 and 2.
  const sooner = units.filter(
    ({ speed, lineup }) => speed > unit.speed || (speed === unit.speed && lineup < unit.lineup),
  );
  return 1 + sooner.length;
}

function WhoList({ unitIds, names }: { unitIds: readonly number[]; names: BattleNames }) {
  return nodeList(unitIds.map((unitId) => <Who key={unitId} unitId={unitId} names={names} />));
}

/**
 * Goes from the least known to the most: no unit matches the first mover's id, then no roll fits
 * the gauges, and only then is the speed compared. The sentence on who was moved belongs to the
 * last case alone, since it credits the roll.
 */
export function openingVerdict({ units, firstUnitId, fits }: OpeningView, names: BattleNames): ReactNode {
  const mover = units.find(({ unitId }) => unitId === firstUnitId);
  if (mover === undefined) return t('opening.verdict.unread');
  const first = <Who unitId={firstUnitId} names={names} />;
  const speed = n(mover.speed);
  // No possible speed rolls explain the gauges, so nobody can tell whether the rolls decided the first turn.
  if (!fits) return rich('opening.verdict.unfit', { first, speed });
  const facts = { first, chance: chancePct(mover.turnOneChance) };
  // `units` cannot be empty here, because the mover was found in it. On an empty list `Math.max`
  // would give −Infinity.
  const top = Math.max(...units.map((unit) => unit.speed));
  // Filtered from `units`, as `fastestUnitIds` is not in the order of the table.
  const fastest = units.filter((unit) => unit.speed === top);
  // Includes the mover when it is among the fastest, so the tie sentence names every tied unit. In
  // an upset the mover is below the top speed and therefore not in the list.
  const list = <WhoList unitIds={fastest.map(({ unitId }) => unitId)} names={names} />;
  let sentence: ReactNode;
  // 177 SPD against a top of 182 is an upset, 182 shared by two units is a tie, and 182 against
  // 170 is simply the fastest unit going first.
  if (mover.speed < top)
    sentence = rich('opening.verdict.upset', {
      ...facts,
      speed,
      top: n(top),
      count: fastest.length,
      fastest: list,
    });
  else if (fastest.length > 1) sentence = rich('opening.verdict.tie', { ...facts, top: n(top), tied: list });
  else sentence = rich('opening.verdict.fastest', { ...facts, speed });
  return (
    <>
      {sentence}
      {sentenceGap()}
      {movedSentence(units, names)}
    </>
  );
}

/**
 * Names two pairs at most and counts the rest, in the order `overtakes` returns them: earliest
 * unit ahead first, then earliest unit behind.
 */
function movedSentence(units: readonly OpeningViewUnit[], names: BattleNames): ReactNode {
  const pairs = overtakes(units);
  const [first, second] = pairs;
  if (first === undefined) return t('opening.verdict.spdOrder');
  const name = ({ unitId }: OpeningViewUnit) =>
    inlineName(names.unitName(unitId), catalogNamed(unitId, names));
  const one = { ahead: name(first.ahead), behind: name(first.behind) };
  if (second === undefined) return rich('opening.verdict.movedOne', one);
  const two = { ...one, nextAhead: name(second.ahead), nextBehind: name(second.behind) };
  // Cannot be negative, as a second pair exists by now. Three pairs leave 1 to be counted.
  const more = pairs.length - 2;
  return more === 0
    ? rich('opening.verdict.movedTwo', two)
    : rich('opening.verdict.movedMore', { ...two, more });
}

// ---- A unit's row ----

interface UnitRowProps extends SpeedRollProps {
  unit: OpeningViewUnit;
  /**
   * Decided by `firstUnitId`, not by the place in the line-up.
   */
  first: boolean;
}

function UnitRow({ unit, first, opening, names }: UnitRowProps) {
  const { unitId, speed, lineup, gauge, expectedGauge, turnOneChance } = unit;
  // Positive when the unit was lined up earlier than its speed alone would place it. 3rd by speed
  // but lined up 1st gives 2 and shows "↑2"; a difference of 0 shows no mark.
  const moved = speedPlace(unit, opening.units) - lineup;
  // The gauge needs a colour, even for a unit that the log does not list.
  const side = names.unit(unitId)?.side ?? 'self';
  // Gauges are counted in hundredths of a percent, so 9,900 becomes 99.0. These texts label the
  // bar for screen readers, which get nothing from its drawing; the bar itself takes shares of
  // `GAUGE_FULL`.
  const shown = { gauge: formatFixed(gauge / 100, 1), expected: formatFixed(expectedGauge / 100, 1) };
  return (
    <tr
      className="roll__row"
      data-first={first || undefined}
      {...tipItem(openingRowTip(unit, opening, names))}
    >
      <td>
        <span className="strong">{formatOrdinal(lineup)}</span>{' '}
        {moved !== 0 && (
          <span className="roll__moved mute small">
            {moved > 0 ? '↑' : '↓'}
            {Math.abs(moved)}
          </span>
        )}
      </td>
      <th scope="row">
        <Who unitId={unitId} names={names} />{' '}
        {first && (
          <span className="roll__first tone small" data-tone="victory">
            {t('opening.turnOne')}
          </span>
        )}
      </th>
      <td className="num">{n(speed)}</td>
      <td className="roll__why">
        <SpeedMarks u={unit} />
      </td>
      <RollCell roll={unit.roll} />
      <td className="roll__gauge" data-side={names.sideClass(side)}>
        <span>
          <span role="img" aria-label={t('opening.gauge.aria', shown)}>
            <Bar value={gauge / GAUGE_FULL} tick={expectedGauge / GAUGE_FULL} />
          </span>
          <span className="num">{formatPercentValue(gauge / 100, { decimals: 1 })}</span>
        </span>
      </td>
      <td className="num" data-empty={!opening.fits || turnOneChance <= 0 || undefined}>
        {opening.fits ? chancePct(turnOneChance) : NOTHING}
      </td>
    </tr>
  );
}

/** A roll has a colour only if it changes the speed by more than this, in 1/10000. */
const ROLL_TOLERANCE = 10;

function RollCell({ roll }: { roll: number | null }) {
  if (roll === null)
    return (
      <td className="num" data-empty="">
        {NOTHING}
      </td>
    );
  // Both limits are exclusive. A roll 10 above or below even stays muted, and 11 is the first to
  // get a colour.
  const off = roll - EVEN_ROLL;
  const tone = off > ROLL_TOLERANCE ? 'live' : off < -ROLL_TOLERANCE ? 'defeat' : 'mute';
  return (
    <td className="num">
      <span className="tone" data-tone={tone}>
        {rollPct(roll)}
      </span>
    </td>
  );
}

/**
 * The short form for the table, while `effectPhrase` words the same effects for the tip. Any kind
 * not named here ends in a question mark, so an unexplained −30 reads "−30?".
 */
function markText({ kind, delta }: SpeedEffect): string {
  if (kind === 'leader') return t('opening.mark.leader');
  if (kind === 'rotation-ban') return t('opening.mark.ban', { delta: formatSigned(delta) });
  return `${formatSigned(delta)}?`;
}

/**
 * The kind serves as the React key, so a unit should not have two effects of one kind.
 */
function SpeedMarks({ u: { speedEffects } }: { u: OpeningViewUnit }) {
  return (
    <span className="roll__marks mute small">
      {speedEffects.map((effect) => (
        <span key={effect.kind}>{markText(effect)} </span>
      ))}
    </span>
  );
}

// ---- A row's tip ----

function effectPhrase({ kind, delta, stacks }: SpeedEffect): string {
  // Checks the kinds as `markText` does. A new kind would be called unexplained in the tip and get
  // a question mark in the table until both functions handle it.
  const change = { delta: formatSigned(delta) };
  if (kind === 'leader') return t('opening.fact.leader', change);
  if (kind === 'rotation-ban') return t('opening.fact.rotationBan', { ...change, stacks });
  return t('opening.fact.unexplained', change);
}

/**
 * Returns one or two lines, which `openingRowTip` spreads into its list. Without a build speed
 * there is nothing to compare with, so it returns early and does not mention rotation stacks.
 */
function speedFacts({ buildSpeed, speedEffects, rotationStacks }: OpeningViewUnit): string[] {
  const effects = formatList(speedEffects.map(effectPhrase), 'plain');
  if (buildSpeed === null) return [t('opening.fact.buildUnknown'), effects];
  const spd = n(buildSpeed);
  const build =
    effects === '' ? t('opening.fact.buildUnchanged', { spd }) : t('opening.fact.build', { spd, effects });
  // Only said if nothing but the leader changed the speed: any other change may come from the rotation ban.
  const isUnpenalised = speedEffects.every(({ kind }) => kind === 'leader');
  // `every` is true for an empty list, so a unit without any effect qualifies too. Unknown stacks
  // and 0 stacks both leave the line out.
  return rotationStacks !== null && rotationStacks > 0 && isUnpenalised
    ? [build, t('opening.fact.rotationUnpenalised', { stacks: rotationStacks })]
    : [build];
}

/** A roll is only known within a range. The tip tells the range if it is at least this many percent up and down. */
const SPREAD_TOLD = 0.05;

function rollFact({ roll, rollLow, rollHigh }: OpeningViewUnit, spread: number | null): string {
  if (roll === null || rollLow === null || rollHigh === null) return t('opening.row.rollUnread');
  const rolls = { roll: rollPct(roll), low: rollPct(rollLow), high: rollPct(rollHigh) };
  // `spread` is the full width in 1/10000: dividing by 100 gives percent, and by 2 the distance to
  // either side. A spread of 9 gives 0.045 and is not told, while 10 gives 0.05 and is. Null
  // counts as no spread.
  const half = (spread ?? 0) / 200;
  return half >= SPREAD_TOLD
    ? t('opening.row.rollSpread', { ...rolls, spread: formatPercentValue(half, { decimals: 1 }) })
    : t('opening.row.roll', rolls);
}

/**
 * `unit` must be the very object held in `opening.units`, because ties and overtakes are matched
 * by identity. A copy would be listed as tied with its own original and would find none of its
 * pairs.
 */
export function openingRowTip(unit: OpeningViewUnit, opening: OpeningView, names: BattleNames): TipContent {
  const { units, firstUnitId, fits, spread } = opening;
  const { unitId, speed, lineup, gauge, expectedGauge, turnOneChance } = unit;
  const place = speedPlace(unit, units);
  const pairs = overtakes(units);
  const list = (some: readonly OpeningViewUnit[]) =>
    formatList(
      some.map((other) => names.unitName(other.unitId)),
      'plain',
    );
  const tied = units.filter((other) => other !== unit && other.speed === speed);
  // Splits the pairs by this unit's role in them: slower units can have passed others, faster ones
  // can have been passed, and a unit of middling speed may appear in both lists.
  const passed = pairs.filter(({ ahead }) => ahead === unit).map(({ behind }) => behind);
  const passedBy = pairs.filter(({ behind }) => behind === unit).map(({ ahead }) => ahead);
  const percentOf = (value: number) => formatPercentValue(value / 100, { decimals: 1 });
  // Lines that do not apply stay in the list as `false`. For the unit that took turn 1, that fact
  // replaces the gauge comparison. The last three lines need `fits`: if no roll explains the
  // gauges, neither the order nor a chance can be put down to the roll.
  return {
    title: names.unitName(unitId),
    meta: [
      tied.length > 0
        ? t('opening.row.speedTied', { speed: n(speed), place, units: list(tied) })
        : t('opening.row.speed', { speed: n(speed), place }),
      ...speedFacts(unit),
      rollFact(unit, spread),
      unitId === firstUnitId
        ? t('opening.row.tookTurnOne')
        : t('opening.row.gauge', {
            gauge: percentOf(gauge),
            expected: percentOf(expectedGauge),
            diff: formatSigned((gauge - expectedGauge) / 100, { decimals: 1 }),
          }),
      lineup === place
        ? t('opening.row.lineupAsSpd', { lineup })
        : t('opening.row.lineup', { lineup, place }),
      fits && passed.length > 0 && t('opening.row.ahead', { units: list(passed) }),
      fits && passedBy.length > 0 && t('opening.row.behind', { units: list(passedBy) }),
      fits &&
        (turnOneChance > 0
          ? t('opening.row.chance', { chance: chancePct(turnOneChance) })
          : t('opening.row.noChance')),
    ],
  };
}

// ---- Who could have led ----

function LeaderChoices({ opening, names }: SpeedRollProps) {
  // The options of both sides arrive in one list and are split by side below. With no options at
  // all the whole block is left out, along with its tip.
  const { leaderOptions, leaderBonus } = opening;
  if (leaderOptions.length === 0) return null;
  const tip = {
    title: t('opening.leaders.title'),
    body: t('opening.leaders.tip', { bonus: formatSigned(leaderBonus) }),
  };
  return (
    <div className="roll__leaders" {...tipStop(tip)}>
      {SIDES.map((side) => (
        <LeaderLine
          key={side}
          side={side}
          options={leaderOptions.filter((option) => option.side === side)}
          names={names}
        />
      ))}
    </div>
  );
}

/**
 * `options` must already be narrowed to this side, as `LeaderLine` does not check it again.
 */
interface LeaderLineProps {
  side: SideName;
  options: readonly LeaderOptionView[];
  names: BattleNames;
}

/** Draws nothing for a side whose leader is unknown. */
function LeaderLine({ side, options, names }: LeaderLineProps) {
  // The leader who was in fact fielded is the yardstick for the others, so without one there is
  // nothing to compare.
  const fielded = options.find((option) => option.fielded);
  if (fielded === undefined) return null;
  // "0%" and not a dash, as it stands beside other chances.
  const chanceText = (chance: number) => chancePct(chance, formatPercent(0));
  const shown = chanceText(fielded.chance);
  const head = wrap('span', { className: 'side strong', 'data-side': names.sideClass(side) });
  const who = sideSelect(names.side(side));
  // Compares the chances as printed, so differences lost in rounding do not produce a list of
  // equal figures. A side with a single option always ends here, since it is compared with itself.
  if (options.every(({ chance }) => chanceText(chance) === shown))
    return <p>{rich('opening.leaders.same', { ...who, chance: shown }, { head, mute })}</p>;

  // Options that share the highest chance are all highlighted, but only if they beat the fielded
  // leader, who is therefore never highlighted. With 20% fielded and 90% for another, just the 90%
  // stands out.
  const best = Math.max(...options.map(({ chance }) => chance));
  const choices = options.map((option, at) => (
    <Fragment key={option.unitId}>
      {at > 0 && POINT}
      <LeaderOption
        option={option}
        chance={chanceText(option.chance)}
        better={option.chance === best && option.chance > fielded.chance}
        names={names}
      />
    </Fragment>
  ));
  return <p>{rich('opening.leaders.byLeader', { ...who, options: <>{choices}</> }, { head, mute })}</p>;
}

interface LeaderOptionProps {
  option: LeaderOptionView;
  /**
   * Already formatted by `LeaderLine`, so that a chance of 0 reads "0%" here as well.
   */
  chance: string;
  better: boolean;
  names: BattleNames;
}

/**
 * The fielded leader goes through a message that says so in words; the others show only name and
 * figure.
 */
function LeaderOption({ option, chance, better, names }: LeaderOptionProps) {
  const unit = <Who unitId={option.unitId} names={names} />;
  const figure = (
    <span className="tone strong" data-tone={better ? 'live' : 'ink'}>
      {chance}
    </span>
  );
  return (
    <span className="roll__leader">
      {option.fielded ? (
        rich('opening.leaders.fielded', { unit, chance: figure }, { dim })
      ) : (
        <>
          {unit} {figure}
        </>
      )}
    </span>
  );
}
