// The teams of four that a side fielded.
import type { CompositionRow, SideName, StatsReport, UnitRef } from '@orvane/shared';
import { Fragment } from 'react';
import { FigureCell, NoRows, RecordBar, unitNameProps } from '../kit/cells.tsx';
import { formatInteger, listSeparators } from '../kit/formatters.ts';
import { LongRows } from '../kit/LongRows.tsx';
import { formatWinRate, unitLabel } from '../kit/labels.ts';
import { t } from '../kit/messages.tsx';
import { SortHeaders } from '../kit/SortHeaders.tsx';
import { type SortColumn, sortRows, type TableSorting, thinUnder } from '../kit/sorting.ts';
import { Table } from '../kit/Table.tsx';
import { Plate } from '../kit/units.tsx';
import { recordTip, ThinNote, winRateLabel, winRateTip } from './win-rates.tsx';

type Usage = StatsReport['compositions'][SideName];

const ROW_HEIGHT = 35;

export function compositionColumns(side: SideName): SortColumn<CompositionRow>[] {
  return [
    { key: 'played', label: t('stats.col.played'), value: ({ count }) => count, first: 'desc' },
    {
      key: 'record',
      label: t('common.record'),
      value: ({ wins, losses }) => [wins, -losses],
      first: 'desc',
      tip: recordTip(),
    },
    {
      key: 'winRate',
      label: winRateLabel(side),
      value: ({ winRate }) => winRate,
      first: 'desc',
      decided: ({ wins, losses }) => wins + losses,
      tip: winRateTip(side, 'composition'),
    },
  ];
}

export function CompositionsTable({ usage, sorting }: { usage: Usage; sorting: TableSorting }) {
  const { rows, side } = usage;
  if (rows.length === 0) return <NoRows>{t('stats.compositions.none')}</NoRows>;
  const columns = compositionColumns(side);
  const thin = thinUnder(columns, sorting.sort);
  return (
    <>
      <Table name="compositions" className="compositions">
        <thead>
          <tr>
            <th scope="col">{t('stats.col.composition')}</th>
            <SortHeaders columns={columns} sorting={sorting} />
          </tr>
        </thead>
        <LongRows rows={sortRows(rows, columns, sorting.sort)} height={ROW_HEIGHT}>
          {(row) => {
            const id = row.units.map(({ templateId }) => templateId).join(',');
            return (
              <tr key={id} data-composition={id} data-thin={thin(row) || undefined}>
                <td>
                  <CompositionCell units={row.units} side={side} />
                </td>
                <FigureCell>{formatInteger(row.count)}</FigureCell>
                <td>
                  <RecordBar
                    wins={row.wins}
                    losses={row.losses}
                    undecided={row.count - row.wins - row.losses}
                  />
                </td>
                <FigureCell strong={row.winRate !== null} empty={row.winRate === null}>
                  {formatWinRate(row.winRate)}
                </FigureCell>
              </tr>
            );
          }}
        </LongRows>
      </Table>
      <ThinNote count={rows.filter(thin).length} total={rows.length} noun="composition" />
    </>
  );
}

function CompositionCell({ units, side }: { units: readonly UnitRef[]; side: SideName }) {
  const separators = listSeparators(units.length, 'plain');
  return (
    <span className="composition" data-side={side}>
      <span className="composition__plates" aria-hidden="true">
        {units.map((unit) => (
          <Plate key={unit.templateId} unit={unit} size={26} />
        ))}
      </span>
      <span className="composition__names mute">
        {units.map((unit, at) => (
          <Fragment key={unit.templateId}>
            <span {...unitNameProps(unit)}>{unitLabel(unit)}</span>
            {separators[at]}
          </Fragment>
        ))}
      </span>
    </span>
  );
}

export function compositionsSentence({ side, denominators: { complete, rosters } }: Usage): string {
  return t('stats-text.compositions', { side, complete, rosters });
}
