// What the player reads of a computed sheet: each ranked figure beside its full-strength one, and where it comes from.
import { inRange } from '@orvane/base';
import type { SheetFigure, SheetJourneyRow, SheetLedgerRow, SheetPotentialRow } from '@orvane/shared';
import { statCatalog } from './catalog.ts';
import { knowsPotential, potentialEntry } from './catalog-entries.ts';
import { MODE_RULES, starLinkJumps } from './combat-stats.ts';
import { CHANNEL, RANKED_FIXED_LEVEL, RAW_MAX } from './ranked-sheet.ts';
import { VECTOR_LENGTH } from './sheet-unit.ts';
import { isBaseStat, JOURNEY_KEYS, JOURNEY_MAX, STAT_KEYS } from './stat-keys.ts';
import type {
  BaseStat,
  BaseTriple,
  CombatStatsResult,
  JourneyKey,
  SheetStat,
  SheetUnit,
  StatBreakdown,
  StatCatalog,
} from './types.ts';

/** A stat in ranked play, beside the same stat at full strength. The page does not use `identical` and `difference`. */
type StatFigure = Omit<SheetFigure, 'inGame'>;

/** `label` and `holdsSheet` say in English what `state` means. The page has its own text for each state. */
export interface PotentialRow {
  id: number | null;
  level: number | null;
  state: SheetPotentialRow['state'];
  label: string;
  holdsSheet: boolean;
  combatEffects: boolean;
  /** The same potential stands on an earlier row. */
  duplicate: boolean;
}

const PERCENT_STATS: readonly SheetStat[] = ['crit_rate', 'crit_dmg', 'eff_rate', 'eff_resist'];

const RANKED_SCALES = MODE_RULES.ranked.scales;

const STAR_LINK_FIRST_JUMP = starLinkJumps[0]!.level;
/** What Star Link adds at full strength: nothing, as its first jump lies above the level of ranked play. */
const STAR_LINK_UNSCALED = 0;

/** Added before rounding down, because a double can lie just below the whole number that it stands for. */
const DOUBLE_SLACK = 1e-9;

/** A source of ATK, HP or DEF, with what ranked play makes of it. */
interface LedgerSource {
  key: Exclude<keyof StatBreakdown, 'passive'>;
  /** In English. The page has its own text for each key. */
  label: string;
  kind: 'flat' | 'rate';
  scale: number;
}

const CORE_SOURCES: readonly LedgerSource[] = [
  { key: 'base', label: 'Level-1 base', kind: 'flat', scale: 1 },
  {
    key: 'level',
    label: `Level growth to Lv ${RANKED_FIXED_LEVEL}`,
    kind: 'flat',
    scale: RANKED_SCALES.stat,
  },
  { key: 'archive', label: 'Journey (Stellar Archive)', kind: 'flat', scale: RANKED_SCALES.stellar },
];

const OTHER_SOURCES: readonly LedgerSource[] = [
  { key: 'primary', label: 'Primary rate', kind: 'rate', scale: 1 },
  { key: 'reso', label: 'Resonance rate', kind: 'rate', scale: 1 },
  { key: 'resoFlat', label: 'Resonance flat', kind: 'flat', scale: RANKED_SCALES.stat },
  { key: 'favor', label: 'Favor flat', kind: 'flat', scale: RANKED_SCALES.stat },
  { key: 'equip', label: 'Gear + potential flat', kind: 'flat', scale: RANKED_SCALES.equip },
  { key: 'ta', label: 'Tactical Analysis', kind: 'flat', scale: RANKED_SCALES.tactics },
];

const STAR_LINK_ROW: SheetLedgerRow = {
  key: 'starLink',
  label: 'Star Link growth',
  kind: 'flat',
  unscaled: STAR_LINK_UNSCALED,
  ranked: 0,
  scale: RANKED_SCALES.starLink,
  note: `Ranked pins level ${RANKED_FIXED_LEVEL}; the first Star Link jump point is level ${STAR_LINK_FIRST_JUMP}, and ranked scales Star Link growth by ×0 regardless.`,
};

const TOTAL_NOTE =
  'The unscaled total is our floor of ratedBase + flat; the ranked total is the engine’s own exact finalizer.';

const JOURNEY_FEEDS: Readonly<Record<JourneyKey, { label: string; feeds: string }>> = {
  strength: { label: 'Strength', feeds: 'ATK' },
  vitality: { label: 'Vitality', feeds: 'HP' },
  endurance: { label: 'Endurance', feeds: 'DEF' },
  focus: { label: 'Focus', feeds: 'Effect Hit' },
  protection: { label: 'Protection', feeds: 'Effect RES' },
};

/** The flat HP, ATK and DEF that the account adds outside ranked play; null unless all three are known. */
export function accountFlats(vector: readonly number[] | null): BaseTriple | null {
  if (vector?.length !== VECTOR_LENGTH) return null;
  const [hp, atk, def] = [vector[CHANNEL.hp], vector[CHANNEL.atk], vector[CHANNEL.def]];
  return inRange(hp, 0, RAW_MAX) && inRange(atk, 0, RAW_MAX) && inRange(def, 0, RAW_MAX)
    ? { hp, atk, def }
    : null;
}

export function statFigure(result: CombatStatsResult, stat: SheetStat): StatFigure {
  const ranked = result.values[stat] ?? 0;
  const identical = !isBaseStat(stat);
  const full = (result.ratedBase[stat] ?? 0) + (result.flat[stat] ?? 0);
  const unscaled = identical ? ranked : Math.floor(full + DOUBLE_SLACK);
  const percent = PERCENT_STATS.includes(stat);
  return { stat, ranked, unscaled, identical, percent, difference: unscaled - ranked };
}

export function statFigures(result: CombatStatsResult): StatFigure[] {
  return STAT_KEYS.map((stat) => statFigure(result, stat));
}

/** What the game's own character sheet shows. */
export function inGameFigure({ stat, unscaled }: StatFigure, flats: BaseTriple): number {
  return isBaseStat(stat) ? unscaled + flats[stat] : unscaled;
}

/** Every source of a stat with its full and its ranked amount; nothing when the result lacks the stat. */
export function contributionLedger(result: CombatStatsResult, stat: BaseStat): SheetLedgerRow[] {
  const full = result.breakdown[stat];
  const ranked = result.modeBreakdown[stat];
  if (!full || !ranked) return [];
  const sourceRow = ({ key, label, kind, scale }: LedgerSource): SheetLedgerRow => ({
    key,
    label,
    kind,
    unscaled: full[key],
    ranked: ranked[key],
    scale,
  });
  const total = statFigure(result, stat);
  return [
    ...CORE_SOURCES.map(sourceRow),
    {
      key: 'core',
      label: 'core subtotal',
      kind: 'subtotal',
      unscaled: result.rateBase[stat],
      ranked: result.modeRateBase[stat],
      scale: null,
    },
    ...OTHER_SOURCES.map(sourceRow),
    STAR_LINK_ROW,
    {
      key: 'total',
      label: 'TOTAL',
      kind: 'total',
      unscaled: total.unscaled,
      ranked: total.ranked,
      scale: null,
      note: TOTAL_NOTE,
    },
  ];
}

export function journeyRows({ stellar_archive }: SheetUnit): SheetJourneyRow[] {
  return JOURNEY_KEYS.map((key) => {
    const value = stellar_archive[key];
    const fraction = value === null ? null : Math.min(1, Math.max(0, value / JOURNEY_MAX));
    return { key, ...JOURNEY_FEEDS[key], value, fraction };
  });
}

export function potentialRows(unit: SheetUnit, catalog: StatCatalog = statCatalog): PotentialRow[] {
  const seen = new Set<number | null>();
  return unit.potentials.map(({ potential_id: id, level }) => {
    const duplicate = seen.has(id);
    seen.add(id);
    const { state, label } = potentialState(id, level, catalog);
    const holdsSheet = state === 'unmapped' || state === 'unknown';
    const combatEffects = state === 'active' && potentialEntry(catalog, id, level)?.combatEffects === true;
    return { id, level, state, label, holdsSheet, combatEffects, duplicate };
  });
}

function potentialState(
  id: number | null,
  level: number | null,
  catalog: StatCatalog,
): Pick<PotentialRow, 'state' | 'label'> {
  const unmapped = `not in catalog ${catalog.revision.slice(0, 6)}… · holds the sheet`;
  if (!knowsPotential(catalog, id)) {
    const potential = id === null ? 'Potential id not recorded' : `Potential #${id}`;
    return { state: 'unmapped', label: `${potential} · ${unmapped}` };
  }
  if (level === null) return { state: 'unknown', label: 'Level unknown · holds the sheet' };
  if (level === 0) return { state: 'inactive', label: 'Level 0 · inactive board row' };
  return potentialEntry(catalog, id, level) === null
    ? { state: 'unmapped', label: `Level ${level} · ${unmapped}` }
    : { state: 'active', label: `Level ${level}` };
}

export function potentialsState(unit: SheetUnit): 'not-captured' | 'observed-empty' | 'observed' {
  if (unit.stat_evidence?.potentials_observed !== true) return 'not-captured';
  return unit.potentials.length === 0 ? 'observed-empty' : 'observed';
}
