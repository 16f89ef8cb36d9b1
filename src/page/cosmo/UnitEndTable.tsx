// One side's units at the end of an attempt, as the server counted them.
import type { CosmoUnit } from '@orvane/shared';
import { FigureCell } from '../kit/cells.tsx';
import { Bar } from '../kit/figures.tsx';
import { formatInteger } from '../kit/formatters.ts';
import { t } from '../kit/messages.tsx';
import { Table } from '../kit/Table.tsx';
import { gameText } from '../kit/terms.ts';
import { Face } from './pieces.tsx';

export interface UnitEndTableProps {
  units: readonly CosmoUnit[];
  /** A is the player's party, B the boss's side. */
  side: 'A' | 'B';
}

export function columns(side: UnitEndTableProps['side']) {
  return [
    'unit',
    side === 'A' ? 'leader' : 'boss',
    'slot',
    'down',
    'hp',
    'dealt',
    'taken',
    'healed',
  ] as const;
}

export function count(value: number | null): string {
  return value === null ? t('cosmo.cell.none') : formatInteger(value);
}

export function yesNo(value: boolean | null): string {
  if (value === null) return t('cosmo.cell.none');
  return t(value ? 'cosmo.cell.yes' : 'cosmo.cell.no');
}

export function UnitEndTable({ units, side }: UnitEndTableProps) {
  if (units.length === 0) return <p className="mute">{t('cosmo.units.none')}</p>;
  const rosterKnown = units.some(({ boss }) => boss !== null);
  const most = units.reduce((top, { dealt }) => Math.max(top, dealt ?? 0), 1);
  return (
    <Table name={side === 'A' ? 'cosmo-party' : 'cosmo-boss'}>
      <thead>
        <tr>
          {columns(side).map((key) => (
            <th key={key} scope="col" className={key === 'unit' ? undefined : 'num'}>
              {t(`cosmo.units.col.${key}`)}
            </th>
          ))}
        </tr>
      </thead>
      <tbody>
        {units.map((unit, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a summon may stand on a side twice, and the order is fixed
          <tr key={at}>
            <td>
              <UnitName unit={unit} joined={side === 'B' && rosterKnown && unit.boss === null} />
            </td>
            <FlagCell value={side === 'A' ? unit.leader : unit.boss} />
            <FigureCell>
              {unit.slot === null ? t('cosmo.cell.none') : formatInteger(unit.slot + 1)}
            </FigureCell>
            <FlagCell value={unit.down} />
            <FigureCell>
              {unit.hpEnd === null || unit.hpMax === null
                ? t('cosmo.cell.none')
                : t('cosmo.units.hp', { end: formatInteger(unit.hpEnd), max: formatInteger(unit.hpMax) })}
            </FigureCell>
            <td className="num">
              <span className="damage" data-side={side === 'A' ? 'self' : 'opponent'}>
                <Bar value={(unit.dealt ?? 0) / most} />
                <span className="strong">{count(unit.dealt)}</span>
              </span>
            </td>
            <FigureCell>{count(unit.taken)}</FigureCell>
            <FigureCell empty={unit.healed === 0}>{count(unit.healed)}</FigureCell>
          </tr>
        ))}
      </tbody>
    </Table>
  );
}

function FlagCell({ value }: { value: boolean | null }) {
  return <FigureCell empty={value !== true}>{yesNo(value)}</FigureCell>;
}

function UnitName({ unit, joined }: { unit: CosmoUnit; joined: boolean }) {
  const { name, templateId, side, down } = unit;
  return (
    <span className="unit-cell">
      <Face unit={unit} side={side === 'A' ? 'self' : 'opponent'} size={26} down={down === true} />
      {name !== null ? (
        <span {...gameText()}>{name}</span>
      ) : (
        <span>
          {templateId === null ? t('cosmo.unit.summon') : t('cosmo.unit.id', { id: String(templateId) })}
        </span>
      )}
      {joined && <span className="small dim">{t('cosmo.units.joined')}</span>}
    </span>
  );
}
