// How a hit's damage was computed, in words: a chain of terms with the server's own figures.
import { type BreakdownView, remember, type TargetFold } from '@orvane/shared';
import { formatFixed, formatInteger, formatList, formatNumber, MINUS } from '../../kit/formatters.ts';
import { t } from '../../kit/messages.tsx';
import type { TipContent } from '../../kit/tips.ts';

/** The damage bonus for an attack with the skill slot that the target used last. */
export const COUNTER_SLOT_BONUS = 0.1;

/** The most that a graze and the general reductions can take away together. */
const DOWN_CAP = 0.5;

type TermKind =
  | 'element'
  | 'damageUp'
  | 'counterSlot'
  | 'targetElement'
  | 'crit'
  | 'graze'
  | 'damageDown'
  | 'capped'
  | 'other';

/** The figures of a hit that its text is made of. */
interface DamageChain {
  base: number;
  scale: number;
  /** −1, 0 or 1. It chooses between the messages with plus and minus, also where `added` is rounded to 0. */
  addedSign: number;
  added: number;
  subtotal: number;
  afterDef: number;
  def: number;
  k: number;
  reduction: number;
  pierced: number | null;
  terms: readonly (readonly [kind: TermKind, tenths: number])[];
  afterModifiers: number;
}

/** A rate as a percentage, rounded to tenths: 0.1234 gives 12.3. */
function tenthsOf(rate: number): number {
  return Math.round(rate * 1000) / 10;
}

function chainOf(hit: BreakdownView): DamageChain {
  return {
    base: Math.round(hit.base),
    scale: hit.scale,
    addedSign: Math.sign(hit.subtotalOther),
    added: Math.round(Math.abs(hit.subtotalOther)),
    subtotal: Math.round(hit.subtotal),
    afterDef: Math.round(hit.afterDef),
    def: hit.targetDef,
    k: hit.defConstant,
    reduction: tenthsOf(hit.defReduction),
    pierced: hit.penetration === 0 ? null : tenthsOf(hit.penetration),
    terms: termsOf(hit),
    afterModifiers: Math.round(hit.afterModifiers),
  };
}

function termsOf(hit: BreakdownView): DamageChain['terms'] {
  const listedDown = hit.genericDown + hit.grazeDown + hit.downOther;
  const figures: [TermKind, number][] = [
    ['element', hit.element],
    ['damageUp', hit.genericUp],
    ['counterSlot', hit.counterSlot ? COUNTER_SLOT_BONUS : 0],
    ['targetElement', hit.targetElementUp],
    ['crit', hit.critBonus],
    ['other', hit.upOther],
    ['graze', -hit.grazeDown],
    ['damageDown', -hit.genericDown],
    ['other', -hit.downOther],
    ['capped', hit.downSum === DOWN_CAP && listedDown > DOWN_CAP ? -hit.downSum : 0],
  ];
  return figures.filter(([, rate]) => rate !== 0).map(([kind, rate]) => [kind, tenthsOf(rate)]);
}

function percentText(tenths: number, signed: boolean): string {
  const value = formatNumber(Math.abs(tenths), { maxDecimals: 1, grouping: false });
  const sign = signed ? (tenths < 0 ? MINUS : '+') : '';
  return sign + t('battle.chain.percent', { value });
}

export function signedPct(rate: number): string {
  return percentText(tenthsOf(rate), true);
}

/** A figure of the game's rules, the same in every language. Rounded, so that 0.1 + 0.2 is not 0.30000000000000004. */
function plain(value: number, digits = 12): string {
  return String(Number(value.toPrecision(digits)));
}

/** A scale such as 1.42 / 3 has endless digits. More than these would not change the damage, a whole number. */
const SCALE_DIGITS = 5;

function chainText(chain: DamageChain): string {
  const { addedSign, added, pierced, terms } = chain;
  const resisted = {
    def: formatNumber(chain.def),
    k: formatNumber(chain.k),
    pct: percentText(chain.reduction, false),
  };
  const modifiers = terms.map(([kind, tenths]) =>
    t(`battle.chain.${kind}`, { pct: percentText(tenths, true) }),
  );
  const withAdded = addedSign > 0 ? 'battle.chain.linePlus' : 'battle.chain.lineMinus';
  return t(addedSign === 0 ? 'battle.chain.line' : withAdded, {
    base: formatInteger(chain.base),
    scale: plain(chain.scale, SCALE_DIGITS),
    added: formatInteger(added),
    subtotal: formatInteger(chain.subtotal),
    afterDef: formatInteger(chain.afterDef),
    def:
      pierced === null
        ? t('battle.chain.def', resisted)
        : t('battle.chain.defPierced', { ...resisted, pierced: percentText(pierced, false) }),
    modifiers: modifiers.length === 0 ? t('battle.chain.noModifier') : formatList(modifiers, 'plain'),
    afterModifiers: formatInteger(chain.afterModifiers),
  });
}

/** The terms of a hit that are not part of the chain, such as true damage. */
function unseenTerms({ teamCorrection, maxHpCap, trueDamage }: BreakdownView): string[] {
  const terms = [
    teamCorrection !== 0 && t('battle.chain.teamCorrection', { value: plain(teamCorrection) }),
    maxHpCap !== 0 && t('battle.chain.maxHpCap', { value: plain(maxHpCap) }),
    trueDamage && t('battle.chain.trueDamage'),
  ];
  return terms.filter((term) => term !== false);
}

/** Names hits by their positions, counted from 1. */
function hitsLabel(positions: readonly number[]): string {
  const from = positions[0]!;
  const to = positions.at(-1)!;
  if (from === to) return t('battle.hits.one', { hit: String(from) });
  return to - from === positions.length - 1
    ? t('battle.hits.range', { from: String(from), to: String(to) })
    : t('battle.hits.list', { list: formatList(positions.map(String), 'plain') });
}

interface HitGroup {
  chain: DamageChain;
  positions: number[];
  hits: BreakdownView[];
}

/**
 * Groups the hits that have the same figures, whatever their rolls. The texts are not compared, because they show the
 * scale shortened.
 */
function groupHits(breakdowns: readonly BreakdownView[]): HitGroup[] {
  const groups = new Map<string, HitGroup>();
  for (const [at, hit] of breakdowns.entries()) {
    const chain = chainOf(hit);
    const alike = [chain, hit.teamCorrection, hit.maxHpCap, hit.trueDamage, hit.identitiesHold];
    const group = remember(groups, JSON.stringify(alike), () => ({ chain, positions: [], hits: [] }));
    group.positions.push(at + 1);
    group.hits.push(hit);
  }
  return [...groups.values()];
}

function rollText(hits: readonly BreakdownView[]): string {
  const figures = hits.map(({ roll, damage }) => ({
    roll: roll === null ? null : formatFixed(roll, 4),
    damage: formatInteger(damage),
  }));
  if (figures.length === 1) {
    const { roll, damage } = figures[0]!;
    return roll === null ? t('battle.chain.rollNone') : t('battle.chain.rollOne', { roll, damage });
  }
  const rolls = figures.map(({ roll, damage }) =>
    roll === null ? t('battle.chain.rollEachNone', { damage }) : t('battle.chain.rollEach', { roll, damage }),
  );
  return t('battle.chain.rolls', { rolls: formatList(rolls, 'plain') });
}

export function breakdownLines(breakdowns: readonly BreakdownView[]): string[] {
  return groupHits(breakdowns).map(({ chain, positions, hits }) => {
    const first = hits[0]!;
    let line = t('battle.breakdown.line', {
      hits: hitsLabel(positions),
      chain: chainText(chain),
      roll: rollText(hits),
    });
    for (const term of unseenTerms(first)) line = t('battle.breakdown.unseen', { line, term });
    return first.identitiesHold ? line : t('battle.breakdown.broken', { line });
  });
}

/** Empty for a target if the server sent only the damage of its hits. */
export function breakdownTip({ breakdowns }: Pick<TargetFold, 'breakdowns'>): TipContent {
  if (breakdowns.length === 0) return {};
  const broken = breakdowns.filter(({ identitiesHold }) => !identitiesHold).length;
  return {
    title: t('battle.breakdown.title'),
    meta: [...breakdownLines(breakdowns), broken > 0 && t('battle.breakdown.brokenHits', { n: broken })],
    body: t('battle.breakdown.tip'),
    pin: true,
  };
}

interface ModifierMarks {
  element: number | null;
  counterSlot: boolean;
}

/** What every hit on a target had in common. */
export function modifierMarks({ breakdowns }: Pick<TargetFold, 'breakdowns'>): ModifierMarks {
  const element = breakdowns[0]?.element ?? 0;
  const isShared = element !== 0 && breakdowns.every((hit) => hit.element === element);
  return {
    element: isShared ? element : null,
    counterSlot: breakdowns.length > 0 && breakdowns.every(({ counterSlot }) => counterSlot),
  };
}

export function elementTip(element: number): TipContent {
  const way = element > 0 ? 'up' : 'down';
  return {
    title: t(`battle.mod.element.${way}.title`),
    meta: [t('battle.mod.damage', { pct: signedPct(element) })],
    body: t(`battle.mod.element.${way}.tip`),
  };
}

export function counterSlotTip(): TipContent {
  return {
    title: t('battle.mod.counter.title'),
    meta: [t('battle.mod.damage', { pct: signedPct(COUNTER_SLOT_BONUS) })],
    body: t('battle.mod.counter.tip'),
  };
}
