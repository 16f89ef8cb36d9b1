// Figures that stand by themselves: a small label, the value, and what it means.
import type { ReactNode } from 'react';
import type { TipStop } from './tips.ts';
import './readouts.css';

interface ReadoutProps extends TipStop {
  label: ReactNode;
  children: ReactNode;
  /** Below the value, small and dim. */
  note?: ReactNode;
  /** `hero`: the one large thing of its screen. */
  size?: 'hero';
  /** Marks for styles, tips and tools, on the element that holds all of it. */
  [mark: `data-${string}`]: string | undefined;
}

/** A row of figures; it breaks where there is no room for all. */
export function Readouts({ children }: { children: ReactNode }) {
  return <dl className="readouts">{children}</dl>;
}

export function Readout({ label, children, note, size, ...marks }: ReadoutProps) {
  return (
    <div {...marks} className="readout" data-size={size}>
      <dt>{label}</dt>
      <dd className="readout__value">{children}</dd>
      {note && <dd className="readout__note">{note}</dd>}
    </div>
  );
}
