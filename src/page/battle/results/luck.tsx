// How lucky each side's attacks were: how the rolls came out, beside what their odds let one expect.

import type { BattleLogView, LuckGuard, LuckSide, SideName } from '@orvane/shared';
import type { ReactNode } from 'react';
import { Bar } from '../../kit/bars.tsx';
import { Fold } from '../../kit/Fold.tsx';
import { formatPercent, NOTHING } from '../../kit/formatters.ts';
import { POINT } from '../../kit/line-ends.ts';
import { Table } from '../../kit/lists/Table.tsx';
import { dim } from '../../kit/message-tags.ts';
import { rich, t } from '../../kit/messages.tsx';
import { nodeList } from '../../kit/node-list.tsx';
import { GUARD_TERM, gameText, term } from '../../kit/terms.ts';
import { type TipContent, tipItem } from '../../kit/tips.ts';
import { bp, CERTAIN, n } from '../figures.ts';
import { type BattleNames, SIDES, type StepOf, sideLabel } from '../names.ts';
import { unitNameNode } from '../Who.tsx';
import './tables.css';
import './luck.css';

interface LuckProps {
  log: BattleLogView;
  names: BattleNames;
}

/**
 * The header cells and the cells of `LuckRow` are matched by position only, so a column added,
 * dropped or moved here needs the same change there.
 */
export function Luck({ log, names }: LuckProps) {
  return (
    <Fold open title={t('board.luck.title')} readout={t('board.luck.summary')} className="luck">
      <Table className="battle-table" name="luck" label={t('board.luck.title')}>
        <thead>
          <tr>
            <th scope="col">{t('board.luck.col.side')}</th>
            <th scope="col">{t('board.luck.col.crits')}</th>
            <th scope="col">{t('board.luck.col.grazed')}</th>
            <th scope="col">{t('board.luck.col.damageRolls')}</th>
            <th scope="col">{t('board.luck.col.effects')}</th>
            <th scope="col" {...gameText(GUARD_TERM)}>
              {term(GUARD_TERM)}
            </th>
            <th scope="col">{t('board.luck.col.reactions')}</th>
          </tr>
        </thead>
        <tbody>
          {SIDES.map((side) => (
            <LuckRow key={side} side={side} log={log} names={names} />
          ))}
        </tbody>
      </Table>
    </Fold>
  );
}

/**
 * Reads the totals that the log summary holds for one side. Each share is worked out only after
 * its number of rolls proves to be above 0, so nothing is divided by 0.
 */
function LuckRow({ side, log, names }: LuckProps & { side: SideName }) {
  const l = log.summary.luck[side];
  const guards = l.guardsMade.length + l.guardsAgainst.length;
  // A count of 0 turns into `false` and is filtered out before the join. With 2 triggers, no dual
  // attack and 1 counterattack, two texts remain with a single `POINT` between them.
  const reactions = [
    l.triggers > 0 && t('board.luck.triggers', { n: l.triggers }),
    l.dualAttacks > 0 && t('board.luck.dualAttacks', { n: l.dualAttacks }),
    l.counterattacks > 0 && t('board.luck.counterattacks', { n: l.counterattacks }),
  ].filter((words) => words !== false);
  // In the bar cells the value is what happened and the tick what was expected, both as shares. 3
  // crits in 12 rolls draw 0.25, and a mean chance of a fifth of `CERTAIN` puts the tick at 0.2.
  return (
    <tr data-side={names.sideClass(side)}>
      <th scope="row">
        <span className="side strong">{sideLabel(side, names)}</span>
      </th>
      <Cell empty={l.critRolls === 0} tip={critsTip(l)}>
        {l.critRolls === 0 ? NOTHING : t('board.of', { part: n(l.crits), whole: n(l.critRolls) })}
        {l.meanCritChance !== null && (
          <span className="dim">
            {POINT}
            {t('board.luck.crits.avg', { chance: bp(l.meanCritChance) })}
          </span>
        )}
        {l.critRolls > 0 && <Odds value={l.crits / l.critRolls} expected={ratio(l.meanCritChance)} />}
      </Cell>
      <Cell empty={l.grazeRolls === 0} tip={grazesTip(l)}>
        {l.grazeRolls === 0
          ? t('board.luck.grazes.noneAtRisk')
          : t('board.of', { part: n(l.grazes), whole: n(l.grazeRolls) })}
        {l.grazeRolls > 0 && (
          <Odds value={l.grazes / l.grazeRolls} expected={ratio(grazeChance(l.meanHitChance))} />
        )}
      </Cell>
      <Cell empty={l.meanDamageRoll === null} tip={damageRollsTip(l)}>
        {l.meanDamageRoll === null ? NOTHING : rollMean(l.meanDamageRoll)}
        {l.meanDamageRoll !== null && (
          <Odds value={(l.meanDamageRoll - LOWEST_ROLL) / (HIGHEST_ROLL - LOWEST_ROLL)} expected={0.5} />
        )}
      </Cell>
      {/* Not dimmed like other empty cells, as its words say what is 0. */}
      <Cell tip={effectsTip(l)}>
        <span className="luck__count">{t('board.luck.landed', { n: l.effectsLanded })}</span>
        {POINT}
        <span className="luck__count">{t('board.luck.resisted', { n: l.effectsResisted })}</span>
        {l.effectsEvaded > 0 && (
          <>
            {POINT}
            <span className="luck__count">{t('board.luck.evaded', { n: l.effectsEvaded })}</span>
          </>
        )}
        {l.effectsUnknown > 0 && (
          <span className="dim">
            {POINT}
            {t('board.luck.unknown', { n: l.effectsUnknown })}
          </span>
        )}
      </Cell>
      <Cell empty={guards === 0} tip={guardsTip(l, log, names)}>
        {guards === 0 && NOTHING}
        {l.guardsMade.length > 0 &&
          rich(
            'board.luck.guardsMade',
            { n: l.guardsMade.length, names: <>{guardNames(l.guardsMade, names)}</> },
            { dim },
          )}
        {l.guardsMade.length > 0 && l.guardsAgainst.length > 0 && POINT}
        {l.guardsAgainst.length > 0 && t('board.luck.guardsAgainst', { n: l.guardsAgainst.length })}
      </Cell>
      <Cell empty={reactions.length === 0}>{reactions.length === 0 ? NOTHING : reactions.join(POINT)}</Cell>
    </tr>
  );
}

interface CellProps {
  empty?: boolean;
  tip?: TipContent;
  children: ReactNode;
}

/**
 * React would write `false` into a data attribute as the text "false", and a style that only asks
 * whether `data-empty` is present would then match. `undefined` leaves the attribute out.
 */
function Cell({ empty = false, tip = {}, children }: CellProps) {
  return (
    <td data-empty={empty || undefined} {...tipItem(tip)}>
      {children}
    </td>
  );
}

/** A bar for what happened, with a tick at what was to be expected. */
function Odds({ value, expected }: { value: number; expected: number | null }) {
  return (
    <span className="odds">
      <Bar value={value} tick={expected} />
    </span>
  );
}

/**
 * Turns a chance counted in parts of `CERTAIN` into a share from 0 to 1. An unknown chance stays
 * null, so it is not mistaken for a chance of 0.
 */
const ratio = (chance: number | null) => (chance === null ? null : chance / CERTAIN);
/**
 * A graze is taken as the complement of a hit: a mean hit chance of 85% leaves 15%. Null has to be
 * caught first, as subtracting it would count as subtracting 0 and make a graze look certain.
 */
const grazeChance = (hitChance: number | null) => (hitChance === null ? null : CERTAIN - hitChance);

/** The bounds of a hit's damage roll. */
const LOWEST_ROLL = 0.95;
/**
 * `LuckRow` stretches this range over the whole bar: a mean of 1.02 gives (1.02 − 0.95) / 0.10 =
 * 0.7. The tick at 0.5 stands for a mean of 1.00, the middle of the range, so both bounds have to
 * change together with the rolls.
 */
const HIGHEST_ROLL = 1.05;
/**
 * The rolls span only ten percentage points, so the decimal is what keeps means such as 1.001 and
 * 1.004 apart.
 */
const rollMean = (mean: number) => formatPercent(mean, { decimals: 1 });

function critsTip({ crits, critRolls, meanCritChance }: LuckSide): TipContent {
  return {
    title: t('board.luck.col.crits'),
    meta: [
      t('board.luck.crits.of', { n: critRolls, crits: n(crits) }),
      meanCritChance !== null && t('board.luck.crits.mean', { chance: bp(meanCritChance) }),
    ],
    body: t('board.luck.crits.tip'),
  };
}

/**
 * Takes the chance from `grazeChance`, as the tick in the cell does, so the two cannot disagree.
 * The chance line depends on the mean alone, not on whether there were rolls.
 */
function grazesTip({ grazes, grazeRolls, meanHitChance }: LuckSide): TipContent {
  const chance = grazeChance(meanHitChance);
  return {
    title: t('board.luck.col.grazed'),
    meta: [
      grazeRolls === 0
        ? t('board.luck.grazes.none')
        : t('board.luck.grazes.of', { n: grazeRolls, grazes: n(grazes) }),
      chance !== null && t('board.luck.grazes.mean', { chance: bp(chance) }),
    ],
    body: t('board.luck.grazes.tip'),
  };
}

/**
 * Tests the mean for null, not the count for 0, because the cell decides by the same test whether
 * it is empty.
 */
function damageRollsTip({ damageRolls, meanDamageRoll }: LuckSide): TipContent {
  return {
    title: t('board.luck.col.damageRolls'),
    meta: [
      meanDamageRoll === null
        ? t('board.luck.damageRolls.none')
        : t('board.luck.damageRolls.mean', { n: damageRolls, mean: rollMean(meanDamageRoll) }),
    ],
    body: t('board.luck.damageRolls.tip'),
  };
}

/**
 * Evaded effects are told here even when there were none, while the cell leaves out a 0. The line
 * on break skills needs at least one effect landed or resisted: 0 landed and 2 resisted still show
 * it.
 */
function effectsTip(l: LuckSide): TipContent {
  const { breakSkillEffectsLanded: landed, breakSkillEffectsResisted: resisted } = l;
  return {
    title: t('board.luck.col.effects'),
    meta: [
      t('board.luck.effects.landed', { n: l.effectsLanded }),
      t('board.luck.resisted', { n: l.effectsResisted }),
      t('board.luck.effects.evaded', { n: l.effectsEvaded }),
      landed + resisted > 0 &&
        t('board.luck.effects.breakSkill', { landed: n(landed), resisted: n(resisted) }),
      l.effectsUnknown > 0 && t('board.luck.effects.unknown', { n: l.effectsUnknown }),
    ],
    body: t('board.luck.effects.tip'),
  };
}

/**
 * Gives every guard a line of its own, those the side made before those made against it. A unit
 * that guarded twice has two lines here, but one name with a count in the cell.
 */
function guardsTip({ guardsMade, guardsAgainst }: LuckSide, log: BattleLogView, names: BattleNames) {
  const lines = [...guardsMade, ...guardsAgainst].map((guard) => guardLine(guard, log, names));
  return {
    title: term(GUARD_TERM),
    meta: lines.length === 0 ? [t('board.luck.guards.none')] : lines,
    body: t('board.luck.guards.tip'),
  };
}

/**
 * Chance and turn can each be unknown, which makes four possible messages. A known chance on a
 * known turn uses `board.luck.guardAt.onTurn`; with neither, it is plain `board.luck.guard`.
 */
function guardLine(guard: LuckGuard, log: BattleLogView, names: BattleNames): string {
  const { stepIndex, attackerUnitId, pickedUnitId, guardUnitId, chance } = guard;
  // An index beyond the end of the steps gives `undefined` as well, so the turn and the skill
  // below fall back to null in both cases.
  const step = stepIndex === null ? undefined : log.steps[stepIndex];
  const turn = step?.turn ?? null;
  const skill = step?.kind === 'skill' ? skillOf(step) : null;
  // A step that is no skill, or a skill with neither name nor id, is worded as an attack.
  // Spreading `false` adds nothing, so `chance` is missing from the parts when it is unknown.
  const parts = {
    kind: skill === null ? 'attack' : 'skill',
    skill: skill ?? '',
    attacker: names.unitName(attackerUnitId),
    picked: names.unitName(pickedUnitId),
    guard: names.unitName(guardUnitId),
    ...(chance !== null && { chance: bp(chance) }),
  };
  const key = chance === null ? 'board.luck.guard' : 'board.luck.guardAt';
  return turn === null ? t(key, parts) : t(`${key}.onTurn`, { ...parts, turn: String(turn) });
}

/**
 * Prefers the name, then a wording with the id. Null means that neither is known, which
 * `guardLine` words as an attack.
 */
function skillOf({ skillName, skillId }: StepOf<'skill'>): string | null {
  if (skillName !== null) return skillName;
  return skillId === null ? null : t('board.skill.unnamed', { id: String(skillId) });
}

/** The units that guarded, each with how often it did. */
function guardNames(guards: readonly LuckGuard[], names: BattleNames): ReactNode {
  // A `Map` keeps the order in which its keys were first added, so units stand in the order of
  // their first guard. Guards by 12, 7 and 12 give unit 12 with ×2, then unit 7 without a count.
  const counts = Map.groupBy(guards, ({ guardUnitId }) => guardUnitId);
  const nodes = [...counts].map(([unitId, made]) => (
    <span key={unitId}>
      {unitNameNode(unitId, names)}
      {made.length > 1 && ` ×${n(made.length)}`}
    </span>
  ));
  return nodeList(nodes, 'plain');
}
