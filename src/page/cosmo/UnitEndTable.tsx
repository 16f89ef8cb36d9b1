// One side's units at the end of an attempt, as the server counted them.
import type { CosmoUnit } from '@orvane/shared';
import { Bar } from '../kit/bars.tsx';
import { formatInteger } from '../kit/formatters.ts';
import { ColumnTable, type TableColumn } from '../kit/lists/ColumnTable.tsx';
import { t } from '../kit/messages.tsx';
import { gameText } from '../kit/terms.ts';
import { Face } from './pieces.tsx';
import { count } from './words.ts';

interface UnitEndTableProps {
  units: readonly CosmoUnit[];
  /** A is the player's party, B the boss's side. */
  side: 'A' | 'B';
}

function yesNo(value: boolean | null): string {
  if (value === null) return t('cosmo.cell.none');
  return t(value ? 'cosmo.cell.yes' : 'cosmo.cell.no');
}

export function UnitEndTable({ units, side }: UnitEndTableProps) {
  return (
    <ColumnTable
      name={side === 'A' ? 'cosmo-party' : 'cosmo-boss'}
      className="unit-ends"
      columns={columns(units, side)}
      rows={units}
      // The index is the key, as the same summon can be listed twice. The order never changes.
      rowKey={(unit) => units.indexOf(unit)}
      none={t('cosmo.units.none')}
    />
  );
}

function columns(units: readonly CosmoUnit[], side: UnitEndTableProps['side']): TableColumn<CosmoUnit>[] {
  // The roster at the start says of each unit whether it is the boss. A unit with `boss` null joined later.
  const rosterKnown = units.some(({ boss }) => boss !== null);
  const most = units.reduce((top, { dealt }) => Math.max(top, dealt ?? 0), 1);
  const flag = (key: 'leader' | 'boss' | 'down'): TableColumn<CosmoUnit> => ({
    key,
    label: t(`cosmo.units.col.${key}`),
    cell: (unit) => yesNo(unit[key]),
    state: (unit) => (unit[key] === true ? null : 'empty'),
  });
  return [
    {
      key: 'unit',
      label: t('cosmo.units.col.unit'),
      words: true,
      cell: (unit) => <UnitName unit={unit} joined={side === 'B' && rosterKnown && unit.boss === null} />,
    },
    flag(side === 'A' ? 'leader' : 'boss'),
    {
      key: 'slot',
      label: t('cosmo.units.col.slot'),
      cell: ({ slot }) => count(slot === null ? null : slot + 1),
    },
    flag('down'),
    {
      key: 'hp',
      label: t('cosmo.units.col.hp'),
      cell: ({ hpEnd, hpMax }) =>
        hpEnd === null || hpMax === null
          ? t('cosmo.cell.none')
          : t('cosmo.units.hp', { end: formatInteger(hpEnd), max: formatInteger(hpMax) }),
    },
    {
      key: 'dealt',
      label: t('cosmo.units.col.dealt'),
      cell: ({ dealt }) => (
        <span className="damage" data-side={side === 'A' ? 'self' : 'opponent'}>
          <Bar value={(dealt ?? 0) / most} />
          <span className="strong">{count(dealt)}</span>
        </span>
      ),
    },
    { key: 'taken', label: t('cosmo.units.col.taken'), cell: ({ taken }) => count(taken) },
    {
      key: 'healed',
      label: t('cosmo.units.col.healed'),
      cell: ({ healed }) => count(healed),
      state: ({ healed }) => (healed === 0 ? 'empty' : null),
    },
  ];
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
          {/* The server has figures for a summon, but does not say which unit it is. */}
          {templateId === null ? t('cosmo.unit.summon') : t('cosmo.unit.id', { id: String(templateId) })}
        </span>
      )}
      {joined && <span className="small dim">{t('cosmo.units.joined')}</span>}
    </span>
  );
}
