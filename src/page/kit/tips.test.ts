/*
 * Checks tip content and bubble placement without a browser. Content goes through `tipProps` into
 * plain attributes and back through `readTip`, whose getter stands in for an element. Placement is
 * pure arithmetic on boxes, so fixed window and bubble sizes give exact pixels.
 */
import { expect, test } from 'vitest';
import { placeAbove, placeBeside, placeTip, roomBeside } from './tips/place.ts';
import { readTip, type TipContent, tipProps, tipStop, tipText } from './tips.ts';

const readBack = (content: TipContent) => {
  // Absent attributes become null, as `getAttribute` would return them.
  const attributes = tipProps(content) as Record<string, string>;
  return readTip((name) => attributes[name] ?? null);
};

test('a trigger carries what its tip says, and nothing for an empty tip', () => {
  // `data-tip` stays even without a body, because `readTip` takes its absence for no tip.
  expect(tipProps({ meta: [false, '', null, 'one'] })).toEqual({ 'data-tip': '', 'data-tip-meta': 'one' });
  expect(tipProps({ title: '', body: null, meta: [false], tone: 'buff' })).toEqual({});
  const burn: TipContent = { title: 'Burn', meta: ['2 turns', 'by Dahlia'], body: 'Hurts.', tone: 'debuff' };
  // Equal only because `burn` sets all four shown fields: an omitted one would come back as null,
  // and `pin` not at all.
  expect(readBack(burn)).toEqual(burn);
  expect(tipText(burn)).toBe('Burn, 2 turns, by Dahlia, Hurts.');
  // The body keeps the tip itself from being null; otherwise `?.tone` would yield undefined and
  // fail.
  expect(readTip((name) => ({ 'data-tip': 'x', 'data-tip-tone': 'loud' })[name] ?? null)?.tone).toBeNull();
});

test('a trigger that the keyboard reaches says aloud what its tip adds, and an empty tip is no stop', () => {
  const stop = tipStop({ title: 'Burn', meta: ['2 turns'], body: 'Hurts.' });
  expect(stop).toMatchObject({
    tabIndex: 0,
    'aria-description': '2 turns, Hurts.',
    'data-tip-title': 'Burn',
  });
  expect(tipStop({ title: '', meta: [false] })).toEqual({});
});

const WINDOW = { width: 1000, height: 600 };
const BUBBLE = { width: 200, height: 100 };
test.each([
  ['below its trigger, centred', { left: 400, top: 100 }, BUBBLE, { left: 350, top: 126, above: false }],
  ['above where there is no room', { left: 400, top: 560 }, BUBBLE, { left: 350, top: 454, above: true }],
  ['inside the left edge', { left: 0, top: 100 }, BUBBLE, { left: 8, top: 126, above: false }],
  ['inside the right edge', { left: 980, top: 100 }, BUBBLE, { left: 792, top: 126, above: false }],
  [
    'from the top when it is too high for either',
    { left: 400, top: 300 },
    { width: 2000, height: 700 },
    { left: 8, top: 8, above: false },
  ],
])('a tip stands %s', (_, at, bubble, place) => {
  // For the right edge, centring gives 980 + 50 - 100 = 930, which is cut to 1000 - 8 - 200 = 792.
  expect(placeTip({ ...at, width: 100, height: 20 }, bubble, WINDOW)).toEqual(place);
});

test('the tips of a table leave in sight what is compared in it', () => {
  const row = { left: 236, top: 300, width: 700, height: 34 };
  expect(roomBeside(row)).toBe(222);
  expect(placeBeside(row, BUBBLE, WINDOW)).toEqual({ left: 30, top: 300 });
  // The row's top of 560 is raised to 600 - 8 - 100 = 492.
  expect(placeBeside({ ...row, top: 560 }, BUBBLE, WINDOW)).toEqual({ left: 30, top: 492 });
  expect(roomBeside({ left: 12 })).toBeNull();

  const head = { left: 400, top: 200, width: 100, height: 20 };
  expect(placeAbove(head, BUBBLE, WINDOW)).toEqual({ left: 350, top: 94 });
  // Above would be 50 - 100 - 6 = -56, so `placeTip` takes over and its result also carries
  // `above`.
  expect(placeAbove({ ...head, top: 50 }, BUBBLE, WINDOW)).toMatchObject({ left: 350, top: 76 });
});
