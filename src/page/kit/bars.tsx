// Bars beside figures: what compares is seen before it is read.
import type { SideName } from '@orvane/shared';
import './bars.css';

export type Tone = 'victory' | 'defeat' | 'live' | 'hold' | 'mute' | 'dim' | 'ink';

/** A place on a bar as CSS takes it; what lies outside the scale stands at its end. */
const share = (part: number) => `${Math.max(0, Math.min(1, Number.isFinite(part) ? part : 0)) * 100}%`;

interface BarProps {
  /** From 0 to 1, on the scale that all bars of the table share. */
  value: number;
  /** From 0 to 1: what the odds, the best or the plain value would have been. */
  tick?: number | null;
  /** From 0 to 1: a further part in the defeat tone, for what was just lost. */
  lost?: number;
  /** From 0 to 1: how long the empty bar is behind the value, where the whole is a figure too. */
  whole?: number;
  side?: SideName;
  tone?: Tone;
  /** `thin` for a figure that already stands beside it. */
  size?: 'thin' | 'thick';
}

/** A decorative bar: the figure itself stands in words beside it. */
export function Bar({ value, tick = null, lost = 0, whole = 1, side, tone, size = 'thin' }: BarProps) {
  const style = { '--value': share(value), '--lost': share(lost), '--whole': share(whole) };
  return (
    <span className="bar" aria-hidden="true" data-side={side} data-tone={tone} data-size={size} style={style}>
      {tick !== null && <span className="bar__tick" style={{ left: share(tick) }} />}
    </span>
  );
}

interface WinBarProps {
  /** The part that was won, from 0 to 1. */
  ratio: number;
  /** The part that was lost; all the rest when it is left out. */
  lost?: number;
}

/** Won is a thick bar, lost a thin line; a rule marks the half. */
export function WinBar({ ratio, lost = 1 - ratio }: WinBarProps) {
  const style = { '--value': share(ratio), '--end': share(ratio + lost) };
  return <span className="win-bar" aria-hidden="true" style={style} />;
}
