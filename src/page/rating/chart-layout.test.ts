/*
 * Checks the chart's geometry with made-up ratings, from session bands and slots to axis ticks,
 * tier names and the search for the nearest point. Most cases turn lists of ratings into points
 * through `played` and compare the layout with numbers worked out by hand. Rounding to one decimal
 * matches the precision of the SVG paths.
 */
import type { RatingPoint } from '@orvane/shared';
import { expect, test } from 'vitest';
import { MINUTE } from '../kit/formatters.ts';
import { chartLayout, nearestTo, niceStep, type Plotted } from './chart-layout.ts';

const START = Date.parse('2026-11-15T19:00:00Z');

/** One result point a match, a minute apart, with two hours between the sessions. */
function played(...sessions: number[][]): RatingPoint[] {
  let at = START;
  return sessions.flatMap((ratings, session) => {
    at += 120 * MINUTE;
    return ratings.map((rating, match): RatingPoint => {
      // Also runs before a session's first point, so the first one of all lies 121 minutes after
      // `START`.
      at += MINUTE;
      // A separate match for each point makes each one a result, which is drawn even if the rating
      // repeats.
      const matchId = `${session}${match}`;
      return { observedAt: new Date(at).toISOString(), rating, matchId, source: 'wire', selfWon: true };
    });
  });
}

test('two sessions stand side by side, a gap apart, each point in a slot of equal width', () => {
  const layout = chartLayout(played([2380, 2394, 2386], [2400]), [], 360);
  const places = layout.plotted.map(({ x, y }) => [Number(x.toFixed(1)), Number(y.toFixed(1))]);
  // The margins leave 288 of 360 px; less one gap of 18, that is 270 px for 4 slots.
  expect(layout.slot).toBe(67.5);
  expect(places).toEqual([
    [81.8, 221.5],
    [149.3, 125.6],
    [216.8, 180.4],
    [302.3, 84.5],
  ]);
  expect(layout.yTicks).toEqual([2370, 2380, 2390, 2400, 2410]);
  expect(layout.path).toBe('M81.8 221.5L149.3 125.6L216.8 180.4M302.3 84.5');
  expect(layout.bridges).toBe('M216.8 180.4L302.3 84.5');
});

test('a tier floor goes without its name where that would lie on the one above', () => {
  const tiers = [1000, 2000, 2900, 3000].map((scoreMin) => ({
    key: `${scoreMin}`,
    label: 'Tier',
    scoreMin,
    rotationBan: false,
  }));
  // The axis runs from 0 to 6000 over 274 px, so 2900 lies under 5 px below 3000, while a name
  // needs 13.
  const { floors } = chartLayout(played([900, 5000]), tiers, 800);
  expect(floors.map(({ scoreMin, named }) => [scoreMin, named])).toEqual([
    [3000, true],
    [2900, false],
    [2000, true],
    [1000, true],
  ]);
});

test('a session without a point to draw is shown alone as an empty band, on the axis of 0 to 100', () => {
  // Without a match and with the rating unchanged, the second session's only point is not drawn.
  const repeated = played([2380], [2380]).map((point, at) =>
    at === 1 ? { ...point, matchId: null } : point,
  );
  expect(chartLayout(repeated, [], 800).bands).toHaveLength(1);
  const alone = chartLayout(repeated, [], 800, 1);
  expect([alone.bands[0]?.session, alone.path, alone.xLabels]).toEqual([1, '', []]);
  expect(alone.yTicks).toEqual(chartLayout(played([0, 100]), [], 800).yTicks);
});

test('the step of the axis is round', () => {
  // For 251, the rough step of 50.2 exceeds 5 × 10, so it moves up to 100.
  expect([50, 60, 100, 101, 250, 251, 501].map((range) => niceStep(range, 5))).toEqual([
    10, 20, 20, 50, 50, 100, 200,
  ]);
});

test.each([
  [-5, 0],
  [14, 0],
  [15, 0],
  [16, 1],
  [25, 1],
  [99, 3],
])('the pointer at %i finds point %i', (px, index) => {
  // `nearestTo` reads only `x`, so the cast can leave out the rest.
  const places = [10, 20, 30, 40].map((x) => ({ x }) as Plotted);
  expect(nearestTo(places, px)).toBe(places[index]);
});
