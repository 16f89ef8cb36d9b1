// What each unit did in the fights that were read from their evidence, on average.
import type { FightRow, SideName, StatsReport } from '@orvane/shared';
import { DASH, FigureCell, NoRows, percent, UnitCell, unitNameProps, whole } from '../kit/cells.tsx';
import { Bar } from '../kit/figures.tsx';
import { formatFixed, formatInteger, joinSentences } from '../kit/formatters.ts';
import { unitLabel } from '../kit/labels.ts';
import { rich, t, wrap } from '../kit/messages.tsx';
import { SortHeaders } from '../kit/SortHeaders.tsx';
import { type SortColumn, sortRows, type TableSorting } from '../kit/sorting.ts';
import { Table } from '../kit/Table.tsx';
import { type TipContent, tipProps } from '../kit/tips.ts';

type Usage = StatsReport['fights'][SideName];

/** Fights read before falls were counted stay out of their figure. */
export function fallsCounted({ fights, fallsUnknown }: FightRow): number {
  return fights - fallsUnknown;
}

export function fallsPerFight(row: FightRow): number | null {
  return fallsCounted(row) === 0 ? null : row.falls / fallsCounted(row);
}

export function healingCounted({ fights, healingUnknown }: FightRow): number {
  return fights - healingUnknown;
}

/** Null where nothing was counted, or where all that is known is that something was healed. */
export function healingPerFight(row: FightRow): number | null {
  const { healingBounded, avgHealingGiven } = row;
  if (healingCounted(row) === 0 || (healingBounded > 0 && avgHealingGiven === 0)) return null;
  return avgHealingGiven;
}

export function fightColumns(): SortColumn<FightRow>[] {
  const explained = (key: 'healed' | 'falls') => {
    const label = t(`stats.col.${key}`);
    return { label, tip: { title: label, body: t(`stats.col.${key}.tip`) } };
  };
  const crit = t('common.col.crit');
  return [
    { key: 'unit', label: t('common.col.unit'), value: ({ name }) => name, first: 'asc' },
    { key: 'fights', label: t('stats.col.fights'), value: ({ fights }) => fights, first: 'desc' },
    { key: 'avgDamage', label: t('stats.col.damage'), value: (row) => row.avgDamage, first: 'desc' },
    { key: 'share', label: t('stats.col.share'), value: (row) => row.avgDamageShare, first: 'desc' },
    { key: 'avgTaken', label: t('stats.col.taken'), value: (row) => row.avgTaken, first: 'desc' },
    { key: 'avgHealing', value: healingPerFight, first: 'desc', ...explained('healed') },
    { key: 'kills', label: t('common.col.kills'), value: ({ kills }) => kills, first: 'desc' },
    { key: 'falls', value: fallsPerFight, first: 'desc', ...explained('falls') },
    {
      key: 'crit',
      label: crit,
      value: ({ critRate }) => critRate,
      first: 'desc',
      tip: { title: crit, body: t('stats.col.crit.tip') },
    },
    {
      key: 'biggestHit',
      label: t('common.col.biggestHit'),
      value: ({ biggestHit }) => biggestHit?.damage ?? null,
      first: 'desc',
    },
  ];
}

export function FightsTable({ usage, sorting }: { usage: Usage; sorting: TableSorting }) {
  const { rows, side, denominators } = usage;
  if (rows.length === 0)
    return (
      <NoRows>{t(denominators.pending > 0 ? 'stats.fights.noneSummarised' : 'stats.fights.none')}</NoRows>
    );
  const columns = fightColumns();
  const most = rows.reduce((top, { avgDamage }) => Math.max(top, avgDamage), 1);
  return (
    <Table name="fights">
      <thead>
        <tr>
          <SortHeaders columns={columns} sorting={sorting} />
        </tr>
      </thead>
      <tbody>
        {sortRows(rows, columns, sorting.sort).map((row) => (
          <tr key={row.templateId} data-unit={row.templateId} {...tipProps(fightTip(row))}>
            <td>
              <UnitCell unit={row} side={side} />
            </td>
            <FigureCell>{formatInteger(row.fights)}</FigureCell>
            <td className="num">
              <span className="damage">
                <Bar value={row.avgDamage / most} side={side} />
                <span className="strong">{whole(row.avgDamage)}</span>
              </span>
            </td>
            <FigureCell empty={row.avgDamageShare === null}>
              {row.avgDamageShare === null ? DASH : percent(row.avgDamageShare)}
            </FigureCell>
            <FigureCell>{whole(row.avgTaken)}</FigureCell>
            <FigureCell
              empty={row.avgHealingGiven === 0 && row.healingBounded === 0 && row.healingUnknown === 0}
              unknown={row.healingBounded > 0 || row.healingUnknown > 0}
            >
              {healingCell(row)}
            </FigureCell>
            <FigureCell empty={row.kills === 0}>
              {row.kills === 0 ? DASH : formatInteger(row.kills)}
            </FigureCell>
            <FigureCell empty={row.falls === 0 && row.fallsUnknown === 0} unknown={row.fallsUnknown > 0}>
              {fallsCell(row)}
            </FigureCell>
            <FigureCell empty={row.critRate === null}>
              {row.critRate === null ? DASH : percent(row.critRate)}
            </FigureCell>
            <FigureCell empty={row.biggestHit === null}>
              <BiggestHit hit={row.biggestHit} />
            </FigureCell>
          </tr>
        ))}
      </tbody>
    </Table>
  );
}

export function fallsCell(row: FightRow): string {
  const counted = fallsCounted(row);
  if (counted === 0) return t('stats.cell.unknown');
  if (row.falls === 0 && row.fallsUnknown === 0) return DASH;
  return `${formatInteger(row.falls)}/${formatInteger(counted)}`;
}

export function healingCell(row: FightRow): string {
  const healing = healingPerFight(row);
  if (healing === null) return t('stats.cell.unknown');
  if (row.healingBounded > 0) return t('stats.cell.atLeast', { value: whole(healing) });
  return healing === 0 && row.healingUnknown === 0 ? DASH : whole(healing);
}

function BiggestHit({ hit }: { hit: FightRow['biggestHit'] }) {
  if (hit === null) return DASH;
  const damage = whole(hit.damage);
  if (hit.target === null) return damage;
  const target = <span {...unitNameProps(hit.target)}>{unitLabel(hit.target)}</span>;
  return rich('stats.fights.biggestOn', { damage, target }, { dim: wrap('span', { className: 'dim' }) });
}

function fightTip(row: FightRow): TipContent {
  const { fights, hits, crits, healingBounded, healingUnknown, kills, falls, fallsUnknown, biggestHit } = row;
  const counted = fallsCounted(row);
  return {
    title: unitLabel(row),
    meta: [
      t('stats.fights.tip.fights', { fights, turns: formatFixed(row.avgTurns, 1) }),
      t('stats.fights.tip.damage', { damage: whole(row.avgDamage), effective: whole(row.avgEffective) }),
      t('stats.fights.tip.hits', { hits, crits }),
      healingBounded > 0 && t('stats.fights.tip.healingBounded', { n: healingBounded }),
      healingUnknown > 0 && t('stats.fights.tip.healingUnknown', { n: healingUnknown }),
      kills > 0 && t('stats.fights.tip.kills', { n: kills }),
      counted > 0 &&
        (falls > 0 || fallsUnknown > 0) &&
        t('stats.fights.tip.falls', { falls, fights: counted }),
      fallsUnknown > 0 && t('stats.fights.tip.fallsUnknown', { n: fallsUnknown }),
      biggestHit !== null && biggestHitFact(biggestHit),
    ],
  };
}

export function biggestHitFact({
  damage,
  matchId,
  target,
  skillName,
}: NonNullable<FightRow['biggestHit']>): string {
  const facts = { damage: whole(damage), match: matchId };
  if (target === null)
    return skillName === null
      ? t('stats.fights.tip.biggest', facts)
      : t('stats.fights.tip.biggestWith', { ...facts, skill: skillName });
  const on = { ...facts, target: unitLabel(target) };
  return skillName === null
    ? t('stats.fights.tip.biggestOn', on)
    : t('stats.fights.tip.biggestOnWith', { ...on, skill: skillName });
}

export function fightsSentence({ side, rows, denominators }: Usage): string {
  const { withFight, qualifying, pending, noFight } = denominators;
  const falls = rows.some(({ fallsUnknown }) => fallsUnknown > 0);
  const healing = rows.some(({ healingUnknown }) => healingUnknown > 0);
  return joinSentences([
    t('stats-text.fights', { side, withFight, qualifying }),
    pending > 0 ? t('stats-text.fights.pending', { n: pending }) : null,
    noFight > 0 ? t('stats-text.fights.unreadable', { n: noFight }) : null,
    falls && healing
      ? t('stats-text.fights.fallsHealing')
      : falls
        ? t('stats-text.fights.falls')
        : healing
          ? t('stats-text.fights.healing')
          : null,
  ]);
}
