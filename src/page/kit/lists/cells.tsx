// The cells of tables that count matches, and the paragraphs around them.
import type { SideName, UnitRef } from '@orvane/shared';
import type { ReactNode } from 'react';
import { WinBar } from '../bars.tsx';
import { formatInteger, formatPercent } from '../formatters.ts';
import { recordLabel, unitLabel } from '../labels.ts';
import { t } from '../messages.tsx';
import { Plate, unitNameProps } from '../units.tsx';
import type { TableColumn } from './ColumnTable.tsx';
import { isThin } from './sorting.ts';
import './cells.css';

/** Words in place of a figure. In a tight table they may take two lines. */
export function NoFigure({ children }: { children: ReactNode }) {
  return <span className="no-figure">{children}</span>;
}

/** A figure before its words, such as "12 matches". In a column, the figures are aligned right and the words left. */
export function LeadFigure({ children }: { children: string }) {
  return <span className="lead-figure">{children}</span>;
}

export function UnitCell({ unit, side }: { unit: UnitRef; side?: SideName | undefined }) {
  return (
    <span className="unit-cell" data-side={side}>
      <Plate unit={unit} size={26} />
      <span className="unit-cell__name" {...unitNameProps(unit)}>
        {unitLabel(unit)}
      </span>
    </span>
  );
}

/** The column with the unit that a row is about. */
export function unitColumn<Row>(
  label: string,
  unit: (row: Row) => UnitRef,
  side?: SideName,
): TableColumn<Row> {
  return {
    key: 'unit',
    label,
    words: true,
    first: 'asc',
    value: (row) => unit(row).name,
    cell: (row) => <UnitCell unit={unit(row)} side={side} />,
  };
}

/** A column of whole numbers, in which zeros are dimmed. */
export function countColumn<Row>(key: string, label: string, count: (row: Row) => number): TableColumn<Row> {
  return {
    key,
    label,
    value: count,
    cell: (row) => formatInteger(count(row)),
    state: (row) => (count(row) === 0 ? 'empty' : null),
  };
}

interface RecordBarProps {
  wins: number;
  losses: number;
  undecided?: number;
}

export function RecordBar({ wins, losses, undecided = 0 }: RecordBarProps) {
  const total = wins + losses + undecided;
  const decided = wins + losses > 0;
  const spoken =
    undecided > 0
      ? t('stats.record.withUndecided.aria', { wins, losses, undecided })
      : t('stats.record.aria', { wins, losses });
  return (
    <span
      className="record"
      data-decided={decided}
      data-few={isThin(wins + losses) || undefined}
      role="img"
      aria-label={spoken}
    >
      {decided ? (
        <span>{recordLabel(wins, losses, undecided)}</span>
      ) : (
        <NoFigure>
          {undecided > 0 ? t('stats.record.undecided', { n: undecided }) : t('stats.record.noneDecided')}
        </NoFigure>
      )}
      <WinBar won={wins / total} lost={losses / total} />
    </span>
  );
}

/** A sentence on what a section counts. */
export function Caption({ children }: { children: ReactNode }) {
  return <p className="caption">{children}</p>;
}

export function NoRows({ children }: { children: ReactNode }) {
  return <p className="dim">{children}</p>;
}

/** An average as these tables show it: without decimals. */
export function whole(value: number): string {
  return formatInteger(value);
}

/** A share as these tables show it: 0.576 is "58%". */
export function percent(ratio: number): string {
  return formatPercent(ratio);
}
