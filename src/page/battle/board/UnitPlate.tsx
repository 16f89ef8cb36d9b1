// One unit on the board: its health, gauge, toughness and effects, and what the selected step did to it.
import type { UnitBoard, UnitInfo } from '@orvane/shared';
import type { CSSProperties, ReactNode } from 'react';
import { formatPercent, formatSigned } from '../../kit/formatters.ts';
import { t } from '../../kit/messages.tsx';
import { GUARD_TERM, gameText, term } from '../../kit/terms.ts';
import { SpokenTip, type TipContent, tipItem, tipProps } from '../../kit/tips.ts';
import { bp, GAUGE_FULL, n, percent } from '../figures.ts';
import type { BattleNames } from '../names.ts';
import { chanceFacts } from '../rolls.ts';
import { extraTurnTip } from '../rules.ts';
import type { StepFocus } from '../step-focus.ts';
import { UnitPortrait } from '../Who.tsx';
import { Meter } from './Meter.tsx';
import { BuffPip, SkillPip, watchedSkills } from './pips.tsx';
import './UnitPlate.css';

/** Up to this many toughness points are drawn as single marks; more are drawn as a bar with a number. */
const TOUGHNESS_PIPS_MAX = 8;

interface UnitPlateProps {
  info: UnitInfo;
  /**
   * The unit at the selected step. All figures on the plate come from here, and `before` only
   * serves to show what changed.
   */
  now: UnitBoard;
  /**
   * Undefined if there is no earlier state to compare with. Health, its meter and the barrier then
   * count as unchanged.
   */
  before: UnitBoard | undefined;
  focus: StepFocus;
  /**
   * If false, effects that the names mark as not shown are only counted, not drawn.
   */
  showHidden: boolean;
  names: BattleNames;
}

/**
 * Compares the unit's two states and puts the outcome on the article as data attributes. A state
 * that does not hold becomes undefined, so that React leaves the attribute out. The text "false"
 * would still match a selector that only asks whether the attribute is there.
 */
export function UnitPlate({ info, now, before, focus, showHidden, names }: UnitPlateProps) {
  const { unitId, alive, hp, maxHp, gauge, chances, extraTurn } = now;
  const { guard } = focus;
  const acting = unitId === focus.actor;
  // A guard step names two units, the one that was picked and the one that took its place. Each
  // plate tests only its own id, so the two tags land on the right plates. The null test within
  // these constants also lets TypeScript know that guard is set where the tags read it.
  const picked = guard !== null && guard.pickedUnitId === unitId;
  const guarding = guard !== null && guard.guardUnitId === unitId;
  const name = names.unitName(unitId);
  // The net difference between the two states: 900 before and 650 now gives -250, marked as lost.
  // If a loss and a gain in one step cancel out, this is 0 and no number is drawn.
  const change = before === undefined ? 0 : now.hp - before.hp;
  // Used twice: as the tip on the name, and as the spoken tip, where the title is set to null
  // because the name has just been read. Without chances it is empty.
  const chanceTip: TipContent =
    chances === null ? {} : { title: name, meta: chanceFacts(chances), body: t('board.plate.chanceNote') };
  // A unit that is down shows a word in place of its health, and no gauge figure unless it is the
  // acting one. Both meters are drawn in either case.
  return (
    <article
      className="unit-plate"
      data-side={names.sideClass(info.side)}
      data-acting={acting || undefined}
      data-touched={focus.touched.has(unitId) || undefined}
      data-hp={change === 0 ? undefined : change < 0 ? 'lost' : 'gained'}
      data-down={!alive || undefined}
      data-picked={picked || undefined}
      data-guarding={guarding || undefined}
      data-tips=""
    >
      <div className="unit-plate__face">
        <span className="plate">
          <UnitPortrait unit={info} />
        </span>
        {now.novaLevel > 0 && <NovaMark level={now.novaLevel} />}
      </div>
      <span className="unit-plate__name" {...(info.name !== null && gameText())} {...tipProps(chanceTip)}>
        {info.name === null ? <Numbered name={name} /> : name}
      </span>
      {/* A screen reader says the unit's chances with its name, so that nobody has to look for them in the tip. */}
      <SpokenTip tip={{ ...chanceTip, title: null }} />
      <div className="unit-plate__tags">
        {guarding && (
          <Tag
            tip={{
              title: term(GUARD_TERM),
              meta: [
                t('board.plate.guard.took', { picked: names.unitName(guard.pickedUnitId) }),
                guard.chance !== null && t('board.plate.guard.chance', { chance: bp(guard.chance) }),
              ],
            }}
          >
            {t('board.plate.guard')}
          </Tag>
        )}
        {picked && (
          <Tag
            tip={{
              title: t('board.plate.targeted'),
              meta: [t('board.plate.targeted.guardTook', { guard: names.unitName(guard.guardUnitId) })],
            }}
          >
            {t('board.plate.targeted')}
          </Tag>
        )}
        {extraTurn && (
          <Tag tip={extraTurnTip(name)} marks={gameText('BI_NAME_EXTRA_TURN')}>
            {term('BI_NAME_EXTRA_TURN')}
          </Tag>
        )}
      </div>
      {change !== 0 && (
        <span className="unit-plate__change tone" data-tone={change < 0 ? 'defeat' : 'live'}>
          {formatSigned(change)}
        </span>
      )}
      <HpMeter now={now} before={before} />
      <span className="unit-plate__hp">
        {alive ? n(hp) : t('board.plate.down')}
        {alive && <span className="whole"> / {n(maxHp)}</span>}
      </span>
      <GaugeMeter gauge={gauge} acting={acting} />
      <span className="unit-plate__gauge">
        {acting
          ? t('board.plate.acting')
          : alive && t('board.plate.gauge', { pct: formatPercent(gauge / GAUGE_FULL) })}
      </span>
      {info.maxToughness > 0 && <Toughness left={now.toughness} max={info.maxToughness} />}
      <Effects now={now} before={before} showHidden={showHidden} names={names} />
    </article>
  );
}

/** The name of an unnamed unit, such as "Unit #7". The docked board only has room for the "#7". */
function Numbered({ name }: { name: string }) {
  // Without a "#" in the name, all of it stays.
  const at = Math.max(0, name.lastIndexOf('#'));
  // The last "#" decides the cut: "Unit #7" is split at 5 into "Unit " and "#7". Only the first
  // part gets the class by which it can be hidden.
  return (
    <>
      <span className="whole">{name.slice(0, at)}</span>
      {name.slice(at)}
    </>
  );
}

/**
 * The caller draws this only for a level above 0.
 */
function NovaMark({ level }: { level: number }) {
  const tip = { title: term('SI_NOVA_BURST'), meta: [t('board.plate.novaUsed', { n: level })] };
  return (
    <span className="unit-plate__nova" {...tipItem(tip)}>
      {t('board.plate.novaMark', { level: String(level) })}
    </span>
  );
}

interface TagProps {
  tip: TipContent;
  /**
   * Further attributes for the element, such as those from gameText for a label in the game's
   * words. Tags with the page's own words leave it out, and spreading undefined adds nothing.
   */
  marks?: Readonly<Record<string, string>>;
  children: ReactNode;
}

/**
 * The tip's attributes are spread after the marks, so they win if both set the same one.
 */
function Tag({ tip, marks, children }: TagProps) {
  return (
    <span className="unit-plate__tag" {...marks} {...tipItem(tip)}>
      {children}
    </span>
  );
}

type EffectsProps = Pick<UnitPlateProps, 'now' | 'before' | 'showHidden' | 'names'>;

/**
 * Draws the watched skills first, then the barrier, the effects, and last the count of those held
 * back.
 */
function Effects({ now, before, showHidden, names }: EffectsProps) {
  const { skills, barrier, buffs } = now;
  // Only an explicit false hides an effect, so one whose value is not stated is still drawn. Of 5
  // effects with 2 set to false, 3 are drawn and "+2" follows. With showHidden the count is 0 and
  // the mark goes away.
  const shown = showHidden ? buffs : buffs.filter(({ buffId }) => names.buff(buffId).shown !== false);
  const hidden = buffs.length - shown.length;
  return (
    <div className="unit-plate__effects">
      {watchedSkills(skills, names).map((state) => (
        <SkillPip key={state.skillId} state={state} names={names} />
      ))}
      <Barrier now={barrier} before={before?.barrier ?? barrier} />
      {shown.map((state) => (
        <BuffPip key={state.buffId} state={state} names={names} />
      ))}
      {hidden > 0 && (
        <span
          className="dim small"
          {...tipItem({
            title: t('board.plate.hidden.title', { n: hidden }),
            body: t('board.plate.hidden.tip'),
          })}
        >
          +{hidden}
        </span>
      )}
    </div>
  );
}

/** How much damage a unit's barriers can still absorb, and how that changed. */
function Barrier({ now, before }: { now: number; before: number }) {
  // The amount and the change are tested apart. A barrier that falls from 300 to 0 shows no
  // amount, but still a loss of 300. Without an earlier state the caller passes the present value
  // for both, so no change appears.
  return (
    <>
      {now > 0 && (
        <span
          className="unit-plate__barrier"
          {...tipItem({ title: term('BI_NAME_BARRIER'), body: t('board.plate.barrier.tip') })}
        >
          {t('board.plate.barrier', { amount: n(now) })}
        </span>
      )}
      {now !== before && (
        <span className="mute small">
          {t(now < before ? 'board.plate.barrierLost' : 'board.plate.barrierGained', {
            amount: n(Math.abs(now - before)),
          })}
        </span>
      )}
    </>
  );
}

/**
 * The bar itself shows the present health. Over it lie up to two strips, one for the part that
 * changed and one for the barrier, measured against maxHp from the left edge.
 */
function HpMeter({ now, before }: Pick<UnitPlateProps, 'now' | 'before'>) {
  const { hp, maxHp, barrier } = now;
  const figures = { hp: n(hp), max: n(maxHp) };
  const stands = percent(hp, maxHp);
  // Each state is measured against its own maximum, so the bar can move while the health stays the
  // same: 500 of 1000 is 50, and 500 of 1250 is 40.
  const stood = before === undefined ? stands : percent(before.hp, before.maxHp);
  return (
    <Meter
      label={
        barrier > 0
          ? t('board.plate.hpBarrier.aria', { ...figures, barrier: n(barrier) })
          : t('board.plate.hp.aria', figures)
      }
      value={stands}
    >
      {stood !== stands && (
        <span
          className="meter__change"
          data-way={stood > stands ? 'lost' : 'gained'}
          style={segment(Math.min(stood, stands), Math.max(stood, stands))}
        />
      )}
      {barrier > 0 && <span className="meter__barrier" style={segment(0, percent(barrier, maxHp))} />}
    </Meter>
  );
}

/**
 * Needs `from` to be no greater than `to`, as CSS ignores a negative width. The change strip
 * therefore sorts its ends first: from 80 down to 55 gives a left of 55% and a width of 25%.
 */
const segment = (from: number, to: number): CSSProperties => ({ left: `${from}%`, width: `${to - from}%` });

/**
 * The acting unit gets a full bar whatever its gauge says, and its label tells that it is acting
 * instead of giving a number.
 */
function GaugeMeter({ gauge, acting }: { gauge: number; acting: boolean }) {
  const value = acting ? 100 : percent(gauge, GAUGE_FULL);
  return (
    <span
      className="gauge-meter"
      role="img"
      aria-label={acting ? t('board.actingNow') : t('board.plate.gauge.aria', { value: n(value) })}
      style={{ '--value': `${value}%` }}
    />
  );
}

/**
 * Drawn only for units whose maximum is above 0. That maximum comes from the unit's info, while
 * the points left come from the board of the step.
 */
function Toughness({ left: sent, max }: { left: number; max: number }) {
  // The server's figure can fall below 0.
  const left = Math.max(0, sent);
  // Tested after the limit above, so a sent -3 counts as broken and is shown as 0.
  const isBroken = left === 0;
  const figures = { left: n(left), max: n(max) };
  const tip = {
    title: term('NST_SUPER_ARMOR'),
    meta: [t(isBroken ? 'board.plate.toughness.broken' : 'board.plate.toughness.left', figures)],
  };
  // A maximum of 8 still gives single marks, and 9 gives the bar. With 3 points left, the marks at
  // places 0, 1 and 2 are lit. The label has to hold both figures, as a screen reader does not
  // read what is inside an image.
  return (
    <span
      className="toughness"
      role="img"
      data-broken={isBroken || undefined}
      aria-label={t(isBroken ? 'board.plate.toughness.broken.aria' : 'board.plate.toughness.aria', figures)}
      {...tipProps(tip)}
    >
      {max > TOUGHNESS_PIPS_MAX ? (
        <>
          <span className="toughness__bar" style={{ '--value': `${percent(left, max)}%` }} />
          <span className="small mute">
            {n(left)} / {n(max)}
          </span>
        </>
      ) : (
        Array.from({ length: max }, (_, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a mark is nothing but its place
          <i key={at} data-on={at < left || undefined} />
        ))
      )}
    </span>
  );
}
