// Values gear by its substats: how much more damage the unit deals with them than without.
import { statCatalog } from './catalog.ts';
import { reconstructRanked } from './ranked-sheet.ts';
import { type RotationSkill, rotationDamage, rotationSkills } from './skill-rotation.ts';
import type {
  GearDamageReadout,
  ReadoutCode,
  SheetPiece,
  SheetUnit,
  SkillDamageFact,
  StatCatalog,
  StatRecord,
} from './types.ts';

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
  if (!unit.equipment.some(pieceHasSubstats)) return unavailable('no-substat-lines');

  const { issues, result } = reconstructRanked(unit, mode, catalog);
  if (result === null) {
    const hold = issues[0];
    if (hold === undefined) return unavailable('sheet-held-silent');
    return {
      ...readout,
      unavailable: `The sheet is held (${hold}), so there is no baseline to value the substats against.`,
      unavailableCode: 'sheet-held',
      hold,
    };
  }
  // A sheet that passes every check with its substats passes without them.
  const valuesWith = (equipment: SheetPiece[]) =>
    reconstructRanked({ ...unit, equipment }, mode, catalog).result!.values;
  const gains = computeGearDamage(unit.equipment, valuesWith, skills);
  return gains ? { ...readout, ...gains } : unavailable('no-damage');
}

/** The gains as fractions; null when the skills deal no damage. */
function computeGearDamage(
  equipment: readonly SheetPiece[],
  valuesWith: (equipment: SheetPiece[]) => StatRecord,
  skills: readonly RotationSkill[],
): Pick<GearDamageReadout, 'unit' | 'pieces'> | null {
  const damageWithout = (isBare: (index: number) => boolean) => {
    const left = equipment.map((piece, index) => (isBare(index) ? { ...piece, substats: [] } : piece));
    return rotationDamage(valuesWith(left), skills, CALCULATION_MODE);
  };
  const full = damageWithout(() => false);
  const mainsOnly = damageWithout(() => true);
  if (full === null || mainsOnly === null) return null;
  const gainOver = (without: number | null) => (without === null ? null : Math.max(0, full / without - 1));
  return {
    unit: gainOver(mainsOnly),
    pieces: equipment.map((piece, place) =>
      pieceHasSubstats(piece) ? gainOver(damageWithout((index) => index === place)) : null,
    ),
  };
}

function pieceHasSubstats({ substats }: SheetPiece): boolean {
  return substats.some(({ stat_id, value_raw }) => stat_id !== null && value_raw !== null && value_raw > 0);
}
