// Turns a stored unit into the record that the ranked sheet reads. What is not stored, or out of range, is null.
import { INT32_MAX, INT32_MIN, integer, number } from '@orvane/base';
import type { GearLine, StatLine, StoredUnitDetail } from '@orvane/store/types';
import { statCatalog } from './catalog.ts';
import { setEntry } from './catalog-entries.ts';
import type { SheetPiece, SheetStatLine, SheetUnit, StatCatalog } from './types.ts';

/** How many stats the account vector covers. */
export const VECTOR_LENGTH = 93;

interface SheetUnitOptions {
  catalog?: StatCatalog;
  /** How many pieces complete a set; by default the catalog's number. A sheet is held when it differs from that. */
  setPieces?: (setId: number) => number | null;
}

export function unitFromDetail(detail: StoredUnitDetail, options: SheetUnitOptions = {}): SheetUnit {
  const { catalog = statCatalog } = options;
  const { setPieces = (setId) => setEntry(catalog, setId)?.needParts ?? null } = options;
  const vector = validVector(detail.statVector);
  const { journey } = detail;
  return {
    template_id: integer(detail.templateId, 1),
    name: detail.name,
    role: null,
    element: null,
    progression: {
      level: detail.levelObserved ? integer(detail.level) : null,
      limit_break: integer(detail.limitBreak),
      stellar_sigil_stage: integer(detail.sigil),
      resonance_stage: integer(detail.resonance),
      affection_level: integer(detail.favor),
    },
    skill_levels: detail.skillLevels.map((level) => integer(level)),
    stellar_archive: {
      strength: integer(journey.strength),
      vitality: integer(journey.vitality),
      endurance: integer(journey.endurance),
      focus: integer(journey.focus),
      protection: integer(journey.protection),
    },
    potentials: detail.potentials.map(({ potentialId, level }) => ({
      potential_id: integer(potentialId),
      level: integer(level),
    })),
    equipment: detail.equipment.map((piece) => sheetPiece(piece, setPieces)),
    stat_evidence: {
      version: 1,
      mapping_status: 'unverified',
      progression_scope: 'battle_observed',
      derived_stat_vector: vector,
      bloom_flag_candidate: null,
      potentials_observed: true,
      // Every stored piece has its substats, so they are complete when no piece is missing.
      substats_observed: detail.equipment.length === 6,
      issues: detail.statVector !== null && vector === null ? ['derived_vector_invalid'] : [],
    },
  };
}

function sheetPiece(piece: GearLine, setPieces: (setId: number) => number | null): SheetPiece {
  return {
    template_id: integer(piece.templateId, 1),
    name: piece.name,
    slot: piece.slot,
    family: null,
    grade: null,
    level: integer(piece.level),
    set: {
      id: integer(piece.setId),
      name: null,
      pieces_required: piece.setId === null ? null : integer(setPieces(piece.setId), 1, 6),
    },
    main_stat: lineToStat(piece.mainStat),
    substats: piece.substats.map(lineToStat),
  };
}

function lineToStat(line: StatLine | null): SheetStatLine {
  return {
    stat_id: integer(line?.statId),
    stat: line?.stat ?? null,
    name: null,
    value: number(line?.value),
    value_raw: number(line?.valueRaw),
    unit: null,
  };
}

/** The account vector when it is whole. */
function validVector(list: readonly unknown[] | null): number[] | null {
  if (list?.length !== VECTOR_LENGTH) return null;
  const entries = list.map((entry) => integer(entry, INT32_MIN, INT32_MAX));
  return entries.every((entry) => entry !== null) ? entries : null;
}
