// A bar that is a figure of its own: how much is left of a whole.
import type { ReactNode } from 'react';
import './Meter.css';

interface MeterProps {
  /** What it says to those who hear the page. */
  label: string;
  /** From 0 to 100. */
  value: number;
  /** What lies over the bar. */
  children?: ReactNode;
}

export function Meter({ label, value, children }: MeterProps) {
  return (
    <span className="meter" role="img" aria-label={label} style={{ '--value': `${value}%` }}>
      {children}
    </span>
  );
}
