// Builds the stat sheet of a fielded unit for the page: its figures and where they come from, or why they are held.
import {
  coded,
  type SheetLedgerRow,
  type SheetPotentialRow,
  type SheetRotation,
  type UnitSheet,
} from '@orvane/shared';
import {
  accountFlats,
  type BaseStat,
  type BaseTriple,
  type CombatStatsResult,
  contributionLedger,
  inGameFigure,
  journeyRows,
  knowsPotential,
  type PotentialRow,
  potentialRows,
  potentialsState,
  type RankedSheet,
  reconstructRanked,
  rotationLayer,
  sheetHold,
  statCatalog,
  statFigure,
  statFigures,
  unitFromDetail,
} from '@orvane/stats';
import type { StoredUnitDetail } from '@orvane/store/types';
import { holdMessage, releaseMessage, rotationReason } from './sheet-text.ts';
import type { CatalogView } from './view-types.ts';

export type RotationEntries = readonly { gameId: number; level: number | null }[];

/** What the match tells about one side's units. */
export interface UnitSheetContext {
  mode: string;
  /** Two recordings of the match disagree. */
  conflict: boolean;
  /** The week's rotation list; null when none was observed. */
  rotationEntries: RotationEntries | null;
  view: CatalogView;
  /** The side's rating. */
  rating: number | null;
}

export function buildUnitSheet(stored: StoredUnitDetail, context: UnitSheetContext): UnitSheet {
  const unit = unitFromDetail(stored);
  const sheet = reconstructRanked(unit, context.mode);
  const flats = accountFlats(unit.stat_evidence?.derived_stat_vector ?? null);
  const { held, reasons } = sheetHold(sheet, context.conflict);
  const shown: RankedSheet = held ? { ...sheet, result: null } : sheet;
  const { result } = shown;
  return {
    status: sheet.status,
    revision: sheet.revision,
    held,
    holds: reasons.map((issue) => ({ issue: holdMessage(issue), release: releaseMessage(issue) })),
    figures:
      result &&
      statFigures(result).map((figure) => ({ ...figure, inGame: flats && inGameFigure(figure, flats) })),
    ledgers: result && {
      atk: ledgerRows(result, 'atk', flats),
      hp: ledgerRows(result, 'hp', flats),
      def: ledgerRows(result, 'def', flats),
    },
    accountRates: sheet.accountRates,
    accountFlats: flats,
    completedSets: sheet.completedSets,
    combatPotentials: sheet.combatPotentials,
    journey: journeyRows(unit),
    potentials: potentialRows(unit).map((row) => sheetPotential(row, context.view)),
    potentialsState: potentialsState(unit),
    rotation: sheetRotation(shown, rotationLevelFor(stored.templateId, context.rotationEntries), context),
  };
}

/** The sources of a stat, with what the account adds in the game when that is known. */
function ledgerRows(result: CombatStatsResult, stat: BaseStat, flats: BaseTriple | null): SheetLedgerRow[] {
  const rows = contributionLedger(result, stat);
  if (flats === null) return rows;
  const { unscaled, ranked } = statFigure(result, stat);
  return [
    ...rows,
    {
      key: 'account',
      label: coded('unit.ledger.label.account').text,
      kind: 'flat',
      unscaled: flats[stat],
      // Ranked play strips what the account adds.
      ranked: 0,
      scale: 0,
      note: coded('unit.ledger.note.account').text,
    },
    {
      key: 'ingame',
      label: coded('unit.ledger.label.ingame').text,
      kind: 'total',
      unscaled: unscaled + flats[stat],
      ranked,
      scale: null,
      note: coded('unit.ledger.note.ingame').text,
    },
  ];
}

function sheetPotential(row: PotentialRow, view: CatalogView): SheetPotentialRow {
  const { id: potentialId, ...facts } = row;
  const potential = view.potential(potentialId);
  const effect = potential?.effectAt(row.level);
  return {
    potentialId,
    ...facts,
    name: potential?.name ?? null,
    icon: potential?.icon ?? null,
    background: potential?.background ?? null,
    effect: effect?.text ?? null,
    effectLevel: effect?.level ?? null,
    unmapped: unmappedPart(row),
  };
}

/** What the stat catalog lacks of an "unmapped" potential. The row itself only says that something is missing. */
function unmappedPart({ id, state }: PotentialRow): 'level' | 'id' | null {
  if (state !== 'unmapped') return null;
  return knowsPotential(statCatalog, id) ? 'level' : 'id';
}

/** A unit's stacks on the week's list: 0 when it is not on it, null when no list was observed. */
export function rotationLevelFor(templateId: number, entries: RotationEntries | null): number | null {
  return entries && (entries.find((entry) => entry.gameId === templateId)?.level ?? 0);
}

function sheetRotation(
  sheet: RankedSheet,
  level: number | null,
  { rating, view }: UnitSheetContext,
): SheetRotation {
  const layer = rotationLayer(sheet, { level, rating, table: view.tierTable });
  const { penalty } = layer;
  return {
    level,
    tier: view.markOf(layer.tier),
    rating,
    applies: layer.applies,
    reason: rotationReason(layer),
    penalty: penalty && {
      level: penalty.level,
      stackRate: penalty.stackRate,
      totalRate: penalty.totalRate,
      figures: penalty.figures,
      note: coded('sheet.rotation.note'),
    },
    tierSource: view.tierSource,
  };
}
