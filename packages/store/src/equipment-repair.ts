// Updates stored gear after the equipment table has changed: fills in missing names, slots and sets, and works out
// again the issues that depend on them.
import { enrichGear, type NamedGear, TEAMS, type TeamName } from '@orvane/engine';
import type { StoreContext } from './context.ts';
import { integerOf, textOf } from './document-values.ts';
import type { SqlInteger } from './driver.ts';
import { StoreError } from './errors.ts';
import { textList } from './json-columns.ts';
import { gear, unitEquipmentIssues } from './make-record.ts';
import { getSetting, setSetting } from './settings.ts';
import type { StoredGear } from './stored-record.ts';

/** Holds the revision of the equipment table that was last applied. */
const EQUIPMENT_TABLE_SETTING = 'equip_sets_sha256';

/** The issues that depend on the equipment table. `equipment_incomplete` does not. */
const REDERIVED = [
  'equipment_slots_unknown',
  'equipment_fields_unknown',
  'duplicate_equipment_slot',
] as const;

export interface EquipmentTable {
  equipment: unknown;
  revision: string;
}

export interface EquipmentRepairReport {
  revision: string;
  previous: string | null;
  /** False when this revision had been applied before. */
  ran: boolean;
  rowsFilled: number;
  matchesTouched: number;
  matchesChanged: number;
  matchesWithoutSides: number;
  sidesKept: number;
}

/** The columns of a gear row that the equipment table can fill, and the template id to look them up by. */
interface NamedGearRow {
  template_id: number | null;
  name: string | null;
  slot_name: string | null;
  set_id: SqlInteger | null;
}

/** The key columns of a gear row. */
interface GearKey {
  match_id: SqlInteger;
  side: TeamName;
  slot: number;
  gear_slot: number;
}

interface GearRow extends GearKey, NamedGearRow {
  level: number | null;
  main_stat_id: number | null;
  main_value_raw: SqlInteger | null;
  substats: string;
}

interface UnitGear {
  side: TeamName;
  slot: number;
  pieces: GearRow[];
}

export function repairEquipmentLookups(
  context: StoreContext,
  { equipment, revision }: EquipmentTable,
): EquipmentRepairReport {
  if (revision.trim() === '') throw new StoreError('an equipment table revision is required');
  const previous = getSetting(context, EQUIPMENT_TABLE_SETTING);
  const report: EquipmentRepairReport = {
    revision,
    previous,
    ran: previous !== revision,
    rowsFilled: 0,
    matchesTouched: 0,
    matchesChanged: 0,
    matchesWithoutSides: 0,
    sidesKept: 0,
  };
  if (!report.ran) return report;
  return context.driver.transaction(() => {
    const now = context.now();
    for (const matchId of fillGear(context, equipment, report)) {
      report.matchesTouched++;
      rederiveIssues(context, equipment, matchId, now, report);
    }
    setSetting(context, EQUIPMENT_TABLE_SETTING, revision);
    return report;
  });
}

/**
 * Fills gaps in stored gear from the equipment table, and never changes a value that is there. Returns the matches
 * whose gear it has changed.
 */
function fillGear(
  { driver }: StoreContext,
  equipment: unknown,
  report: EquipmentRepairReport,
): Set<SqlInteger> {
  // First finds the kinds of gaps that the table can fill, so that only their rows are read: gear that belongs to no
  // set keeps its gap for good, and a large history has very many such rows.
  const gaps = driver
    .prepare<NamedGearRow>(
      `SELECT DISTINCT template_id, name, slot_name, set_id FROM match_equipment ${WITH_GAPS}`,
    )
    .all()
    .filter((row) => filled(row, equipment) !== null);
  const touched = new Set<SqlInteger>();
  if (gaps.length === 0) return touched;
  const rows = driver
    .prepare<GearKey & NamedGearRow>(
      `SELECT match_id, side, slot, gear_slot, template_id, name, slot_name, set_id FROM match_equipment
       ${WITH_GAPS} AND template_id IN (SELECT value FROM json_each(?))`,
    )
    .all(JSON.stringify(gaps.map((row) => row.template_id)));
  const fill = driver.prepare(
    `UPDATE match_equipment SET name = ?, slot_name = ?, set_id = ?
     WHERE match_id = ? AND side = ? AND slot = ? AND gear_slot = ?`,
  );
  for (const row of rows) {
    const known = filled(row, equipment);
    if (!known) continue;
    fill.run(known.name, known.slot_name, known.set_id, row.match_id, row.side, row.slot, row.gear_slot);
    report.rowsFilled++;
    touched.add(row.match_id);
  }
  return touched;
}

const WITH_GAPS = 'WHERE template_id IS NOT NULL AND (name IS NULL OR slot_name IS NULL OR set_id IS NULL)';

/** A gear row with its gaps filled from the table; null when the table has nothing to add. */
function filled(row: NamedGearRow, equipment: unknown): NamedGearRow | null {
  const piece: NamedGear = { template_id: row.template_id };
  enrichGear(piece, equipment);
  const name = row.name ?? textOf(piece.name);
  const slot_name = row.slot_name ?? textOf(piece.slot);
  const set_id = row.set_id ?? integerOf(piece.set?.id);
  const same = name === row.name && slot_name === row.slot_name && set_id === row.set_id;
  return same ? null : { template_id: row.template_id, name, slot_name, set_id };
}

function rederiveIssues(
  context: StoreContext,
  equipment: unknown,
  matchId: SqlInteger,
  now: string,
  report: EquipmentRepairReport,
): void {
  const { driver } = context;
  const match = driver
    .prepare<{ self_team: TeamName | null; issues: string }>(
      'SELECT self_team, issues FROM matches WHERE match_id = ?',
    )
    .get(matchId)!;
  driver.prepare('UPDATE matches SET updated_at = ? WHERE match_id = ?').run(now, matchId);
  if (match.self_team === null) {
    report.matchesWithoutSides++;
    return;
  }
  const before = textList(match.issues);
  const issues = new Set(before);
  const units = fieldedGear(context, matchId);
  for (const team of TEAMS) {
    const side = units.filter((unit) => unit.side === team);
    if (!wholeSide(side)) {
      report.sidesKept++;
      continue;
    }
    const prefix = team === match.self_team ? 'self' : 'opponent';
    const found = side.flatMap(({ pieces }) =>
      unitEquipmentIssues(pieces.map((row) => recordGear(row, equipment))),
    );
    for (const issue of REDERIVED) {
      if (found.includes(issue)) issues.add(`${prefix}_${issue}`);
      else issues.delete(`${prefix}_${issue}`);
    }
  }
  const after = JSON.stringify([...issues].sort());
  if (after === JSON.stringify(before)) return;
  driver.prepare('UPDATE matches SET issues = ? WHERE match_id = ?').run(after, matchId);
  report.matchesChanged++;
}

/** The units of a match that fought, each with its gear in slot order. */
function fieldedGear({ driver }: StoreContext, matchId: SqlInteger): UnitGear[] {
  const units = driver
    .prepare<{ side: TeamName; slot: number }>(
      'SELECT side, slot FROM match_units WHERE match_id = ? AND fielded = 1 ORDER BY side, slot',
    )
    .all(matchId);
  const pieces = driver
    .prepare<GearRow>('SELECT * FROM match_equipment WHERE match_id = ? ORDER BY side, slot, gear_slot')
    .all(matchId);
  return units.map(({ side, slot }) => ({
    side,
    slot,
    pieces: pieces.filter((piece) => piece.side === side && piece.slot === slot),
  }));
}

/**
 * Whether a side has four units with six pieces each. If not, its issues may have other reasons than the equipment
 * table, and stay as they are.
 */
function wholeSide(units: readonly UnitGear[]): boolean {
  return (
    units.length === 4 &&
    units.every(
      ({ pieces }) => pieces.length === 6 && pieces.every((piece, index) => piece.gear_slot === index),
    )
  );
}

function recordGear(row: GearRow, equipment: unknown): StoredGear {
  const sets = (equipment as { sets?: Record<string, { needParts?: unknown } | undefined> }).sets;
  return gear({
    template_id: row.template_id,
    name: row.name,
    slot: row.slot_name,
    level: row.level,
    set: { id: row.set_id, pieces_required: sets?.[`${row.set_id}`]?.needParts },
    main_stat: { stat_id: row.main_stat_id, value_raw: row.main_value_raw },
    substats: JSON.parse(row.substats),
  });
}
