// Values gear by its substats: how much more damage the unit deals with them than without.
import { statCatalog } from './catalog.ts';
import { reconstructRanked } from './ranked-sheet.ts';
import { type RotationSkill, rotationDamage, rotationSkills } from './skill-rotation.ts';
import type {
  CalculationMode,
  GearDamageReadout,
  ReadoutCode,
  SheetPiece,
  SheetUnit,
  SkillDamageFact,
  StatCatalog,
  StatRecord,
} from './types.ts';

/** Which substats a sheet leaves out: none, those of all pieces, or those of the piece at an index. */
type Removal = 'none' | 'all' | number;

const CALCULATION_MODE = 'ranked';

const REASONS: Readonly<Record<Exclude<ReadoutCode, 'sheet-held'>, string>> = {
  'no-skill-facts':
    'The catalog carries no skill damage facts for this Champion, so its substats cannot be valued.',
  'no-damaging-skill':
    "None of this Champion's actives deals stat-scaled damage in the catalog, so the damage readout does not apply.",
  'no-equipment': 'No equipment was captured.',
  'no-substat-lines': 'No substat line was captured on any piece.',
  'sheet-held-silent':
    'The sheet is held (no figures), so there is no baseline to value the substats against.',
  'no-damage': 'The damage model yields no damage for this build, so the substats cannot be valued.',
};

export function gearDamageReadout(
  unit: SheetUnit,
  mode: string | null,
  facts: readonly SkillDamageFact[],
  catalog: StatCatalog = statCatalog,
): GearDamageReadout {
  const skills = rotationSkills(facts);
  const readout: GearDamageReadout = {
    unit: null,
    pieces: unit.equipment.map(() => null),
    unavailable: null,
    unavailableCode: null,
    hold: null,
    skills: skills.length,
    mode: CALCULATION_MODE,
  };
  const unavailable = (code: keyof typeof REASONS): GearDamageReadout => ({
    ...readout,
    unavailable: REASONS[code],
    unavailableCode: code,
  });
  if (facts.length === 0) return unavailable('no-skill-facts');
  if (skills.length === 0) return unavailable('no-damaging-skill');
  if (unit.equipment.length === 0) return unavailable('no-equipment');
  const pieces = unit.equipment.map(pieceHasSubstats);
  if (!pieces.includes(true)) return unavailable('no-substat-lines');

  const { issues, result } = reconstructRanked(unit, mode, catalog);
  if (result === null) {
    const hold = issues[0];
    // So far every sheet without figures names an issue.
    if (hold === undefined) return unavailable('sheet-held-silent');
    return {
      ...readout,
      unavailable: `The sheet is held (${hold}), so there is no baseline to value the substats against.`,
      unavailableCode: 'sheet-held',
      hold,
    };
  }
  const sheet = (remove: Removal) => {
    // Already computed above, to see whether the sheet is held.
    if (remove === 'none') return result.values;
    return reconstructRanked(withoutSubstats(unit, remove), mode, catalog).result?.values ?? null;
  };
  const gains = computeGearDamage({ sheet, pieces, skills, mode: CALCULATION_MODE });
  return gains ? { ...readout, ...gains } : unavailable('no-damage');
}

/**
 * The gains as fractions; null when no damage can be compared. It is there for sheets of any origin, though so far only
 * `gearDamageReadout` uses it: so it asks `sheet` for the unit's values without the substats that it names. `pieces` tells
 * which pieces have substats.
 */
export function computeGearDamage(input: {
  sheet: (remove: Removal) => StatRecord | null;
  pieces: readonly boolean[];
  skills: readonly RotationSkill[];
  mode: CalculationMode;
}): Pick<GearDamageReadout, 'unit' | 'pieces'> | null {
  const { sheet, pieces, skills, mode } = input;
  const damageWithout = (remove: Removal) => {
    const values = sheet(remove);
    return values && rotationDamage(values, skills, mode);
  };
  const full = damageWithout('none');
  const mainsOnly = damageWithout('all');
  if (full === null || mainsOnly === null) return null;
  // Rounding can put a gain of 0 just below 0.
  const gainOver = (without: number | null) => (without === null ? null : Math.max(0, full / without - 1));
  return {
    unit: gainOver(mainsOnly),
    pieces: pieces.map((hasSubstats, index) => (hasSubstats ? gainOver(damageWithout(index)) : null)),
  };
}

function withoutSubstats(unit: SheetUnit, remove: Removal): SheetUnit {
  const equipment = unit.equipment.map((piece, index) =>
    remove === 'all' || remove === index ? { ...piece, substats: [] } : piece,
  );
  return { ...unit, equipment };
}

function pieceHasSubstats({ substats }: SheetPiece): boolean {
  return substats.some(({ stat_id, value_raw }) => stat_id !== null && value_raw !== null && value_raw > 0);
}
