/*
 * Checks what is written and marked for the hits on a target: the chain from base to damage, hits
 * that share a line, the tip, and the marks. The `breakdown` fixture is a hit of 1,000 × 1.85 that
 * DEF brings down to 925, with a roll of 1, and each case overrides only some of its figures. The
 * chain is printed from the figures given and not worked out again, so the overrides need not
 * agree with each other.
 */
import { expect, test } from 'vitest';
import { breakdown } from '../test-log.ts';
import { breakdownLines, breakdownTip, modifierMarks } from './breakdown.ts';

/**
 * DEF takes half of 1,850, which leaves 925. The case with penetration spells this part out, as
 * its share goes inside the brackets.
 */
const DEF = 'after DEF 925 (DEF 300 at K 300 takes 50 %)';

// Modifiers are summed before they apply: 925 × (1 + 0.05 + 0.35) = 1,295. In the case with a cap,
// 0.5 and 0.2 would take away 0.7, but 0.5 is the limit: 925 × 0.5 = 462.5, shown as 463.
test.each([
  [
    'the terms in the order in which the game adds them',
    { element: 0.05, genericUp: 0.35, roll: 1.0123, afterModifiers: 1295, damage: 1310 },
    `hit 1: 1,000 × 1.85 = 1,850; ${DEF}; +5 % element, +35 % damage up; after modifiers 1,295; × 1.0123 roll = 1,310`,
  ],
  [
    'a cap on the terms that take away',
    { grazeDown: 0.5, genericDown: 0.2, downSum: 0.5, afterModifiers: 462.5 },
    `hit 1: 1,000 × 1.85 = 1,850; ${DEF}; −50 % graze, −20 % damage down, capped at −50 %; after modifiers 463; × 1.0000 roll = 925`,
  ],
  [
    'a scale without the tail of its binary fraction, and less than base times scale',
    { scale: 0.442_000_000_000_000_06, subtotalOther: -12.4, subtotal: 429.6, penetration: 0.1234 },
    'hit 1: 1,000 × 0.442 − 12 other = 430; after DEF 925 (DEF 300 at K 300 takes 50 %, 12.3 % pierced); no modifier; after modifiers 925; × 1.0000 roll = 925',
  ],
  [
    'a scale that a skill shares out over its hits',
    { scale: 1.42 / 3, subtotal: 473.3 },
    `hit 1: 1,000 × 0.47333 = 473; ${DEF}; no modifier; after modifiers 925; × 1.0000 roll = 925`,
  ],
  [
    'figures that have no place in the chain, and a hit that does not add up',
    { teamCorrection: 0.5, trueDamage: true, roll: null, identitiesHold: false },
    `hit 1: 1,000 × 1.85 = 1,850; ${DEF}; no modifier; after modifiers 925; no roll on the wire; team correction 0.5; true-damage flag set (does not add up)`,
  ],
])('a hit is written out with %s', (_, facts, line) => {
  expect(breakdownLines([breakdown(facts)])).toEqual([line]);
});

test('hits that read alike share a line, whatever their rolls', () => {
  // Differs in its base, so it cannot join the others. It is put between them to show that hits
  // need not be neighbours to share a line.
  const other = breakdown({ base: 500, subtotal: 925 });
  const [first, second] = breakdownLines([breakdown({ roll: 0.95, damage: 878 }), other, breakdown()]);
  expect(first).toMatch(/^hits 1, 3: .*× roll 0\.9500 = 878, 1\.0000 = 925$/);
  expect(second).toMatch(/^hit 2: /);
  // Neighbours are written as a range, not as a list.
  expect(breakdownLines([other, other, other])[0]).toMatch(/^hits 1–3: /);
});

test('the tip counts the hits that do not add up, and is empty without a hit', () => {
  const tip = breakdownTip({ breakdowns: [breakdown(), breakdown({ identitiesHold: false })] });
  expect(tip.meta?.at(-1)).toBe("1 hit whose figures do not add up: the log's notes name it");
  expect(breakdownTip({ breakdowns: [] })).toEqual({});
});

test('a target is marked only with what all its hits had', () => {
  const strong = breakdown({ element: 0.05, counterSlot: true });
  expect(modifierMarks({ breakdowns: [strong, strong] })).toEqual({ element: 0.05, counterSlot: true });
  // The hits disagree on the element, and only one has the counter slot, so neither mark is left.
  const mixed = { breakdowns: [strong, breakdown({ element: -0.05 })] };
  expect(modifierMarks(mixed)).toEqual({ element: null, counterSlot: false });
  // Without hits there are no marks, although "all hits had it" would hold for an empty list.
  expect(modifierMarks({ breakdowns: [] })).toEqual({ element: null, counterSlot: false });
});
