// A bar that shows how much is left of a whole, with a label for screen readers.
import type { ReactNode } from 'react';
import './Meter.css';

interface MeterProps {
  /** What a screen reader says. */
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
