// A short mark in a frame of its own.
import type { SideName } from '@orvane/shared';
import type { ReactNode } from 'react';
import type { Tone } from './bars.tsx';
import './Chip.css';

interface ChipProps {
  children: ReactNode;
  /** `open`: a need that is not met, or a mark that is not set. */
  look?: 'full' | 'open' | 'line';
  tone?: Tone;
  side?: SideName;
}

export function Chip({ children, look = 'full', tone, side }: ChipProps) {
  return (
    <span className="chip" data-look={look} data-tone={tone} data-side={side}>
      {children}
    </span>
  );
}
