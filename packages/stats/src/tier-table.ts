// The ranked tiers: their ratings, their names, and from which on the week's rotation list counts.
import { isPlainObject } from '@orvane/base';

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

const NUMERALS = ['I', 'II', 'III', 'IV', 'V', 'VI'];

/** The bracket of a rating; the lowest one for a rating below them all. */
export function tierForRating(
  rating: number | null,
  { brackets }: TierTable = RANKED_TIER_TABLE,
): TierBracket | null {
  if (!Number.isFinite(rating)) return null;
  return brackets.findLast(({ scoreMin }) => scoreMin <= rating!) ?? brackets[0] ?? null;
}

/** Whether the rotation-ban penalty applies in a bracket, or in any bracket of a named tier. */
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
  const list = isPlainObject(rows) ? firstOf(rows, ['brackets', 'rows', 'tiers']) : rows;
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
  if (!isPlainObject(row)) return null;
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
