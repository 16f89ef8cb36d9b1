// How the three figures that ranked play scales are built, source by source.
import { mark, type SheetLedgerRow, type UnitSheet } from '@orvane/shared';
import { Fold } from '../kit/Fold.tsx';
import { formatNumber } from '../kit/formatters.ts';
import { ledgerNumber } from '../kit/labels.ts';
import { t } from '../kit/messages.tsx';
import { Table } from '../kit/Table.tsx';
import { ledgerLabel, ledgerNote, statParam } from './sheet.ts';
import './SheetLedgers.css';

/**
 * Draws a foldable table for each of three stats, with one row for each source of the figure. The
 * ledgers come in ready-made: a row already holds its unscaled value, its factor and its ranked
 * value, and nothing is added up or multiplied here. Rows that carry a note are listed again below
 * their table. The type leaves out the empty case, so a caller must check that a sheet has ledgers
 * first.
 */
type Ledgers = NonNullable<UnitSheet['ledgers']>;
/**
 * Sets which ledgers are drawn and in what order. The `satisfies` check rejects a name that is not
 * a ledger, but does not notice a ledger that is left out here.
 */
const STATS = ['atk', 'hp', 'def'] as const satisfies (keyof Ledgers)[];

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
  // Keeps the order of the table. With none left, the list is omitted as a whole. In the table
  // itself, a factor of null leaves its cell blank, whereas 0 would still be written.
  const noted = rows.filter(({ note }) => note !== undefined);
  return (
    <Fold title={t('unit.ledger.summary', { stat: statParam(stat) })} {...mark('ledger', stat)}>
      <Table className="ledger">
        <thead>
          <tr>
            <th scope="col">{t('unit.ledger.col.source')}</th>
            <th scope="col" className="num">
              {t('unit.sheet.fullStrength')}
            </th>
            <th scope="col" className="num">
              {t('unit.ledger.col.factor')}
            </th>
            <th scope="col" className="num">
              {t('unit.sheet.ranked')}
            </th>
          </tr>
        </thead>
        <tbody>
          {rows.map((row) => (
            <tr key={row.key} data-kind={row.kind}>
              <td>{ledgerLabel(row)}</td>
              <td className="num mute">{ledgerNumber(row.unscaled, row.kind)}</td>
              <td className="num mute">
                {row.scale !== null && `×${formatNumber(row.scale, { grouping: false })}`}
              </td>
              <td className="num">{ledgerNumber(row.ranked, row.kind)}</td>
            </tr>
          ))}
        </tbody>
      </Table>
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
