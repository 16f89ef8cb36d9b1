// Who did what over the whole fight: one row a unit, with all damage on one scale.
import type {
  AddedDamageRow,
  BattleLogView,
  BreakSkillInfo,
  SideBreakSkillTotals,
  SideName,
  SideTotals,
  UnitFightRow,
} from '@orvane/shared';
import { Bar } from '../../kit/bars.tsx';
import { formatList, NOTHING } from '../../kit/formatters.ts';
import { sideSelect } from '../../kit/labels.ts';
import { Icon } from '../../kit/layout.tsx';
import { POINT } from '../../kit/line-ends.ts';
import { LeadFigure } from '../../kit/lists/cells.tsx';
import { Table } from '../../kit/lists/Table.tsx';
import { dim } from '../../kit/message-tags.ts';
import { rich, t } from '../../kit/messages.tsx';
import { gameText, term } from '../../kit/terms.ts';
import { type TipContent, tipItem } from '../../kit/tips.ts';
import { n, pct } from '../figures.ts';
import { type BattleNames, breakSkillName, SIDES, sideLabel } from '../names.ts';
import { unitNameNode, Who } from '../Who.tsx';
import './tables.css';
import './summary.css';

interface FightSummaryProps {
  log: BattleLogView;
  /**
   * Must be built from the same log, since it decides which side a unit's row goes to.
   */
  names: BattleNames;
}

/**
 * Builds one table body a side: team totals, units, the Break Skill, then added damage. A unit
 * that `names` cannot place on a side gets no row, though its damage still counts towards the
 * scale of the bars.
 */
export function FightSummary({ log, names }: FightSummaryProps) {
  const { units, breakSkills, addedDamage } = log.summary;
  // The top figure of both sides together, so that any two bars in the table can be compared: with
  // 500 and 1,000 they are filled to 0.5 and 1. The 1 keeps the divisor above zero in a fight
  // without damage, where each bar would otherwise be 0 / 0. A side without a Break Skill counts
  // as 0.
  const most = Math.max(
    1,
    ...units.map(({ damage }) => damage),
    ...SIDES.map((side) => breakSkills[side]?.damage ?? 0),
    ...addedDamage.map(({ damage }) => damage),
  );
  return (
    <Table name="fight" label={t('board.fight.aria')} className="battle-table fight-summary">
      <thead>
        <tr>
          <th scope="col">{t('common.col.unit')}</th>
          <th scope="col">{t('board.fight.col.damage')}</th>
          <th scope="col" className="num">
            {t('board.fight.col.taken')}
          </th>
          <th scope="col" className="num">
            {t('board.fight.col.healed')}
          </th>
          <th scope="col" className="num">
            {t('common.col.kills')}
          </th>
          <th scope="col" className="num">
            {t('board.fight.col.turns')}
          </th>
          <th scope="col" className="num">
            <span {...tipItem({ title: t('common.col.crit'), body: t('board.fight.crit.tip') })}>
              {t('common.col.crit')}
            </span>
          </th>
          <th scope="col">{t('common.col.biggestHit')}</th>
        </tr>
      </thead>
      {SIDES.map((side) => {
        // Null leaves the row out. Totals with zero uses still get a row, which says that the
        // skill was not used.
        const total = breakSkills[side];
        return (
          <tbody key={side} data-side={names.sideClass(side)}>
            <TeamHeadRow side={side} team={log.summary[side]} names={names} />
            {units
              .filter(({ unitId }) => names.unit(unitId)?.side === side)
              .map((unit) => (
                <UnitRow key={unit.unitId} unit={unit} most={most} names={names} />
              ))}
            {total !== null && (
              <BreakSkillRow
                side={side}
                info={names.breakSkill(side)}
                total={total}
                most={most}
                names={names}
              />
            )}
            {addedDamage
              .filter((line) => line.side === side)
              .map((line) => (
                <AddedDamageLine key={line.buffId} line={line} most={most} names={names} />
              ))}
          </tbody>
        );
      })}
    </Table>
  );
}

/**
 * Stands in for a number that is zero or does not apply, so that the row keeps its count of cells.
 */
function Nothing() {
  return (
    <td className="num" data-empty="">
      {NOTHING}
    </td>
  );
}

/**
 * The dash for the last column, which is not a `num` column. It sits in a `LeadFigure`, as the
 * damage of a real hit does, so that both are laid out alike.
 */
function NoHit() {
  return (
    <td className="fight-summary__hit" data-empty="">
      <LeadFigure>{NOTHING}</LeadFigure>
    </td>
  );
}

/**
 * `--figure` is the length of the formatted top figure and not of the row's own, so each row
 * reserves the same room: with a top of 1,000, a row with 500 also gets 5ch. `most` must be above
 * zero and no less than `damage`. `zero` lets a caller show something other than 0 for no damage.
 */
function DamageCell({ damage, most, zero = n(0) }: { damage: number; most: number; zero?: string }) {
  return (
    <td className="fight-summary__damage">
      <span style={{ '--figure': `${n(most).length}ch` }}>
        <span className="num strong">{damage === 0 ? zero : n(damage)}</span>
        <Bar value={damage / most} whole={0} size="thick" />
      </span>
    </td>
  );
}

// ---- A side ----

interface TeamHeadRowProps {
  side: SideName;
  team: SideTotals;
  names: BattleNames;
}

/**
 * Healing takes one of four forms: "at least" when some amounts are known and some are not,
 * "unknown" when none is known, the plain amount when all are known, and nothing at all when there
 * was no heal. The head spans all eight columns, so its `colSpan` has to change with the columns
 * in `FightSummary`.
 */
function TeamHeadRow({ side, team, names }: TeamHeadRowProps) {
  const { damage, taken, healing, unknownHeals, kills, unitsDown } = team;
  return (
    <tr className="fight-summary__team">
      <th colSpan={8} scope="rowgroup">
        <span className="side strong">{sideLabel(side, names)}</span>
        <span className="mute">
          {POINT}
          {t('board.team.dealt', { amount: n(damage) })}
          {POINT}
          {t('board.team.taken', { amount: n(taken) })}
          {unknownHeals > 0 && (
            <>
              {POINT}
              <span {...tipItem(unknownHealsTip(healing, unknownHeals))}>
                {healing > 0
                  ? t('board.team.healed.atLeast', { amount: n(healing) })
                  : t('board.team.healed.unknown')}
              </span>
            </>
          )}
          {unknownHeals === 0 && healing > 0 && `${POINT}${t('board.team.healed', { amount: n(healing) })}`}
          {POINT}
          {t('board.count.kills', { n: kills })}
          {unitsDown > 0 && `${POINT}${t('board.team.down', { n: unitsDown })}`}
        </span>
      </th>
    </tr>
  );
}

// ---- A unit ----

interface UnitRowProps {
  unit: UnitFightRow;
  /**
   * The scale from `FightSummary`, taken over both sides and not just this unit's team.
   */
  most: number;
  names: BattleNames;
}

/**
 * The cells follow the order of the column heads in `FightSummary`. Damage, taken and turns show a
 * plain 0, while kills, crits and the biggest hit get a dash. For crits the dash also avoids a
 * share of zero rolls; 3 crits in 4 rolls give 75%. `|| undefined` drops the `data-down`
 * attribute, as React would write a false one out as "false". A unit that fell but has no
 * `fellOnTurn` is not marked here; only its tip tells of the fall.
 */
function UnitRow({ unit, most, names }: UnitRowProps) {
  const { unitId, damage, taken, kills, turns, reactions, critRolls, biggestHit, fellOnTurn } = unit;
  return (
    <tr data-down={fellOnTurn !== null || undefined} {...tipItem(summaryTip(unit, names))}>
      <th scope="row">
        <Who unitId={unitId} names={names} />{' '}
        {fellOnTurn !== null && (
          <span className="fight-summary__fell tone" data-tone="defeat">
            {t('board.fight.fellOnTurn', { turn: String(fellOnTurn) })}
          </span>
        )}
      </th>
      <DamageCell damage={damage} most={most} />
      <td className="num">{n(taken)}</td>
      <HealingCell total={unit.healingGiven} unknown={unit.unknownHealsGiven} />
      {kills === 0 ? <Nothing /> : <td className="num">{n(kills)}</td>}
      <td className="num">
        {n(turns)}
        {reactions > 0 && <span className="dim"> +{n(reactions)}</span>}
      </td>
      {critRolls === 0 ? <Nothing /> : <td className="num">{pct(unit.rolledCrits, critRolls)}</td>}
      {biggestHit === null ? (
        <NoHit />
      ) : (
        <td className="fight-summary__hit">
          {rich(
            'board.fight.biggestHit',
            {
              damage: <LeadFigure>{n(biggestHit.damage)}</LeadFigure>,
              target: unitNameNode(biggestHit.targetUnitId, names),
            },
            { dim },
          )}
        </td>
      )}
    </tr>
  );
}

function HealingCell({ total, unknown }: { total: number; unknown: number }) {
  // Comes before the check for zero, as a total of 0 with unknown heals does not mean that nothing
  // was healed. A total of 500 with 1 unknown reads "at least 500", 0 with 2 reads "unknown", and
  // only 0 with 0 gets the dash.
  if (unknown > 0)
    return (
      <td className="num" data-unknown="" {...tipItem(unknownHealsTip(total, unknown))}>
        {total > 0 ? t('board.fight.atLeast', { amount: n(total) }) : t('board.fight.unknown')}
      </td>
    );
  return total === 0 ? <Nothing /> : <td className="num">{n(total)}</td>;
}

/**
 * Both callers check first that `unknown` is above zero. The title gives the known total as a
 * lower bound, and the body tells how many heals have no amount.
 */
function unknownHealsTip(total: number, unknown: number): TipContent {
  return {
    title:
      total > 0
        ? t('board.fight.healed.atLeast.title', { amount: n(total) })
        : t('board.fight.healed.unknown.title'),
    body: t('board.fight.unknownHeals.tip', { n: unknown }),
  };
}

/**
 * The long form of a unit's row, with figures that have no column, such as overkill, grazes and
 * debuffs. Facts that do not apply stay in `meta` as false or null, so the order of the others is
 * fixed here.
 */
function summaryTip(unit: UnitFightRow, names: BattleNames): TipContent {
  const { damage, effective, overkill, dotDamage, hits, grazes, critRolls, rolledCrits } = unit;
  const { debuffsLanded, debuffsResisted, buffsGiven, reactions, novaBursts } = unit;
  const dealt = { damage: n(damage), effective: n(effective), overkill: n(overkill) };
  // Turns and skills are listed even at zero, so this list is not empty once the false entries are
  // filtered out. The filter is needed because these are joined into one text, unlike the entries
  // of `meta`.
  const actions = [
    t('board.summary.turns', { n: unit.turns }),
    t('board.summary.skills', { n: unit.skills }),
    reactions > 0 && t('board.summary.reactions', { n: reactions }),
    novaBursts > 0 && t('board.summary.novaBursts', { n: novaBursts }),
  ];
  return {
    title: names.unitName(unit.unitId),
    meta: [
      dotDamage > 0
        ? t('board.summary.dealtDot', { ...dealt, dot: n(dotDamage) })
        : t('board.summary.dealt', dealt),
      t('board.summary.hits', { n: hits, grazed: n(grazes) }),
      critRolls > 0 && t('board.summary.crits', { n: critRolls, crits: n(rolledCrits) }),
      t('board.summary.taken', { taken: n(unit.taken), absorbed: n(unit.absorbed) }),
      healedFact('gave', unit.healingGiven, unit.unknownHealsGiven),
      healedFact('got', unit.healingReceived, unit.unknownHealsReceived),
      formatList(
        actions.filter((action) => action !== false),
        'plain',
      ),
      debuffsLanded + debuffsResisted > 0 &&
        t('board.summary.debuffs', { n: debuffsLanded, resisted: n(debuffsResisted) }),
      buffsGiven > 0 && t('board.summary.buffsGiven', { n: buffsGiven }),
      fateLine(unit),
    ],
  };
}

/**
 * The base keys of the messages. `healedFact` also appends `.atLeast` and `.unknown` to them, so a
 * new entry needs all three messages.
 */
const HEALED = {
  gave: 'board.summary.healedOthers',
  got: 'board.summary.wasHealed',
  breakSkill: 'board.breakRow.healed',
} as const;

/** How much was healed, as a fact of a tip; null when there was no heal at all. */
export function healedFact(by: keyof typeof HEALED, total: number, unknown: number): string | null {
  const key = HEALED[by];
  // The same cases as in `HealingCell`, but no heal at all gives null and not a dash, so that the
  // tip has no line for it.
  if (unknown === 0) return total === 0 ? null : t(key, { amount: n(total) });
  return total > 0
    ? t(`${key}.atLeast`, { amount: n(total), n: unknown })
    : t(`${key}.unknown`, { n: unknown });
}

/**
 * `fellOnTurn` is checked first, and when it is set the HP is left out. With 2 falls and turn 9
 * the line reads "fell 2 times, the last on turn 9". Without a turn, `falls` and `hpEnd` decide: 1
 * fall and 10 HP at the end reads as revived, 1 fall and 0 HP as fallen.
 */
export function fateLine({ falls, fellOnTurn, hpEnd, maxHp }: UnitFightRow): string {
  const ended = { hp: n(hpEnd), max: n(maxHp) };
  if (fellOnTurn !== null) {
    const turn = String(fellOnTurn);
    return falls > 1
      ? t('board.fate.fellLastOnTurn', { n: falls, turn })
      : t('board.fate.fellOnTurn', { turn });
  }
  if (falls === 0) return t('board.fate.ended', ended);
  // The turn of the fall is not told: the unit was revived, or fell before the first turn.
  return t(hpEnd > 0 ? 'board.fate.fellRevived' : 'board.fate.fell', { n: falls, ...ended });
}

// ---- What no unit did ----

interface BreakSkillRowProps {
  side: SideName;
  /**
   * Gives only the name and the icon. It can be null while there are totals, and the row is still
   * drawn.
   */
  info: BreakSkillInfo | null;
  total: SideBreakSkillTotals;
  most: number;
  names: BattleNames;
}

/**
 * An unused skill gets one cell over the seven columns after the name. A used one fills each
 * column, with dashes for damage taken, crits and the biggest hit, and puts its uses where a unit
 * has its turns. The name is marked as game text only if `info` has one; otherwise it is what
 * `breakSkillName` gives without it.
 */
function BreakSkillRow({ side, info, total, most, names }: BreakSkillRowProps) {
  const { uses, damage, healing, unknownHeals, kills } = total;
  const name = breakSkillName(info);
  return (
    <tr {...tipItem(breakSkillRowTip(name, side, total, names))}>
      <th scope="row">
        <span className="who">
          <Icon className="who__icon" src={info?.icon ?? null} />
          <span {...(info !== null && info.name !== null && gameText())}>{name}</span>{' '}
          <span className="dim" {...gameText('SI_ORBITAL_ARRAY_SKILL')}>
            {term('SI_ORBITAL_ARRAY_SKILL')}
          </span>
        </span>
      </th>
      {uses === 0 ? (
        <td colSpan={7} data-empty="">
          {t('board.breakRow.notUsed')}
        </td>
      ) : (
        <>
          {/* A dash and not 0, as many Break Skills are no attacks. */}
          <DamageCell damage={damage} most={most} zero={NOTHING} />
          <Nothing />
          <HealingCell total={healing} unknown={unknownHeals} />
          {kills === 0 ? <Nothing /> : <td className="num">{n(kills)}</td>}
          <td className="num">{t('board.breakRow.uses', { n: uses })}</td>
          <Nothing />
          <NoHit />
        </>
      )}
    </tr>
  );
}

/**
 * Only the first fact goes by `uses`. Hits, healing and kills each go by their own count, so a
 * skill that healed without a hit has no line about damage.
 */
function breakSkillRowTip(
  name: string,
  side: SideName,
  total: SideBreakSkillTotals,
  names: BattleNames,
): TipContent {
  const { uses, hits, damage, effective, healing, unknownHeals, kills } = total;
  return {
    title: t('board.breakRow.title', { name, ...sideSelect(names.side(side)) }),
    meta: [
      uses === 0 ? t('board.breakRow.notUsedFight') : t('board.breakSkill.used', { n: uses }),
      hits > 0 && t('board.breakRow.dealt', { n: hits, damage: n(damage), effective: n(effective) }),
      healedFact('breakSkill', healing, unknownHeals),
      kills > 0 && t('board.count.kills', { n: kills }),
    ],
    body: t('board.breakRow.tip'),
  };
}

interface AddedDamageLineProps {
  /**
   * Its `buffId` is the React key of the row within a side, so a side must not have two lines for
   * one buff.
   */
  line: AddedDamageRow;
  most: number;
  names: BattleNames;
}

/**
 * Damage that is counted for a buff and not for a unit. It has no figures but the damage, so one
 * cell with a note spans the six columns after it. Its bar uses the common scale, and
 * `FightSummary` counts this damage in the top figure too.
 */
function AddedDamageLine({ line, most, names }: AddedDamageLineProps) {
  const { buffId, damage } = line;
  return (
    <tr>
      <th scope="row">
        <span {...(names.buff(buffId).name !== null && gameText())}>{names.buffName(buffId)}</span>
      </th>
      <DamageCell damage={damage} most={most} />
      <td colSpan={6} data-empty="">
        {t('board.fight.addedDamage')}
      </td>
    </tr>
  );
}
