// What each unit did in the fights that were read from their evidence, on average.
import type { FightRow, SideName, StatsReport } from '@orvane/shared';
import { Bar } from '../kit/bars.tsx';
import { formatFixed, formatInteger, joinSentences, NOTHING } from '../kit/formatters.ts';
import { unitLabel } from '../kit/labels.ts';
import { SortedTable, type TableColumn } from '../kit/lists/ColumnTable.tsx';
import { countColumn, LeadFigure, percent, unitColumn, whole } from '../kit/lists/cells.tsx';
import { dim } from '../kit/message-tags.ts';
import { rich, t } from '../kit/messages.tsx';
import { type TipContent, tipItem } from '../kit/tips.ts';
import { unitNameProps } from '../kit/units.tsx';

/**
 * Builds the table of average figures per unit for one side, with a tip for each row and a
 * sentence on what was left out. Falls and healing can be missing from some of a unit's fights, so
 * small helpers first work out how many fights have a count. The columns, the cells and the tip
 * share these helpers or the same raw counts. Throughout, an unknown figure is kept apart from a
 * real zero: the first is said in words, the second is a dash where no fight is in doubt.
 */
type Usage = StatsReport['fights'][SideName];

/** How many fights have a count of falls. Older records of fights lack it. */
function fallsCounted({ fights, fallsUnknown }: FightRow): number {
  return fights - fallsUnknown;
}

function fallsPerFight(row: FightRow): number | null {
  // Divides by the counted fights and not by all of them. With 5 fights, 2 of them unknown, and 1
  // fall, the result is 1/3. If all 5 are unknown there is nothing to divide by, hence null.
  return fallsCounted(row) === 0 ? null : row.falls / fallsCounted(row);
}

function healingCounted({ fights, healingUnknown }: FightRow): number {
  // Used only to tell whether any fight has a figure. The average itself comes ready from the
  // report.
  return fights - healingUnknown;
}

/** Null if no fight has a count, or if it is only known that something was healed but not how much. */
function healingPerFight(row: FightRow): number | null {
  const { healingBounded, avgHealingGiven } = row;
  // An average of 0 counts as a real zero only if no fight is bounded. A bounded fight did have
  // healing, so 0 would be false there.
  if (healingCounted(row) === 0 || (healingBounded > 0 && avgHealingGiven === 0)) return null;
  return avgHealingGiven;
}

function fightColumns({ rows, side }: Usage): TableColumn<FightRow>[] {
  // The highest average on this side is the full bar. With averages of 8000 and 2000 the bars get
  // 1 and 0.25. The bars are therefore comparable within the table, not between the two sides. The
  // starting 0 lets `reduce` run on an empty list.
  const most = rows.reduce((top, { avgDamage }) => Math.max(top, avgDamage), 0);
  return [
    unitColumn(t('common.col.unit'), (row) => row, side),
    countColumn('fights', t('stats.col.fights'), ({ fights }) => fights),
    {
      key: 'avgDamage',
      label: t('stats.col.damage'),
      value: ({ avgDamage }) => avgDamage,
      cell: ({ avgDamage }) => (
        <span className="damage">
          <Bar value={avgDamage / most} side={side} />
          <span className="strong">{whole(avgDamage)}</span>
        </span>
      ),
    },
    shareColumn('share', t('stats.col.share'), ({ avgDamageShare }) => avgDamageShare),
    {
      key: 'avgTaken',
      label: t('stats.col.taken'),
      value: ({ avgTaken }) => avgTaken,
      cell: ({ avgTaken }) => whole(avgTaken),
    },
    {
      key: 'avgHealing',
      label: t('stats.col.healed'),
      help: t('stats.col.healed.tip'),
      value: healingPerFight,
      cell: healingCell,
      // Doubt comes before emptiness: a row with one unknown fight is marked 'unknown' even if its
      // average is 0 or the cell shows a number.
      state: ({ healingBounded, healingUnknown, avgHealingGiven }) =>
        healingBounded > 0 || healingUnknown > 0 ? 'unknown' : avgHealingGiven === 0 ? 'empty' : null,
    },
    {
      ...countColumn('kills', t('common.col.kills'), ({ kills }) => kills),
      // A dash and not 0, as in the other columns.
      cell: ({ kills }) => (kills === 0 ? NOTHING : formatInteger(kills)),
    },
    {
      key: 'falls',
      label: t('stats.col.falls'),
      help: t('stats.col.falls.tip'),
      value: fallsPerFight,
      cell: fallsCell,
      // 'empty' needs 0 falls with all fights counted, the same condition under which `fallsCell`
      // draws its dash.
      state: ({ falls, fallsUnknown }) => (fallsUnknown > 0 ? 'unknown' : falls === 0 ? 'empty' : null),
    },
    {
      ...shareColumn('crit', t('common.col.crit'), ({ critRate }) => critRate),
      help: t('stats.col.crit.tip'),
    },
    {
      key: 'biggestHit',
      label: t('common.col.biggestHit'),
      // The bare damage, as the cell may also name the target and that text is no number to sort
      // by.
      value: ({ biggestHit }) => biggestHit?.damage ?? null,
      cell: ({ biggestHit }) => <BiggestHit hit={biggestHit} />,
      state: ({ biggestHit }) => (biggestHit === null ? 'empty' : null),
    },
  ];
}

/**
 * One function gives the value, the cell and the state, so the dash and the 'empty' mark come
 * together. Only null counts as missing: a share of 0 is shown as a percentage.
 */
function shareColumn(
  key: string,
  label: string,
  share: (row: FightRow) => number | null,
): TableColumn<FightRow> {
  return {
    key,
    label,
    value: share,
    cell(row) {
      const ratio = share(row);
      return ratio === null ? NOTHING : percent(ratio);
    },
    state: (row) => (share(row) === null ? 'empty' : null),
  };
}

/**
 * Without rows, the text depends on `pending`: fights that are still pending get other words than
 * no fights at all.
 */
export function FightsTable({ usage }: { usage: Usage }) {
  return (
    <SortedTable
      name="fights"
      long
      columns={fightColumns(usage)}
      rows={usage.rows}
      rowKey={({ templateId }) => templateId}
      rowProps={(row) => ({ 'data-unit': row.templateId, ...tipItem(fightTip(row)) })}
      none={t(usage.denominators.pending > 0 ? 'stats.fights.noneSummarised' : 'stats.fights.none')}
    />
  );
}

function fallsCell(row: FightRow): string {
  // The order of the checks matters. With 5 fights, all unknown, `falls` of 0 says nothing, so the
  // unknown case comes first. With 2 unknown and no falls the cell reads 0/3, and only with none
  // unknown does it become a dash.
  const counted = fallsCounted(row);
  if (counted === 0) return t('stats.cell.unknown');
  if (row.falls === 0 && row.fallsUnknown === 0) return NOTHING;
  return `${formatInteger(row.falls)}/${formatInteger(counted)}`;
}

function healingCell(row: FightRow): string {
  // Null covers both cases without a usable figure. After that, one bounded fight is enough to
  // make the average a lower limit, shown as "at least". A zero with some fights unknown stays a
  // written zero, since the dash stands for a full count.
  const healing = healingPerFight(row);
  if (healing === null) return t('stats.cell.unknown');
  if (row.healingBounded > 0) return t('stats.cell.atLeast', { value: whole(healing) });
  return healing === 0 && row.healingUnknown === 0 ? NOTHING : whole(healing);
}

/**
 * Without a known target the figure stands alone. Otherwise the message places both elements, so
 * that each language can set its own word order.
 */
function BiggestHit({ hit }: { hit: FightRow['biggestHit'] }) {
  if (hit === null) return <LeadFigure>{NOTHING}</LeadFigure>;
  const damage = <LeadFigure>{whole(hit.damage)}</LeadFigure>;
  if (hit.target === null) return damage;
  const target = <span {...unitNameProps(hit.target)}>{unitLabel(hit.target)}</span>;
  return rich('stats.fights.biggestOn', { damage, target }, { dim });
}

function fightTip(row: FightRow): TipContent {
  const { fights, hits, crits, healingBounded, healingUnknown, kills, falls, fallsUnknown, biggestHit } = row;
  // The tip states falls over the counted fights. With 5 fights, 2 unknown and no falls it still
  // gives 0 in 3, beside the line on the 2 unknown. If nothing fell and nothing is unknown, both
  // lines are left out.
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

/**
 * Target and skill can each be missing, which makes four cases. Each has a whole message of its
 * own, so no sentence is put together from pieces. The match is named only here, not in the cell.
 */
function biggestHitFact({ damage, matchId, target, skillName }: NonNullable<FightRow['biggestHit']>): string {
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
  // One row with a gap is enough for the note, which speaks of the table as a whole. If both falls
  // and healing have gaps, a single message covers them and the reader isn't told twice.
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
