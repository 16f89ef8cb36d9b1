// Computes the positions on the rating chart: play sessions side by side, and each point in a slot of equal width.
import type { RatingPoint, TierMark } from '@orvane/shared';
import { calendarDay, estimateTextPx, formatClock, formatDay } from '../kit/formatters.ts';
import { groupSessions, type RatingSession, type TimedPoint, timedPoints } from './sessions.ts';

export const HEIGHT = 320;
export const MARGIN = { top: 16, right: 24, bottom: 30, left: 48 } as const;
export const PLOT_HEIGHT = HEIGHT - MARGIN.top - MARGIN.bottom;
export const LABEL_PX = 11;
const GAP_MAX = 18;
/** The part of the chart's width that all gaps between sessions may take together. */
const GAP_SHARE = 0.2;
const LABEL_GAP = 10;
const LABEL_EDGE = 2;
const CLOCK_LABELS = 6;

interface Band {
  /** The session's index. */
  session: number;
  x0: number;
  x1: number;
}

export interface Plotted {
  x: number;
  y: number;
  point: RatingPoint;
  /** The point's index in `timed`. */
  index: number;
  session: number;
  /** Whether the point is the result of its match. */
  result: boolean;
}

interface AxisLabel {
  x: number;
  text: string;
  /** The SVG `text-anchor` to draw with: labels are measured around their middle, also at the edges of the chart. */
  anchor: 'middle';
}

export interface ChartLayout {
  timed: TimedPoint[];
  sessions: RatingSession[];
  bands: Band[];
  slot: number;
  y: (rating: number) => number;
  plotted: Plotted[];
  /** The lines through the sessions. `bridges` are the dotted lines from one session to the next. */
  path: string;
  bridges: string;
  yTicks: number[];
  xLabels: AxisLabel[];
  floors: TierFloor[];
}

/** The line at which a tier begins. `named` is false if the tier's name would cover the one above. */
type TierFloor = TierMark & { named: boolean };

export function chartLayout(
  points: readonly RatingPoint[],
  tiers: readonly TierMark[],
  width: number,
  focus: number | null = null,
  now = Date.now(),
): ChartLayout {
  const timed = timedPoints(points);
  const sessions = groupSessions(timed);
  const { bands, slot } = layBands(sessions, width, focus);
  const placed = bands.flatMap((band) => placePoints(band, sessions[band.session]!, timed, slot));

  const ratings = placed.map(({ point }) => point.rating);
  // Not `Math.min(...ratings)`, as years of ratings are more values than a call takes arguments.
  // Without a point to draw, the axis is the one for ratings from 0 to 100.
  const low = ratings.reduce((a, b) => Math.min(a, b), ratings[0] ?? 0);
  const high = ratings.reduce((a, b) => Math.max(a, b), ratings[0] ?? 100);
  const step = niceStep(Math.max(high - low, 50), 5);
  const lower = Math.floor((low - step / 2) / step) * step;
  const upper = Math.ceil((high + step / 2) / step) * step;
  const y = (rating: number) => MARGIN.top + ((upper - rating) / (upper - lower)) * PLOT_HEIGHT;
  const plotted = placed.map((place) => ({ ...place, y: y(place.point.rating) }));
  const lines = [...Map.groupBy(plotted, ({ session }) => session).values()];
  return {
    timed,
    sessions,
    bands,
    slot,
    y,
    plotted,
    path: lines.map(strokeThrough).join(''),
    bridges: lines
      .slice(1)
      .map((line, at) => strokeThrough([lines[at]!.at(-1)!, line[0]!]))
      .join(''),
    yTicks: Array.from({ length: Math.round((upper - lower) / step) + 1 }, (_, at) => lower + at * step),
    xLabels: axisLabels(timed, sessions, bands, plotted, width, now),
    floors: tierFloors(
      tiers.filter(({ scoreMin }) => scoreMin > lower && scoreMin < upper),
      y,
    ),
  };
}

function tierFloors(tiers: readonly TierMark[], y: ChartLayout['y']): TierFloor[] {
  let lowest = Number.NEGATIVE_INFINITY;
  return tiers
    .toSorted((a, b) => b.scoreMin - a.scoreMin)
    .map((tier) => {
      const named = y(tier.scoreMin) - lowest >= LABEL_PX + LABEL_EDGE;
      if (named) lowest = y(tier.scoreMin);
      return { ...tier, named };
    });
}

function layBands(sessions: readonly RatingSession[], width: number, focus: number | null) {
  // A session without points to draw still needs a slot, as it may be the one that is charted alone.
  const all = sessions.map((session, index) => ({ slots: Math.max(1, session.charted), session, index }));
  const alone = all.find(({ index }) => index === focus);
  const drawn = alone ? [alone] : all.filter(({ session }) => session.charted > 0);
  const plot = Math.max(1, width - MARGIN.left - MARGIN.right);
  const gaps = drawn.length - 1;
  const gap = gaps < 1 ? 0 : Math.min(GAP_MAX, (plot * GAP_SHARE) / gaps);
  const slots = drawn.reduce((sum, band) => sum + band.slots, 0);
  const slot = (plot - gap * gaps) / Math.max(1, slots);
  let x = MARGIN.left;
  const bands = drawn.map(({ slots: own, index }): Band => {
    const x0 = x;
    const x1 = x0 + own * slot;
    x = x1 + gap;
    return { session: index, x0, x1 };
  });
  return { bands, slot };
}

function placePoints(
  { session, x0 }: Band,
  { from, to }: RatingSession,
  timed: readonly TimedPoint[],
  slot: number,
): Omit<Plotted, 'y'>[] {
  const places: Omit<Plotted, 'y'>[] = [];
  for (let index = from; index < to; index += 1) {
    const { point, charted, result } = timed[index]!;
    if (charted) places.push({ x: x0 + (places.length + 0.5) * slot, point, index, session, result });
  }
  return places;
}

function strokeThrough(places: readonly Plotted[]): string {
  return places.map(({ x, y }, at) => `${at === 0 ? 'M' : 'L'}${x.toFixed(1)} ${y.toFixed(1)}`).join('');
}

/** The smallest round step, from 1 on, that takes at most `target` steps over a range. */
export function niceStep(range: number, target: number): number {
  const rough = range / target;
  const power = 10 ** Math.floor(Math.log10(Math.max(rough, 1)));
  return ([1, 2, 5].find((factor) => factor * power >= rough) ?? 10) * power;
}

function axisLabels(
  timed: readonly TimedPoint[],
  sessions: readonly RatingSession[],
  bands: readonly Band[],
  plotted: readonly Plotted[],
  width: number,
  now: number,
): AxisLabel[] {
  const alone = bands.length === 1;
  const marks = alone
    ? spread(plotted, CLOCK_LABELS).map(({ x, index }) => ({ x, at: timed[index]!.t }))
    : bands.map(({ session, x0, x1 }) => ({ x: (x0 + x1) / 2, at: sessions[session]!.startAt }));
  const labels: AxisLabel[] = [];
  let edge = Number.NEGATIVE_INFINITY;
  let day: number | null = null;
  for (const { x: wanted, at } of marks) {
    // Skipped before the label is worded, as only a few of thousands of sessions have room for one.
    if (wanted < edge + LABEL_GAP) continue;
    const text = alone || calendarDay(at) === day ? formatClock(at, now) : formatDay(at, now);
    const half = estimateTextPx(text, LABEL_PX) / 2;
    const x = Math.min(Math.max(wanted, half + LABEL_EDGE), width - half - LABEL_EDGE);
    if (x - half < edge + LABEL_GAP) continue;
    labels.push({ x, text, anchor: 'middle' });
    edge = x + half;
    day = calendarDay(at);
  }
  return labels;
}

/** At most `count` points at equal distances, including the first and the last one. */
function spread(plotted: readonly Plotted[], count: number): readonly Plotted[] {
  if (plotted.length <= count) return plotted;
  const step = (plotted.length - 1) / (count - 1);
  return Array.from({ length: count }, (_, at) => plotted[Math.round(at * step)]!);
}

/** The point nearest to a position; of two equally near ones, the left one. */
export function nearestTo(plotted: readonly Plotted[], px: number): Plotted | null {
  const distance = ({ x }: Plotted) => Math.abs(x - px);
  let nearest = plotted[0] ?? null;
  for (const place of plotted) if (nearest && distance(place) < distance(nearest)) nearest = place;
  return nearest;
}

/** Whether this is the first point of its session that is drawn. */
export function opensSession(timed: readonly TimedPoint[], from: number, index: number): boolean {
  return !timed.slice(from, index).some(({ charted }) => charted);
}
