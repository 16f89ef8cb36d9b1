// The cells of tables that count matches, and the paragraphs around them.
import type { SideName, UnitRef } from '@orvane/shared';
import type { ReactNode } from 'react';
import { WinBar } from './figures.tsx';
import { formatInteger, formatPercentValue } from './formatters.ts';
import { recordLabel, unitLabel } from './labels.ts';
import { t } from './messages.tsx';
import { gameText } from './terms.ts';
import { Plate } from './units.tsx';
import './cells.css';

/** Stands where there is nothing to show. */
export const DASH = '–';

/**
 * The result is spread onto the element that holds the label, so a unit whose `name` is null adds
 * no attributes there.
 */
export function unitNameProps({ name }: UnitRef) {
  return name === null ? {} : gameText();
}

export function UnitCell({ unit, side }: { unit: UnitRef; side?: SideName }) {
  return (
    <span className="unit-cell" data-side={side}>
      <Plate unit={unit} size={26} />
      <span className="unit-cell__name" {...unitNameProps(unit)}>
        {unitLabel(unit)}
      </span>
    </span>
  );
}

export interface FigureCellProps {
  children: ReactNode;
  /** A zero, or nothing known: it steps back. */
  empty?: boolean;
  /**
   * Independent of `empty`: neither flag sets the other, so a cell that needs both must be given
   * both.
   */
  unknown?: boolean;
  strong?: boolean;
}

export function FigureCell({ children, empty = false, unknown = false, strong = false }: FigureCellProps) {
  // React would write a false `data-` value as the text "false", which a selector for the bare
  // attribute still matches; `|| undefined` leaves the attribute out.
  return (
    <td
      className={strong ? 'num strong' : 'num'}
      data-empty={empty || undefined}
      data-unknown={unknown || undefined}
    >
      {children}
    </td>
  );
}

/** A whole number, subdued when it is 0. */
export function CountCell({ value }: { value: number }) {
  return <FigureCell empty={value === 0}>{formatInteger(value)}</FigureCell>;
}

export interface RecordBarProps {
  wins: number;
  losses: number;
  undecided?: number;
}

export function RecordBar({ wins, losses, undecided = 0 }: RecordBarProps) {
  // Undecided matches count here, so they leave a gap in the bar: 6 wins, 3 losses and 1 undecided
  // give shares of 0.6 and 0.3.
  const total = wins + losses + undecided;
  // Undecided matches alone do not count: 0, 0 and 4 give a dimmed text with the 4, and both
  // shares are 0.
  const decided = wins + losses > 0;
  // An element of role `img` hides its content from screen readers, so this label has to name
  // every count itself.
  const spoken =
    undecided > 0
      ? t('stats.record.withUndecided.aria', { wins, losses, undecided })
      : t('stats.record.aria', { wins, losses });
  return (
    <span className="record" data-decided={decided} role="img" aria-label={spoken}>
      <span className={decided ? undefined : 'dim'}>
        {decided
          ? recordLabel(wins, losses, undecided)
          : undecided > 0
            ? t('stats.record.undecided', { n: undecided })
            : t('stats.record.noneDecided')}
      </span>
      <WinBar ratio={total === 0 ? 0 : wins / total} lost={total === 0 ? 0 : losses / total} />
    </span>
  );
}

/** Says what a section counts. */
export function Caption({ children }: { children: ReactNode }) {
  return <p className="caption">{children}</p>;
}

export function NoRows({ children }: { children: ReactNode }) {
  return <p className="dim">{children}</p>;
}

/** To the nearest whole number, halves up. */
export function whole(value: number): string {
  return formatInteger(Math.round(value));
}

/**
 * Takes a ratio, not a percentage: 0.125 becomes 12.5 and reaches the formatter as 13, while 0.004
 * becomes 0.
 */
export function percent(ratio: number): string {
  return formatPercentValue(Math.round(ratio * 100));
}
