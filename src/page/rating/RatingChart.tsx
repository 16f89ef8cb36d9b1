// The rating as a line through each play session, with a mark for every match.
import type { RatingPoint, TierMark } from '@orvane/shared';
import {
  type MouseEvent,
  memo,
  type RefObject,
  useDeferredValue,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { formatCountdown, formatDelta, formatWhen } from '../kit/formatters.ts';
import { t } from '../kit/messages.tsx';
import { gameText } from '../kit/terms.ts';
import {
  type ChartLayout,
  chartLayout,
  HEIGHT,
  LABEL_PX,
  MARGIN,
  nearestTo,
  opensSession,
  PLOT_HEIGHT,
  type Plotted,
} from './chart-layout.ts';
import './RatingChart.css';

const MIN_WIDTH = 360;
/** The tip's width in px, as in the styles. */
const TIP_WIDTH = 256;
/** How many px of the tip are to the left of its point. */
const TIP_LEAD = 80;

interface RatingChartProps {
  points: readonly RatingPoint[];
  tiers: readonly TierMark[];
  /** The index of the session that is drawn alone. */
  focus?: number | null;
  /** Whether the chart shows several sessions. The legend needs to know it before the chart is laid out. */
  several: boolean;
  /** Called for a click on a match's mark. */
  onOpenMatch?(matchId: string): void;
}

export function RatingChart({ several, ...props }: RatingChartProps) {
  const frame = useRef<HTMLDivElement>(null);
  // Deferred, as years of matches take a while to draw. The rest of the screen is drawn first.
  const width = useDeferredValue(useWidth(frame));
  return (
    <div className="rating-chart" data-chart="rating" ref={frame}>
      <div className="rating-chart__drawing">{width !== null && <Drawing {...props} width={width} />}</div>
      <Legend sessions={several} />
    </div>
  );
}

type DrawingProps = Omit<RatingChartProps, 'several'> & { width: number };

function Drawing({ points, tiers, focus = null, onOpenMatch, width }: DrawingProps) {
  const layout = useMemo(() => chartLayout(points, tiers, width, focus), [points, tiers, width, focus]);
  /** The mouse's distance from the left edge, in px; null when it is outside. */
  const [mouse, setMouse] = useState<number | null>(null);
  const hovered = mouse === null ? null : nearestTo(layout.plotted, mouse);
  const matchId = hovered?.point.matchId ?? null;

  const follow = ({ clientX, currentTarget }: MouseEvent) =>
    setMouse(clientX - currentTarget.getBoundingClientRect().left);
  return (
    <>
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the table beside the chart opens every match by keyboard */}
      <svg
        width={width}
        height={HEIGHT}
        viewBox={`0 0 ${width} ${HEIGHT}`}
        role="img"
        aria-label={t('rating.chart.aria', { sessions: layout.bands.length, points: layout.plotted.length })}
        data-opens={matchId !== null || undefined}
        onMouseMove={follow}
        onMouseLeave={() => setMouse(null)}
        onClick={() => matchId !== null && onOpenMatch?.(matchId)}
      >
        <ChartBody layout={layout} width={width} />
        {hovered !== null && (
          <g className="rating-chart__hover">
            <line x1={hovered.x} x2={hovered.x} y1={MARGIN.top} y2={HEIGHT - MARGIN.bottom} />
            <circle cx={hovered.x} cy={hovered.y} r={7} />
          </g>
        )}
      </svg>
      {hovered !== null && <HoverTip layout={layout} hovered={hovered} width={width} />}
    </>
  );
}

/** The chart's width; null until the frame is measured, so that thousands of points are laid out only once. */
function useWidth(frame: RefObject<HTMLDivElement | null>): number | null {
  const [width, setWidth] = useState<number | null>(null);
  useLayoutEffect(() => {
    if (frame.current === null) return;
    const fill = (room: number) => setWidth(Math.max(MIN_WIDTH, Math.floor(room)));
    // The observer reports only with the next frame, and the chart would come later.
    fill(frame.current.getBoundingClientRect().width);
    const observer = new ResizeObserver(([entry]) => {
      const room = entry?.contentRect.width ?? 0;
      // A hidden frame has no width. The chart stays as it was.
      if (room > 0) fill(room);
    });
    observer.observe(frame.current);
    return () => observer.disconnect();
  }, [frame]);
  return width;
}

const isWin = ({ result, point }: Plotted) => result && point.selfWon === true;
const isLoss = ({ result, point }: Plotted) => result && point.selfWon === false;
const isOpen = ({ result, point }: Plotted) => result && point.selfWon === null;

/** Memoized, so that it is not drawn again when the mouse moves. */
const ChartBody = memo(({ layout, width }: { layout: ChartLayout; width: number }) => {
  const { bands, plotted, floors, yTicks, xLabels, y, path, bridges, slot } = layout;
  const right = width - MARGIN.right;
  // With a year of matches, the marks have to be smaller to fit beside each other.
  const size = Math.min(1, Math.max(0.3, slot / 10));
  return (
    <g className="rating-chart__body" style={{ '--size': size }} fontSize={LABEL_PX}>
      {bands.length > 1 &&
        bands.map(({ session, x0, x1 }) => (
          <rect
            key={session}
            className="rating-chart__band"
            data-session={session}
            x={x0}
            y={MARGIN.top}
            width={Math.max(1, x1 - x0)}
            height={PLOT_HEIGHT}
            rx={Math.min(4, (x1 - x0) / 4)}
          />
        ))}
      {yTicks.map((tick) => (
        <g key={tick} className="rating-chart__tick">
          <line x1={MARGIN.left} x2={right} y1={y(tick)} y2={y(tick)} />
          <text x={MARGIN.left - 8} y={y(tick)}>
            {tick}
          </text>
        </g>
      ))}
      {floors.map(({ key, label, scoreMin, named }) => (
        <g key={key} className="rating-chart__floor">
          <line x1={MARGIN.left} x2={right} y1={y(scoreMin)} y2={y(scoreMin)} />
          {named && (
            <text x={right} y={y(scoreMin) - 4} {...gameText()}>
              {label}
            </text>
          )}
        </g>
      ))}
      {xLabels.map(({ x, text, anchor }) => (
        <text key={x} className="rating-chart__time" x={x} y={HEIGHT - 8} textAnchor={anchor}>
          {text}
        </text>
      ))}
      <path className="rating-chart__bridges" d={bridges} />
      <path className="rating-chart__line" d={path} />
      <path className="rating-chart__lobby" d={dots(plotted.filter(({ result }) => !result))} />
      <path className="rating-chart__rim" d={dots(plotted.filter(({ result }) => result))} />
      <path className="rating-chart__win" d={dots(plotted.filter(isWin))} />
      <path className="rating-chart__loss" d={dots(plotted.filter(isLoss))} />
      <path className="rating-chart__open" d={dots(plotted.filter(isOpen))} />
      <path className="rating-chart__hole" d={dots(plotted.filter((place) => !isWin(place)))} />
    </g>
  );
});

/** Draws thousands of dots as one path: lines without length, whose round ends are the dots. */
const dots = (places: readonly Plotted[]) =>
  places.map(({ x, y }) => `M${x.toFixed(1)} ${y.toFixed(1)}h0`).join('');

interface HoverTipProps {
  layout: ChartLayout;
  hovered: Plotted;
  width: number;
}

/** The tip for the point under the mouse. `tipProps` cannot be used, as the points are no elements of their own. */
function HoverTip({ layout, hovered, width }: HoverTipProps) {
  const { point, session } = hovered;
  const { sessions } = layout;
  const { matches, wins, losses } = sessions[session]!;
  const left = Math.min(Math.max(hovered.x - TIP_LEAD, 0), width - TIP_WIDTH);
  return (
    <div className="rating-chart__tip" role="status" style={{ left }}>
      <p className="mute small">{formatWhen(point.observedAt)}</p>
      <p className="rating-chart__rating">{point.rating}</p>
      <p className="mute small">{changeLine(layout, hovered)}</p>
      <p className="dim small">{pointLine(hovered)}</p>
      {sessions.length > 1 && (
        <p className="dim small">
          {t('rating.chart.tip.session', {
            session: session + 1,
            sessions: sessions.length,
            matches,
            wins,
            losses,
          })}
        </p>
      )}
    </div>
  );
}

function changeLine({ timed, sessions }: ChartLayout, { index, session, point }: Plotted): string {
  const before = timed[index - 1];
  if (before === undefined) return t('rating.chart.firstObservation');
  const delta = formatDelta(point.rating - before.point.rating);
  const { breakBefore, from } = sessions[session]!;
  return breakBefore !== null && opensSession(timed, from, index)
    ? t('rating.chart.sinceSession', { delta, span: formatCountdown(breakBefore) })
    : t('rating.chart.sinceObservation', { delta });
}

function pointLine({ point: { matchId, selfWon }, result }: Plotted): string {
  if (matchId === null) return t('rating.chart.tip.lobby');
  if (!result) return t('rating.chart.tip.before');
  if (selfWon === null) return t('rating.chart.tip.match');
  return t(selfWon ? 'rating.chart.tip.win' : 'rating.chart.tip.loss');
}

const SWATCHES = ['win', 'loss', 'lobby', 'floor', 'session', 'gap'] as const;
/** The entries of the legend that only apply to a chart of several sessions. */
const SESSION_SWATCHES: readonly string[] = ['session', 'gap'];

function Legend({ sessions }: { sessions: boolean }) {
  return (
    <ul className="rating-chart__legend small mute" aria-label={t('rating.legend.aria')}>
      {SWATCHES.map((name) => (
        // Hidden but not removed, so that nothing below moves when a session is charted alone.
        <li key={name} data-absent={(!sessions && SESSION_SWATCHES.includes(name)) || undefined}>
          <i data-swatch={name} aria-hidden="true" />
          {t(`rating.legend.${name}`)}
        </li>
      ))}
    </ul>
  );
}
