// How the three figures that ranked play scales are built, source by source.
import type { SheetLedgerRow, UnitSheet } from '@orvane/shared';
import { Fold } from '../../kit/Fold.tsx';
import { formatNumber } from '../../kit/formatters.ts';
import { ledgerNumber } from '../../kit/labels.ts';
import { ColumnTable, type TableColumn } from '../../kit/lists/ColumnTable.tsx';
import { t } from '../../kit/messages.tsx';
import { ledgerLabel, ledgerNote, statParam } from './sheet-words.ts';
import './SheetLedgers.css';

/**
 * A sheet's ledgers can be null. This type leaves null out, so a caller has to test for it first,
 * as StatSheet does.
 */
type Ledgers = NonNullable<UnitSheet['ledgers']>;
/**
 * Sets the order of the folds. The type rejects a name that is not a ledger, but it does not
 * notice a missing one: a new ledger stays hidden until it is listed here.
 */
const STATS: readonly (keyof Ledgers)[] = ['atk', 'hp', 'def'];

export function SheetLedgers({ ledgers }: { ledgers: Ledgers }) {
  return (
    <div className="ledgers">
      {STATS.map((stat) => (
        <Ledger key={stat} stat={stat} rows={ledgers[stat]} />
      ))}
    </div>
  );
}

function Ledger({ stat, rows }: { stat: keyof Ledgers; rows: readonly SheetLedgerRow[] }) {
  // Only rows with a note get a line under the table. If none is left, the whole list is omitted
  // instead of being drawn empty.
  const noted = rows.filter(({ note }) => note !== undefined);
  return (
    <Fold title={t('unit.ledger.summary', { stat: statParam(stat) })} data-ledger={stat}>
      <ColumnTable
        className="ledger"
        columns={columns()}
        rows={rows}
        rowKey={({ key }) => key}
        rowProps={({ kind }) => ({ 'data-kind': kind })}
      />
      {noted.length > 0 && (
        <ul className="ledger__notes dim small">
          {noted.map((row) => (
            <li key={row.key}>{ledgerNote(row)}</li>
          ))}
        </ul>
      )}
    </Fold>
  );
}

/**
 * A function and not a constant, so the labels are looked up at each render instead of once when
 * the module loads.
 */
const columns = (): TableColumn<SheetLedgerRow>[] => [
  { key: 'source', label: t('unit.ledger.col.source'), words: true, cell: ledgerLabel },
  {
    key: 'unscaled',
    label: t('unit.sheet.fullStrength'),
    cell: ({ unscaled, kind }) => ledgerNumber(unscaled, kind),
  },
  {
    key: 'factor',
    label: t('unit.ledger.col.factor'),
    // A row without a scale gives false, which React draws as nothing. The test is against null,
    // so a scale of 0 would still be shown.
    cell: ({ scale }) => scale !== null && `×${formatNumber(scale, { grouping: false })}`,
  },
  { key: 'ranked', label: t('unit.sheet.ranked'), cell: ({ ranked, kind }) => ledgerNumber(ranked, kind) },
];
