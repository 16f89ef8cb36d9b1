// Bars beside figures: what compares is seen before it is read.
import type { SideName } from '@orvane/shared';
import './bars.css';

/** A place on a bar as CSS takes it: what lies outside the scale stands at its end, and a share of nothing at 0. */
const share = (part: number) => `${Math.max(0, Math.min(1, Number.isFinite(part) ? part : 0)) * 100}%`;

interface BarProps {
  /** From 0 to 1, on the scale that all bars of the table share. */
  value: number;
  /** From 0 to 1: what the odds, the best or the plain value would have been. */
  tick?: number | null;
  /** From 0 to 1: how long the empty bar is behind the value, where the whole is a figure too. */
  whole?: number;
  side?: SideName;
  /** `thin` for a figure that already stands beside it. */
  size?: 'thin' | 'thick';
}

/** A decorative bar: the figure itself stands in words beside it. */
export function Bar({ value, tick = null, whole = 1, side, size = 'thin' }: BarProps) {
  const style = { '--value': share(value), '--whole': share(whole) };
  return (
    <span className="bar" aria-hidden="true" data-side={side} data-size={size} style={style}>
      {tick !== null && <span className="bar__tick" style={{ left: share(tick) }} />}
    </span>
  );
}

/** Both parts from 0 to 1: won is a thick bar, lost a thin line; a rule marks the half. */
export function WinBar({ won, lost }: { won: number; lost: number }) {
  const style = { '--value': share(won), '--end': share(won + lost) };
  return <span className="win-bar" aria-hidden="true" style={style} />;
}
