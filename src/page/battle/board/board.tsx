// How everyone stood after the selected step: the way to the next turn, then both teams.
import type { BattleLogStep, BattleLogView, BuffFold, SideName, TeamBoard, UnitBoard } from '@orvane/shared';
import { useMemo } from 'react';
import { formatPercent } from '../../kit/formatters.ts';
import { sideSelect } from '../../kit/labels.ts';
import { t } from '../../kit/messages.tsx';
import { gameText, term } from '../../kit/terms.ts';
import { tipItem, tipProps } from '../../kit/tips.ts';
import { GAUGE_FULL, n, percent } from '../figures.ts';
import { type BattleNames, SIDES, sideLabel } from '../names.ts';
import type { StepFocus } from '../step-focus.ts';
import { UnitPortrait } from '../Who.tsx';
import { BreakSkillBadge } from './BreakSkillBadge.tsx';
import { Meter } from './Meter.tsx';
import { watchedSkills } from './pips.tsx';
import { UnitPlate } from './UnitPlate.tsx';
import './board.css';

const NOVA_FORCE_MAX = 12;
/** How much Nova Force a Nova Burst costs. */
const NOVA_BURST = 4;

interface GaugeTrackProps {
  step: BattleLogStep;
  focus: StepFocus;
  names: BattleNames;
}

export function GaugeTrack({ step, focus, names }: GaugeTrackProps) {
  const living = SIDES.flatMap((side) => step.board[side].units.filter(({ alive }) => alive));
  const acting = living.findIndex(({ unitId }) => unitId === focus.actor);
  const places = living.map(({ gauge }, at) => (at === acting ? 100 : percent(gauge, GAUGE_FULL)));
  const shifts = shiftsOf(places, acting);
  return (
    <div className="gauge-track">
      <span className="gauge-track__end" {...gameText('SI_SPEED_GAUGE')}>
        {term('SI_SPEED_GAUGE')}
      </span>
      <ul className="gauge-track__lane" data-tips="" aria-label={t('board.track.aria')}>
        {living.map((unit, at) => (
          <GaugeMark
            key={unit.unitId}
            unit={unit}
            acting={at === acting}
            place={places[at]!}
            shift={shifts[at]!}
            names={names}
          />
        ))}
      </ul>
      <span className="gauge-track__end">{t('board.track.acts')}</span>
    </div>
  );
}

/** Two marks that are closer than this, in percent of the track's width, would hide each other. */
const MARK_ROOM = 2.2;
/** How far each further mark of a crowd is moved sideways, in px. */
const STEP_ASIDE = 10;
/** How far the marks of a crowd are moved down, in px, one after the other. */
const RISES = [0, 8, -8];

interface Shift {
  x: number;
  y: number;
}

/** How far each mark is moved so that it does not hide its neighbours. The acting unit's mark is not moved. */
function shiftsOf(places: readonly number[], acting: number): Shift[] {
  const order = [...places.keys()].sort(
    (a, b) => places[a]! - places[b]! || Number(a === acting) - Number(b === acting),
  );
  const crowds: number[][] = [];
  for (const at of order) {
    const crowd = crowds.at(-1);
    if (crowd && places[at]! - places[crowd.at(-1)!]! < MARK_ROOM) crowd.push(at);
    else crowds.push([at]);
  }
  const shifts: Shift[] = [];
  for (const crowd of crowds) {
    // From the nearer end of the track towards its middle: no mark is moved past the end, or onto another of its crowd.
    const isLeft = places[crowd[0]!]! < 50;
    const aside = isLeft ? STEP_ASIDE : -STEP_ASIDE;
    for (const [nth, at] of (isLeft ? crowd : crowd.reverse()).entries()) {
      shifts[at] = { x: nth * aside, y: RISES[nth % RISES.length]! };
    }
  }
  return shifts;
}

interface GaugeMarkProps {
  unit: UnitBoard;
  acting: boolean;
  /** The position on the track, from 0 to 100. */
  place: number;
  shift: Shift;
  names: BattleNames;
}

function GaugeMark({ unit, acting, place, shift, names }: GaugeMarkProps) {
  const info = names.unit(unit.unitId);
  if (info === null) return null;
  const tip = {
    title: names.unitName(unit.unitId),
    meta: [
      t('board.track.side', sideSelect(names.side(info.side))),
      acting ? t('board.actingNow') : t('board.track.gauge', { pct: formatPercent(unit.gauge / GAUGE_FULL) }),
    ],
  };
  return (
    <li
      className="gauge-mark"
      data-side={names.sideClass(info.side)}
      data-acting={acting || undefined}
      style={{
        '--place': `${place}%`,
        '--aside': `${shift.x}px`,
        '--rise': `${shift.y}px`,
        zIndex: Math.round(place),
      }}
      {...tipProps(tip)}
    >
      <UnitPortrait unit={info} />
      <span className="spoken">{[tip.title, ...tip.meta].join(' ')}</span>
    </li>
  );
}

/** The number of units in a full team. The plates of a smaller team have the same width. */
const TEAM_SIZE = 4;

interface TeamRowProps {
  side: SideName;
  team: TeamBoard;
  /** Every unit as it stood after the step before. */
  before: ReadonlyMap<number, UnitBoard>;
  log: BattleLogView;
  focus: StepFocus;
  showHidden: boolean;
  names: BattleNames;
}

export function TeamRow({ side, team, before, log, focus, showHidden, names }: TeamRowProps) {
  const isBoss = log.foe === 'boss' && side === 'opponent';
  const units = isBoss ? bossUnits(team.units, before, log) : team.units;
  const { hp, maxHp, novaForce } = team;
  const mostEffects = useMemo(
    () => mostEffectsOf(side, log, names, showHidden),
    [side, log, names, showHidden],
  );
  return (
    <section className="team" data-side={names.sideClass(side)}>
      <header className="team__head" data-tips="">
        <span className="side strong">{sideLabel(side, names)}</span>
        <Meter label={t('board.team.hp.aria', { hp: n(hp), max: n(maxHp) })} value={percent(hp, maxHp)} />
        <span className="mute">
          {n(hp)}
          <span className="whole"> / {n(maxHp)}</span>
        </span>
        {!isBoss && <NovaForce value={novaForce} />}
        {!isBoss && <TeamBreakSkill side={side} team={team} focus={focus} names={names} />}
      </header>
      <div className="team__plates" style={{ '--units': Math.max(TEAM_SIZE, units.length) }}>
        <PlateRoom effects={mostEffects} />
        <div className="team__units">
          {units.map((unit) => {
            const info = names.unit(unit.unitId);
            return (
              info !== null && (
                <UnitPlate
                  key={unit.unitId}
                  info={info}
                  now={unit}
                  before={before.get(unit.unitId)}
                  focus={focus}
                  showHidden={showHidden}
                  names={names}
                />
              )
            );
          })}
        </div>
      </div>
    </section>
  );
}

/** A barrier's figures take as much room as this many effects. */
const BARRIER_ROOM = 6;

/** The most room, in effects, that a unit of the side needs at any step. */
function mostEffectsOf(side: SideName, { steps }: BattleLogView, names: BattleNames, showHidden: boolean) {
  const isShown = ({ buffId }: BuffFold) => showHidden || names.buff(buffId).shown !== false;
  const needs = steps.flatMap(({ board }) =>
    board[side].units.map(
      ({ skills, buffs, barrier }) =>
        watchedSkills(skills, names).length + buffs.filter(isShown).length + (barrier > 0 ? BARRIER_ROOM : 0),
    ),
  );
  // Not `Math.max(...needs)`: a forged fight can have more values than a call takes arguments.
  return needs.reduce((most, need) => Math.max(most, need), 0);
}

/** An invisible plate with this many effects. It keeps the board's height the same at every step. */
function PlateRoom({ effects }: { effects: number }) {
  return (
    <div className="team__units plate-room" aria-hidden="true">
      <div className="unit-plate">
        <div className="unit-plate__effects">
          {Array.from({ length: effects }, (_, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a place is nothing but its place
            <i key={at} className="pip" />
          ))}
        </div>
      </div>
    </div>
  );
}

/**
 * Once a boss has called more minions than it began with, those that fell before this step are left out. The boss itself
 * always stays: it is the unit with the most health.
 */
function bossUnits(
  units: readonly UnitBoard[],
  before: ReadonlyMap<number, UnitBoard>,
  { steps }: BattleLogView,
): readonly UnitBoard[] {
  const atFirst = steps[0]!.board.opponent.units;
  if (units.length <= atFirst.length) return units;
  const most = Math.max(...units.map(({ maxHp }) => maxHp));
  const boss = units.find(({ maxHp }) => maxHp === most);
  return units.filter((unit) => unit === boss || unit.alive || before.get(unit.unitId)?.alive !== false);
}

function NovaForce({ value }: { value: number }) {
  const tip = {
    title: term('SI_GUIDE_NAME_10803'),
    meta: [t('board.of', { part: n(value), whole: n(NOVA_FORCE_MAX) })],
    body: t('board.team.novaForce.tip'),
  };
  return (
    <span
      className="nova-force"
      role="img"
      aria-label={t('board.team.novaForce.aria', { value: n(value) })}
      {...tipProps(tip)}
    >
      {Array.from({ length: NOVA_FORCE_MAX }, (_, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a mark is nothing but its place
        <i key={at} data-on={at < value || undefined} data-burst={(at + 1) % NOVA_BURST === 0 || undefined} />
      ))}
    </span>
  );
}

type TeamBreakSkillProps = Pick<TeamRowProps, 'side' | 'team' | 'focus' | 'names'>;

function TeamBreakSkill({ side, team, focus, names }: TeamBreakSkillProps) {
  const info = names.breakSkill(side);
  if (info !== null)
    return <BreakSkillBadge info={info} state={team.breakSkill} acting={focus.breakSkill === side} />;
  const [label, title, body] =
    names.breakSkillRead(side) === 'none'
      ? [t('board.team.noBreakSkill'), t('board.team.noBreakSkill.title'), t('board.team.noBreakSkill.tip')]
      : [
          t('board.team.breakSkillUnread'),
          t('board.team.breakSkillUnread'),
          t('board.team.breakSkillUnread.tip'),
        ];
  return (
    <span className="break-skill mute" {...tipItem({ title, body })}>
      {label}
    </span>
  );
}
