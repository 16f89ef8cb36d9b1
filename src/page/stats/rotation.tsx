// The units on the weekly rotation lists, and how often they were fielded all the same.
import type { RotationRow, StatsReport } from '@orvane/shared';
import { SortedTable, type TableColumn } from '../kit/lists/ColumnTable.tsx';
import { countColumn, unitColumn } from '../kit/lists/cells.tsx';
import { t } from '../kit/messages.tsx';

/**
 * Lists the rotation rows of the report as they come, with counts of weeks, matches and how often
 * each side fielded the unit. Nothing is computed here: the table only reads the rows, and the
 * sentence above it only picks its wording from the denominators.
 */
type Rotation = StatsReport['rotation'];

function rotationColumns(): TableColumn<RotationRow>[] {
  return [
    unitColumn(t('stats.col.rotationUnit'), ({ unit }) => unit),
    countColumn('level', t('stats.col.stacks'), ({ level }) => level),
    countColumn('weeks', t('stats.col.weeks'), ({ weeks }) => weeks),
    countColumn('matches', t('stats.col.matchesUnder'), ({ matches }) => matches),
    countColumn('fieldedBySelf', t('stats.col.fieldedBySelf'), (row) => row.fieldedBySelf),
    countColumn('fieldedByOpponent', t('stats.col.fieldedByOpponent'), (row) => row.fieldedByOpponent),
  ];
}

/**
 * The row key joins unit and level, so one unit can have a row for each level. `data-unit` holds
 * the unit alone and need not be unique.
 */
export function RotationTable({ usage }: { usage: Rotation }) {
  return (
    <SortedTable
      name="rotation"
      long
      columns={rotationColumns()}
      rows={usage.rows}
      rowKey={({ unit, level }) => `${unit.templateId} ${level}`}
      rowProps={({ unit }) => ({ 'data-unit': unit.templateId })}
      none={t('stats.rotation.none')}
    />
  );
}

export function rotationSentence({
  denominators: { withRotation, qualifying, weeks, rotationUnknown: unknown },
}: Rotation): string {
  // Shared by both messages. The longer one is used only if the rotation of some matches is
  // unknown.
  const counted = { withRotation, qualifying, weeks };
  return unknown > 0
    ? t('stats-text.rotation.unknown', { ...counted, unknown })
    : t('stats-text.rotation', counted);
}
