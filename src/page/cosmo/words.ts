// Bosses, seasons, outcomes and figures of the Cosmo Gate in words.
import type { AttemptOutcome, CosmoAttemptRow, CosmoSeason, UnitRef } from '@orvane/shared';
import { formatInteger, formatPercentValue } from '../kit/formatters.ts';
import { t } from '../kit/messages.tsx';
import { gameText } from '../kit/terms.ts';

/** In the order of the filter's options. */
export const OUTCOMES: readonly AttemptOutcome[] = [
  'cleared',
  'turn-limit',
  'wiped',
  'gave-up',
  'ended',
  'unknown',
];

/** Stands for the name of a unit of which nothing is known. */
export const UNKNOWN_FACE = '?';

type Times = Pick<CosmoAttemptRow, 'requestedAt' | 'startedAt' | 'endedAt'>;

/** The first known time of an attempt, in milliseconds. */
export function attemptTime({ requestedAt, startedAt, endedAt }: Times): number | null {
  const at = Date.parse(requestedAt ?? startedAt ?? endedAt ?? '');
  return Number.isNaN(at) ? null : at;
}

export function scored<Row extends Pick<CosmoAttemptRow, 'gaveUp' | 'score'>>(
  row: Row,
): row is Row & { score: number } {
  return !row.gaveUp && row.score !== null;
}

export function turnRange(rows: readonly Pick<CosmoAttemptRow, 'turns'>[]) {
  const turns = rows.flatMap((row) => row.turns ?? []);
  return turns.length === 0 ? null : { low: Math.min(...turns), high: Math.max(...turns) };
}

/** A count, or a dash if it is unknown. */
export function count(value: number | null): string {
  return value === null ? t('cosmo.cell.none') : formatInteger(value);
}

export function formatScore(score: number): string {
  return formatInteger(score);
}

/** The damage share of a boss's whole health. */
export const WHOLE = 10_000;

/** A share in ten-thousandths. */
export function formatShare(share: number): string {
  return formatPercentValue(share / 100, { decimals: 2 });
}

export function outcomeLabel(outcome: AttemptOutcome): string {
  return t(`cosmo.outcome.${outcome}`);
}

export function bossLabel(boss: Pick<UnitRef, 'name'> | null, raidGroup: number | null): string {
  if (boss !== null && boss.name !== null) return boss.name;
  return raidGroup === null ? t('cosmo.boss.unknown') : t('cosmo.boss.unnamed', { id: String(raidGroup) });
}

export interface BossName {
  text: string;
  /** The attributes of game text, if the name comes from the game. */
  marks: Readonly<Record<string, string>>;
}

export function bossName(boss: Pick<UnitRef, 'name'> | null, raidGroup: number | null): BossName {
  const isNamed = boss !== null && boss.name !== null;
  return { text: bossLabel(boss, raidGroup), marks: isNamed ? gameText() : {} };
}

/** Null for an attempt that belongs to no known season. */
export function seasonLabel(season: CosmoSeason | null): string | null {
  if (season === null) return null;
  const { id, series, number } = season;
  return series !== null && number !== null
    ? t(`cosmo.season.${series}`, { n: String(number) })
    : t('cosmo.season.id', { id: String(id) });
}

export function stepAndEx(step: number | null, exStage: number | null): string {
  return t('cosmo.stepAndEx', { step: stepText(step), ex: exText(exStage) });
}

function stepText(step: number | null): string {
  return step === null ? t('cosmo.step.unknown') : t('cosmo.step.n', { n: String(step) });
}

export function exText(exStage: number | null): string {
  return exStage === null ? t('cosmo.ex.unknown') : t('cosmo.ex.n', { n: String(exStage) });
}

/** A unit's name, or its id if it has no name. */
export function memberName({ name, templateId }: { name: string | null; templateId: number | null }): string {
  if (name !== null) return name;
  return templateId === null ? t('cosmo.unit.unknown') : t('cosmo.unit.id', { id: String(templateId) });
}
