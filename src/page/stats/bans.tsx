// What both sides banned, before the draft and in it.
import type { BanRow, StatsReport } from '@orvane/shared';
import { useState } from 'react';
import { joinSentences } from '../kit/formatters.ts';
import { ColumnTable, type TableColumn } from '../kit/lists/ColumnTable.tsx';
import { countColumn, unitColumn } from '../kit/lists/cells.tsx';
import { useTableSort } from '../kit/lists/sorting.ts';
import { t } from '../kit/messages.tsx';

type Bans = StatsReport['bans'];

function banTableColumns(): TableColumn<BanRow>[] {
  return [
    unitColumn(t('common.col.unit'), ({ unit }) => unit),
    countColumn('self', t('stats.col.bannedBySelf'), ({ self }) => self),
    countColumn('opponent', t('stats.col.bannedByOpponent'), ({ opponent }) => opponent),
    countColumn('total', t('stats.col.total'), ({ total }) => total),
  ];
}

const markUnit = ({ unit }: BanRow) => ({ 'data-unit': unit.templateId });

/** A table for the bans before the draft, and one for those in it. Both are sorted together. */
export function BansTables({ usage }: { usage: Bans }) {
  const sorting = useTableSort();
  // Made once, so that the memoized rows are not drawn again when the table is sorted.
  const [columns] = useState(banTableColumns);
  const table = (phase: BanRow['phase'], title: string, none: string) => (
    <div>
      <h3>{title}</h3>
      <ColumnTable
        name={phase}
        long
        columns={columns}
        rows={usage.rows.filter((row) => row.phase === phase)}
        rowKey={({ unit }) => unit.templateId}
        rowProps={markUnit}
        none={none}
        sorting={sorting}
      />
    </div>
  );
  return (
    <div className="stats__pair">
      {table('preBan', t('stats.bans.preBan'), t('stats.bans.noPreBan'))}
      {table('draftBan', t('stats.bans.draftBan'), t('stats.bans.noDraftBan'))}
    </div>
  );
}

export function bansSentence({ denominators: { preBan, draftBan } }: Bans): string {
  const sentence = (phase: 'pre' | 'draft', { complete, unknownOrPartial: leftOut }: typeof preBan) =>
    leftOut > 0
      ? t(`stats-text.bans.${phase}.leftOut`, { complete, leftOut })
      : t(`stats-text.bans.${phase}`, { complete });
  return joinSentences([sentence('pre', preBan), sentence('draft', draftBan)]);
}
