// Ranked tiers, and the penalty that the week's rotation list puts on a unit from Platinum on.
import type { RankedSheet, SheetStat } from './types.ts';
import { isRecord } from './values.ts';

/** Lowest first. */
const TIER_NAMES = [
  'bronze',
  'silver',
  'gold',
  'platinum',
  'diamond',
  'master',
  'grandmaster',
  'eternium',
] as const;
type TierName = (typeof TIER_NAMES)[number];

export interface TierBracket {
  tier: TierName;
  /** 1 is the highest division of a tier. */
  division: number;
  scoreMin: number;
  rotationBan: boolean;
}

export interface TierTable {
  source: string;
  /** By ascending `scoreMin`. */
  brackets: TierBracket[];
}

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
  baseline: Record<PenaltyStat, number>;
  adjusted: Record<PenaltyStat, number>;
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
  /** Empty when the penalty applies. */
  reason: string;
}

const ROTATION_BAN_TIER_FROM: TierName = 'platinum';

/** The lowest rating of each division, from the lowest division up to the first. */
const TIER_FLOORS: Readonly<Record<TierName, readonly number[]>> = {
  bronze: [0, 25, 50, 75, 100, 150],
  silver: [200, 300, 400],
  gold: [500, 650, 800],
  platinum: [1000, 1200, 1400],
  diamond: [1600, 1900, 2200],
  master: [2400, 2700, 3000],
  grandmaster: [3200, 3500, 3800],
  eternium: [4000],
};

/** The tiers as the game had them when this was built. */
export const RANKED_TIER_TABLE: TierTable = {
  source: 'game client ranked tier table, group 900',
  brackets: TIER_NAMES.flatMap((tier) =>
    TIER_FLOORS[tier].map((scoreMin, index, floors) => ({
      tier,
      division: floors.length - index,
      scoreMin,
      rotationBan: bannedByRule(tier),
    })),
  ),
};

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

const NUMERALS = ['I', 'II', 'III', 'IV', 'V', 'VI'];

/** The bracket of a rating; the lowest one for a rating below them all. */
export function tierForRating(
  rating: number | null,
  { brackets }: TierTable = RANKED_TIER_TABLE,
): TierBracket | null {
  if (!Number.isFinite(rating)) return null;
  const reached = brackets.findLastIndex((bracket) => bracket.scoreMin <= rating!);
  return brackets[Math.max(0, reached)] ?? null;
}

export function rotationApplies(
  tier: TierBracket | TierName | null,
  { brackets }: TierTable = RANKED_TIER_TABLE,
): boolean {
  if (typeof tier !== 'string') return tier?.rotationBan ?? false;
  return brackets.some((bracket) => bracket.tier === tier && bracket.rotationBan);
}

export function tierLabel({ tier, division }: TierBracket): string {
  const name = tier.charAt(0).toUpperCase() + tier.slice(1);
  return tier === 'eternium' ? name : `${name} ${divisionNumeral(division)}`;
}

export function divisionNumeral(division: number): string {
  return NUMERALS[division - 1] ?? `${division}`;
}

/** Reads a tier table from rows in any of the forms in which game data names them; null when they are unusable. */
export function tierTableFrom(rows: unknown, source = 'caller-supplied tier rows'): TierTable | null {
  const list = isRecord(rows) ? firstOf(rows, ['brackets', 'rows', 'tiers']) : rows;
  if (!Array.isArray(list) || list.length === 0) return null;
  const read = list.map(tierRow);
  if (!read.every((row) => row !== null)) return null;
  if (new Set(read.map((row) => row.scoreMin)).size < read.length) return null;
  const flagged = read.some((row) => row.flag !== null);
  return {
    source: flagged ? source : `${source} (RotationBan flags derived from the Platinum rule)`,
    brackets: read
      .sort((a, b) => a.scoreMin - b.scoreMin)
      .map(({ tier, division, scoreMin, flag }) => ({
        tier,
        division,
        scoreMin,
        rotationBan: flagged ? flag === true : bannedByRule(tier),
      })),
  };
}

function tierRow(row: unknown): (Omit<TierBracket, 'rotationBan'> & { flag: boolean | null }) | null {
  if (!isRecord(row)) return null;
  const name = firstOf(row, ['tier', 'TierType', 'type', 'name']);
  const division = firstOf(row, ['division', 'TierNumber', 'number']);
  const scoreMin = firstOf(row, ['scoreMin', 'TierScoreMin', 'min', 'threshold']);
  const flag = firstOf(row, ['rotationBan', 'RotationBan']) ?? null;
  const tier = typeof name === 'string' ? tierNamed(name) : undefined;
  const usable =
    tier !== undefined &&
    isWholeFrom(1, division) &&
    isWholeFrom(0, scoreMin) &&
    (flag === null || typeof flag === 'boolean');
  return usable ? { tier, division, scoreMin, flag } : null;
}

/** "TT_GRAND_MASTER" and "grandMaster" both name the tier "grandmaster". */
function tierNamed(name: string): TierName | undefined {
  const plain = name
    .replace(/^TT_/i, '')
    .replace(/[^A-Za-z]/g, '')
    .toLowerCase();
  return TIER_NAMES.find((tier) => tier === plain);
}

function isWholeFrom(lowest: number, value: unknown): value is number {
  return Number.isInteger(value) && (value as number) >= lowest;
}

function firstOf(record: Record<string, unknown>, keys: readonly string[]): unknown {
  const key = keys.find((name) => Object.hasOwn(record, name));
  return key === undefined ? undefined : record[key];
}

function bannedByRule(tier: TierName): boolean {
  return TIER_NAMES.indexOf(tier) >= TIER_NAMES.indexOf(ROTATION_BAN_TIER_FROM);
}

/** What 1 to 4 stacks make of a sheet; null when the sheet lacks a figure. */
export function rotationPenalty({ result }: RankedSheet, level: number): RotationPenalty | null {
  if (!Number.isInteger(level) || level < 1 || level > ROTATION_BAN_MAX_LEVEL) {
    throw new RangeError(`Rotation ban level must be an integer 1..${ROTATION_BAN_MAX_LEVEL}, got ${level}`);
  }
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
