// What the week's rotation-ban list takes from a unit's ranked sheet.
import {
  RANKED_TIER_TABLE,
  rotationApplies,
  type TierBracket,
  type TierTable,
  tierForRating,
} from './tier-table.ts';
import type { RankedSheet, SheetStat } from './types.ts';

type PenaltyStat = Exclude<SheetStat, 'crit_rate' | 'crit_dmg'>;

interface PenaltyFigure {
  stat: PenaltyStat;
  /** A "rate" lowers the value by a part of itself, "points" by a fixed amount. */
  kind: 'rate' | 'points';
  baseline: number;
  modifier: number;
  adjusted: number;
}

interface RotationPenalty {
  level: number;
  stackRate: number;
  totalRate: number;
  figures: PenaltyFigure[];
  /** The same figures again, to look one up by its stat. */
  baseline: Record<PenaltyStat, number>;
  adjusted: Record<PenaltyStat, number>;
  /** In English, like the reason below. */
  note: string;
}

type RotationCode =
  | 'list-not-observed'
  | 'level-out-of-range'
  | 'no-stacks'
  | 'no-rating'
  | 'below-tier'
  | 'sheet-held'
  | 'applies';

export interface RotationLayer {
  level: number | null;
  tier: TierBracket | null;
  applies: boolean;
  penalty: RotationPenalty | null;
  code: RotationCode;
  /** In English, empty when the penalty applies. The page has its own text for each code. */
  reason: string;
}

/** The most stacks that a unit on the rotation list can have. */
export const ROTATION_BAN_MAX_LEVEL = 4;
const ROTATION_BAN_STACK_RATE = 0.1;

const PENALTY_KINDS: readonly (readonly [PenaltyStat, 'rate' | 'points'])[] = [
  ['atk', 'rate'],
  ['hp', 'rate'],
  ['def', 'rate'],
  ['spd', 'rate'],
  ['eff_rate', 'points'],
  ['eff_resist', 'points'],
];

const NOTE =
  'Applied in battle as additive combat modifiers (ban effect rows −1000 bp per stack on the ATK/HP/DEF/SPD rate bucket and on Effect Hit/RES). The adjusted column is our arithmetic on the floored ranked baseline, not a value the game displays; other in-battle buffs share the same bucket.';

/** How 1 to 4 stacks lower a sheet; null when the sheet lacks a figure. Any other number of stacks throws. */
export function rotationPenalty({ result }: RankedSheet, level: number): RotationPenalty | null {
  if (!Number.isInteger(level) || level < 1 || level > ROTATION_BAN_MAX_LEVEL) {
    throw new RangeError(`Rotation ban level must be an integer 1..${ROTATION_BAN_MAX_LEVEL}, got ${level}`);
  }
  // The same rate in whole units of 1/10000: with doubles, some figures would come out one less.
  const basisPoints = -1000 * level;
  const figures: PenaltyFigure[] = [];
  for (const [stat, kind] of PENALTY_KINDS) {
    const baseline = result?.values[stat];
    if (baseline === undefined || !Number.isFinite(baseline)) return null;
    const adjusted =
      kind === 'rate'
        ? Math.floor((baseline * (10_000 + basisPoints)) / 10_000)
        : Math.max(0, Math.round(baseline * 10_000) + basisPoints) / 10_000;
    figures.push({ stat, kind, baseline, modifier: basisPoints / 10_000, adjusted });
  }
  const byStat = (value: (figure: PenaltyFigure) => number) =>
    Object.fromEntries(figures.map((figure) => [figure.stat, value(figure)])) as Record<PenaltyStat, number>;
  return {
    level,
    stackRate: ROTATION_BAN_STACK_RATE,
    totalRate: level * ROTATION_BAN_STACK_RATE,
    figures,
    baseline: byStat((figure) => figure.baseline),
    adjusted: byStat((figure) => figure.adjusted),
    note: NOTE,
  };
}

/** Whether and how the rotation list lowers a unit's sheet. `level` is null when no list was observed. */
export function rotationLayer(
  sheet: RankedSheet,
  input: { level: number | null; rating: number | null; table: TierTable | null },
): RotationLayer {
  const { level, rating } = input;
  const table = input.table ?? RANKED_TIER_TABLE;
  const tier = tierForRating(rating, table);
  const spared = (code: RotationCode, reason: string): RotationLayer => ({
    level,
    tier,
    applies: false,
    penalty: null,
    code,
    reason,
  });
  if (level === null) {
    return spared(
      'list-not-observed',
      "The week's rotation list was not observed for this match; the unit's stacks are unknown.",
    );
  }
  if (!Number.isInteger(level) || level < 0 || level > ROTATION_BAN_MAX_LEVEL) {
    return spared(
      'level-out-of-range',
      `The week's rotation list gives this unit ${level} stacks, not a whole number from 0 to ${ROTATION_BAN_MAX_LEVEL}; the list entry needs review.`,
    );
  }
  if (level === 0) return spared('no-stacks', "Checked against the week's list: no stacks, no penalty.");
  if (tier === null) {
    return spared(
      'no-rating',
      'No rating is known for this player, so the tier that gates the penalty is unknown.',
    );
  }
  if (!rotationApplies(tier, table)) {
    return spared(
      'below-tier',
      `The penalty applies from Platinum; this player's rating puts them in ${tier.tier}.`,
    );
  }
  const penalty = rotationPenalty(sheet, level);
  if (penalty === null) {
    return spared('sheet-held', 'The sheet is held, so there is no baseline to adjust.');
  }
  return { level, tier, applies: true, penalty, code: 'applies', reason: '' };
}
