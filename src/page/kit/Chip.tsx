// A word or two in a small frame. In a list, give the `li` the class `chip` instead.
import type { ReactNode } from 'react';
import './Chip.css';

export type Tone = 'victory' | 'defeat' | 'live' | 'hold' | 'mute' | 'dim' | 'ink';

interface ChipProps {
  children: ReactNode;
  /** `open` is for what is missing, such as a need that is not met. */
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
