// The sentences and words of a stat sheet: how its figures were made, and what the rotation ban does to them.
import type { SheetLedgerRow, SheetRotation, SheetStat, UnitSheet } from '@orvane/shared';
import type { ReactElement } from 'react';
import { formatPercent, formatPercentValue, formatRating, joinSentences } from '../../kit/formatters.ts';
import { sheetNumber } from '../../kit/labels.ts';
import { hold } from '../../kit/message-tags.ts';
import { englishNode, formatCoded, has, rich, type TextNode, t } from '../../kit/messages.tsx';
import { SHEET_STAT_TERM, termParam } from '../../kit/terms.ts';

type Penalty = NonNullable<SheetRotation['penalty']>;
export type PenaltyFigure = Penalty['figures'][number];

export function candidateSentence(sheet: UnitSheet): string {
  const { revision, completedSets: sets, combatPotentials: combat, accountRates } = sheet;
  const facts = { revision: revision.slice(0, 8), sets, combat };
  if (accountRates === null) return t('unit.sheet.note.candidate', facts);
  const rate = (value: number) => formatPercentValue(value / 100, { maxDecimals: 2, grouping: false });
  const { atk, hp, def } = accountRates;
  return t('unit.sheet.note.candidateRates', { ...facts, atk: rate(atk), hp: rate(hp), def: rate(def) });
}

/** A note on how the figures were computed. */
export function sheetNote(sheet: UnitSheet): string {
  const other = sheet.accountFlats === null ? 'unit.sheet.note.fullStrength' : 'unit.sheet.note.inGame';
  return joinSentences([t('unit.sheet.note.ranked'), t(other), candidateSentence(sheet)]);
}

/** Says that the rotation ban applies, with the tier and the rating if they are known. */
export function appliesSentence({ tier, rating }: SheetRotation, penalty: Penalty): ReactElement {
  const figures = {
    n: penalty.level,
    rate: formatPercent(-penalty.totalRate),
    tier: tier?.label ?? '',
    rating: formatRating(rating),
  };
  const where = tier === null ? 'appliesThisTier' : 'applies';
  return rich(`unit.rotation.${where}${rating === null ? '' : 'Rating'}`, figures, { hold });
}

/** Says that the ban does not apply, with the reason and the unit's stacks if they are known. */
export function noPenaltySentence({ level, tier, reason }: SheetRotation): string {
  const stacks = level !== null && level > 0 && tier !== null ? { n: level, tier: tier.label } : null;
  if (reason === null)
    return stacks === null ? t('unit.rotation.noPenalty') : t('unit.rotation.noPenaltyStacks', stacks);
  const words = { reason: formatCoded(reason) };
  return stacks === null
    ? t('unit.rotation.reason', words)
    : t('unit.rotation.reasonStacks', { ...words, ...stacks });
}

/** A figure without the ban and with it. */
export function penaltyNumbers({ kind, baseline, adjusted }: PenaltyFigure) {
  const isPercent = kind === 'points';
  return { baseline: sheetNumber(baseline, isPercent), adjusted: sheetNumber(adjusted, isPercent) };
}

export function statParam(stat: SheetStat): string {
  return termParam(SHEET_STAT_TERM[stat]);
}

/** The row's translated words. Null for a new row without a translation: its own English words are shown instead. */
function ledgerWords({ key }: SheetLedgerRow): { label: string | null; note: string | null } {
  const word = (id: string) => (has(id) ? t(id) : null);
  return { label: word(`unit.ledger.label.${key}`), note: word(`unit.ledger.note.${key}`) };
}

export function ledgerLabel(row: SheetLedgerRow): TextNode {
  return ledgerWords(row).label ?? englishNode(row.label);
}

export function ledgerNote(row: SheetLedgerRow): ReactElement {
  const note = ledgerWords(row).note ?? englishNode(row.note ?? '');
  return rich('unit.ledger.noteLine', { label: ledgerLabel(row), note });
}
