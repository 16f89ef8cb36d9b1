// The teams of four that a side fielded.
import type { CompositionRow, SideName, StatsReport, UnitRef } from '@orvane/shared';
import { unitLabel } from '../kit/labels.ts';
import { SortedTable, type TableColumn } from '../kit/lists/ColumnTable.tsx';
import { countColumn } from '../kit/lists/cells.tsx';
import { t } from '../kit/messages.tsx';
import { nodeList } from '../kit/node-list.tsx';
import { Plate, unitNameProps } from '../kit/units.tsx';
import { outcomeColumns, thinSentence } from './win-rates.tsx';

/**
 * Draws one table row for each team in the report's half for one side, with its pictures and
 * names, how often it was played and the outcome columns shared through `win-rates.tsx`. The side
 * comes with the usage itself, so the table, its cells and the sentence above it can't disagree on
 * it.
 */
type Usage = StatsReport['compositions'][SideName];

function compositionColumns(side: SideName): TableColumn<CompositionRow>[] {
  return [
    {
      key: 'units',
      label: t('stats.col.composition'),
      words: true,
      cell: ({ units }) => <CompositionCell units={units} side={side} />,
    },
    countColumn('played', t('stats.col.played'), ({ count }) => count),
    ...outcomeColumns<CompositionRow>(side, 'compositions', ({ count }) => count),
  ];
}

/**
 * The ids are joined in the order the report gives them, so the same units in another order would
 * be another row. It serves both as the row key and as the `data-composition` attribute.
 */
const idOf = ({ units }: CompositionRow) => units.map(({ templateId }) => templateId).join(',');

export function CompositionsTable({ usage: { rows, side } }: { usage: Usage }) {
  return (
    <SortedTable
      name="compositions"
      className="compositions"
      long
      columns={compositionColumns(side)}
      rows={rows}
      rowKey={idOf}
      rowProps={(row) => ({ 'data-composition': idOf(row) })}
      none={t('stats.compositions.none')}
      thinNote={(count, total) => thinSentence('compositions', count, total)}
    />
  );
}

/**
 * The pictures are hidden from screen readers, as the names beside them say the same. The names
 * are keyed by unit, which requires that no unit stands twice in a team.
 */
function CompositionCell({ units, side }: { units: readonly UnitRef[]; side: SideName }) {
  return (
    <span className="composition" data-side={side}>
      <span className="composition__plates" aria-hidden="true">
        {units.map((unit, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the pictures stay when another team takes the row
          <Plate key={at} unit={unit} size={26} />
        ))}
      </span>
      <span className="composition__names mute">
        {nodeList(
          units.map((unit) => (
            <span key={unit.templateId} {...unitNameProps(unit)}>
              {unitLabel(unit)}
            </span>
          )),
          'plain',
        )}
      </span>
    </span>
  );
}

/**
 * Both counts go into the message, so the reader sees how many of the rosters were complete.
 */
export function compositionsSentence({ side, denominators: { complete, rosters } }: Usage): string {
  return t('stats-text.compositions', { side, complete, rosters });
}
