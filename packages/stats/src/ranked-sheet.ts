// Rebuilds a unit's stat sheet in ranked play from its captured build. It never guesses: whatever is missing in the
// build or the catalog raises an issue, and a sheet with an issue has no figures.
import { INT32_MAX, INT32_MIN, inRange } from '@orvane/base';
import { CATALOG_VERSION, statCatalog } from './catalog.ts';
import { characterEntry, favorLevels, knowsPotential, potentialEntry, setEntry } from './catalog-entries.ts';
import { computeCombatStats, MODE_RULES, ZERO_TRIPLE } from './combat-stats.ts';
import { ISSUES, type IssueCode, unsupportedContribution } from './sheet-holds.ts';
import { VECTOR_LENGTH } from './sheet-unit.ts';
import { isSheetStat, JOURNEY_KEYS, JOURNEY_MAX, RATE_TARGET, SIGIL_MAX } from './stat-keys.ts';
import type {
  BaseTriple,
  CombatStatsInput,
  FavorLevel,
  RankedSheet,
  SheetPiece,
  SheetStatLine,
  SheetUnit,
  StatCatalog,
  StatCharacter,
  StatEvidence,
  StatRecord,
} from './types.ts';

const RANKED_MODES: readonly string[] = ['NBT_PVP_RANK_SINGLE', 'NBT_PVP_RANK_DUAL'];

const EQUIPMENT_SLOTS: readonly string[] = ['Weapon', 'Gloves', 'Armor', 'Shoes', 'Necklace', 'Ring'];

/** The most that a gear line or a channel of the account vector can hold. */
export const RAW_MAX = 10_000_000;

/** What ranked play gives every unit. */
export const RANKED_FIXED_LEVEL = MODE_RULES.ranked.fixedLevel;
const RANKED_RESONANCE = 10;

/** What each class multiplies its Journey points by. One point is worth 1 ATK, 6 HP or half a DEF. */
const JOURNEY: ReadonlyMap<string, BaseTriple> = new Map([
  ['defender', { atk: 0.8, hp: 1.1, def: 1.1 }],
  ['supporter', { atk: 0.8, hp: 1.1, def: 1.1 }],
  ['striker', { atk: 1.1, hp: 1, def: 0.9 }],
  ['ranger', { atk: 1.1, hp: 1, def: 0.9 }],
  ['caster', { atk: 1.2, hp: 0.9, def: 0.9 }],
  ['assassin', { atk: 1.2, hp: 0.9, def: 0.9 }],
]);

/** The sheet key of a gear line by the game's stat index, and what its raw value is divided by. */
const GEAR_STATS: ReadonlyMap<number | null, { key: string; divisor: number }> = new Map([
  [0, { key: 'hp', divisor: 1 }],
  [1, { key: 'spd', divisor: 1 }],
  [2, { key: 'atk', divisor: 1 }],
  [3, { key: 'def', divisor: 1 }],
  [4, { key: 'crit_rate', divisor: 10_000 }],
  [5, { key: 'crit_dmg', divisor: 10_000 }],
  [6, { key: 'eff_rate', divisor: 10_000 }],
  [7, { key: 'eff_resist', divisor: 10_000 }],
  [12, { key: 'hp_rate', divisor: 10_000 }],
  [14, { key: 'atk_rate', divisor: 10_000 }],
  [15, { key: 'def_rate', divisor: 10_000 }],
]);

/** The places of the account vector whose meaning is known. */
export const CHANNEL = { hp: 0, atk: 2, def: 3, hpRate: 12, atkRate: 14, defRate: 15 } as const;
const VECTOR_CHANNELS: readonly number[] = Object.values(CHANNEL);

/** Collects the issues of a sheet, and sums up what gear, sets, potentials, account and Journey add. */
class Findings {
  readonly issues = new Set<string>();
  readonly extraFlat: StatRecord = {};
  readonly extraRate: BaseTriple = { ...ZERO_TRIPLE };

  raise(code: IssueCode): void {
    this.issues.add(ISSUES[code]);
  }

  /** Raises the issue unless the condition holds. */
  require(condition: boolean, code: IssueCode): void {
    if (!condition) this.raise(code);
  }

  contribute(key: string, value: number): void {
    const target = RATE_TARGET.get(key);
    if (target) this.extraRate[target] += value;
    else if (isSheetStat(key)) this.extraFlat[key] = (this.extraFlat[key] ?? 0) + value;
    else this.issues.add(unsupportedContribution(key));
  }
}

export function reconstructRanked(
  unit: SheetUnit,
  mode: string | null,
  catalog: StatCatalog = statCatalog,
): RankedSheet {
  const findings = new Findings();
  const sheet: RankedSheet = {
    status: 'incomplete',
    revision: catalog.revision,
    issues: [],
    result: null,
    accountRates: null,
    completedSets: 0,
    combatPotentials: 0,
  };
  findings.require(RANKED_MODES.includes(mode ?? ''), 'not-ranked');
  findings.require(catalog.version === CATALOG_VERSION, 'catalog-version');
  const character = characterEntry(catalog, unit.template_id);
  if (character === null) {
    findings.raise('character-missing');
    return { ...sheet, issues: [...findings.issues] };
  }
  const favor = favorLevels(catalog);
  checkProgression(unit, character, favor, findings);
  const journey = JOURNEY.get(character.class);
  findings.require(journey !== undefined, 'journey-class');
  checkEvidence(unit.stat_evidence, findings);
  sheet.accountRates = accountRates(unit.stat_evidence, findings);
  sheet.completedSets = countEquipment(unit.equipment, catalog, findings);
  sheet.combatPotentials = countPotentials(unit.potentials, catalog, findings);
  sheet.issues = [...findings.issues];
  if (sheet.issues.length > 0) return sheet;
  const sources = { character, favor, journey: journey!, rates: sheet.accountRates! };
  return {
    ...sheet,
    status: 'candidate',
    result: computeCombatStats(buildInput(unit, sources, findings)),
  };
}

function checkProgression(
  { progression, stellar_archive }: SheetUnit,
  character: StatCharacter,
  favor: readonly FavorLevel[],
  findings: Findings,
): void {
  const { level, resonance_stage, limit_break, stellar_sigil_stage, affection_level } = progression;
  findings.require(!character.bloom, 'bloom');
  findings.require(level === RANKED_FIXED_LEVEL && resonance_stage === RANKED_RESONANCE, 'level-resonance');
  findings.require(inRange(limit_break, 0, character.passiveStatsByStar.length - 1), 'star-level');
  findings.require(inRange(stellar_sigil_stage, 0, SIGIL_MAX), 'sigil-stage');
  findings.require(
    favor.some(({ level }) => inRange(affection_level, 1, level)),
    'favor-level',
  );
  findings.require(
    JOURNEY_KEYS.every((key) => inRange(stellar_archive[key], 0, JOURNEY_MAX)),
    'journey-range',
  );
}

/**
 * Evidence of a stored unit can only have a wrong vector or number of pieces; a record document may have no evidence at
 * all. In version 1, 'unverified' is the only mapping status.
 */
function checkEvidence(evidence: StatEvidence | null, findings: Findings): void {
  findings.require(
    evidence?.version === 1 &&
      evidence.mapping_status === 'unverified' &&
      evidence.progression_scope === 'battle_observed',
    'evidence-missing',
  );
  findings.require(!evidence?.issues.length, 'evidence-malformed');
  findings.require(evidence?.potentials_observed === true, 'potentials-not-captured');
  findings.require(evidence?.substats_observed === true, 'substats-not-captured');
}

/** The rates that the account adds. Its flat additions are only checked, as they do not count in ranked play. */
function accountRates(evidence: StatEvidence | null, findings: Findings): BaseTriple | null {
  const vector = evidence?.derived_stat_vector;
  if (vector?.length !== VECTOR_LENGTH || !vector.every((entry) => inRange(entry, INT32_MIN, INT32_MAX))) {
    findings.raise('vector-missing');
    return null;
  }
  findings.require(
    vector.every((entry, index) => entry === 0 || VECTOR_CHANNELS.includes(index)),
    'vector-unmapped',
  );
  findings.require(
    VECTOR_CHANNELS.every((channel) => inRange(vector[channel], 0, RAW_MAX)),
    'vector-bounds',
  );
  return { atk: vector[CHANNEL.atkRate]!, hp: vector[CHANNEL.hpRate]!, def: vector[CHANNEL.defRate]! };
}

/** Adds what the gear and its sets give. Returns the number of complete sets. */
function countEquipment(equipment: SheetPiece[], catalog: StatCatalog, findings: Findings): number {
  const slots = new Set(equipment.map((piece) => piece.slot));
  findings.require(equipment.length === 6 && EQUIPMENT_SLOTS.every((slot) => slots.has(slot)), 'six-slots');
  const worn = new Map<number, number>();
  for (const piece of equipment) {
    const setId = catalog.equipment.items[`${piece.template_id}`];
    const set = setEntry(catalog, setId);
    if (set && setId === piece.set.id && set.needParts === piece.set.pieces_required) {
      worn.set(setId, (worn.get(setId) ?? 0) + 1);
    } else {
      findings.raise('set-mapping');
    }
    for (const line of [piece.main_stat, ...piece.substats]) countLine(line, findings);
  }
  let completed = 0;
  // By id, since fractions that are added up in another order can differ in their last digit.
  for (const [setId, pieces] of [...worn].sort(([a], [b]) => a - b)) {
    const { needParts, stats } = setEntry(catalog, setId)!;
    const activations = Math.floor(pieces / needParts);
    completed += activations;
    // An incomplete set adds 0, but its bonus can still raise an issue.
    for (const { stat, value } of stats) findings.contribute(stat, value * activations);
  }
  return completed;
}

function countLine({ stat_id, value_raw }: SheetStatLine, findings: Findings): void {
  const stat = GEAR_STATS.get(stat_id);
  if (stat && inRange(value_raw, 0, RAW_MAX)) findings.contribute(stat.key, value_raw / stat.divisor);
  else findings.raise('gear-stat');
}

/** Adds what the potentials give. Returns how many of them also act in battle. */
function countPotentials(
  potentials: SheetUnit['potentials'],
  catalog: StatCatalog,
  findings: Findings,
): number {
  const seen = new Set<number | null>();
  let combat = 0;
  for (const { potential_id, level } of potentials) {
    findings.require(!seen.has(potential_id), 'duplicate-potential');
    seen.add(potential_id);
    // Level 0 is a place on the board that is not in use.
    if (level === 0 && knowsPotential(catalog, potential_id)) continue;
    const entry = potentialEntry(catalog, potential_id, level);
    if (entry === null) {
      findings.raise('potential-unmapped');
      continue;
    }
    findings.require(entry.unsupportedTypes.length === 0, 'potential-stat');
    if (entry.combatEffects === true) combat++;
    for (const [key, value] of Object.entries(entry.stats)) findings.contribute(key, value);
  }
  return combat;
}

/** What `computeCombatStats` needs to know of a build that passed every check. */
function buildInput(
  { progression, stellar_archive }: SheetUnit,
  sources: {
    character: StatCharacter;
    favor: readonly FavorLevel[];
    journey: BaseTriple;
    rates: BaseTriple;
  },
  findings: Findings,
): CombatStatsInput {
  const { character, favor, journey, rates } = sources;
  const { strength, vitality, endurance, focus, protection } = stellar_archive;
  findings.contribute('atk_rate', rates.atk / 10_000);
  findings.contribute('hp_rate', rates.hp / 10_000);
  findings.contribute('def_rate', rates.def / 10_000);
  // The same for every class.
  findings.contribute('eff_rate', focus! * 0.0004);
  findings.contribute('eff_resist', protection! * 0.0004);
  return {
    stats: character.stats,
    perLevel: character.statPerLevel,
    favorStatsPerLevel: favor,
    resonances: character.resonances ?? [],
    passiveStatsByStar: character.passiveStatsByStar,
    extraBase: {
      atk: Math.floor(strength! * journey.atk),
      hp: Math.floor(vitality! * 6 * journey.hp),
      def: Math.floor(endurance! * 0.5 * journey.def),
    },
    extraFlat: findings.extraFlat,
    extraRate: findings.extraRate,
    // Tactical Analysis does not count in ranked play.
    ta: { champion: ZERO_TRIPLE, arcana: ZERO_TRIPLE, elements: {}, classes: {} },
    element: character.element,
    characterClass: character.class,
    favor: progression.affection_level!,
    stars: progression.limit_break!,
    sigils: progression.stellar_sigil_stage!,
    facility: 0,
    mode: 'ranked',
  };
}
