// A short mark in a frame of its own. An item of a list takes the class `chip` itself.
import type { ReactNode } from 'react';
import './Chip.css';

export type Tone = 'victory' | 'defeat' | 'live' | 'hold' | 'mute' | 'dim' | 'ink';

interface ChipProps {
  children: ReactNode;
  /** `open`: a need that is not met, or a mark that is not set. */
  look?: 'full' | 'open' | 'line';
  tone?: Tone;
}

export function Chip({ children, look = 'full', tone }: ChipProps) {
  return (
    <span className="chip" data-look={look} data-tone={tone}>
      {children}
    </span>
  );
}
