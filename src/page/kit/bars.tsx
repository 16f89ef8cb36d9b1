// Bars beside figures, so that they can be compared at a glance.
import type { SideName } from '@orvane/shared';
import './bars.css';

/** A position on a bar, as a CSS percentage within the bar. `NaN`, as from 0 / 0, becomes 0%. */
const share = (part: number) => `${Math.max(0, Math.min(1, Number.isFinite(part) ? part : 0)) * 100}%`;

interface BarProps {
  /** From 0 to 1, on the scale that all bars of the table share. */
  value: number;
  /** From 0 to 1: a mark to compare the value with, such as the expected or the best one. */
  tick?: number | null;
  /** From 0 to 1: the length of the empty bar behind the value, if that has a meaning too. */
  whole?: number;
  side?: SideName;
  size?: 'thin' | 'thick';
}

/** Hidden from screen readers, as the figure itself stands beside the bar. */
export function Bar({ value, tick = null, whole = 1, side, size = 'thin' }: BarProps) {
  const style = { '--value': share(value), '--whole': share(whole) };
  return (
    <span className="bar" aria-hidden="true" data-side={side} data-size={size} style={style}>
      {tick !== null && <span className="bar__tick" style={{ left: share(tick) }} />}
    </span>
  );
}

/** The shares of matches won, a thick bar, and lost, a thin line after it. Both from 0 to 1. */
export function WinBar({ won, lost }: { won: number; lost: number }) {
  const style = { '--value': share(won), '--end': share(won + lost) };
  return <span className="win-bar" aria-hidden="true" style={style} />;
}
