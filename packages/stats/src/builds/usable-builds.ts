// Finds the builds that are malformed, and keeps those that the fold can use. Teams and findings have the form of a
// boss's board, with several units to a team: only there are `unitRefs` and `fuse` of use, since ranked builds come as
// teams of one.
import { inRange } from '@orvane/base';
import { SIGIL_MAX } from '../stat-keys.ts';
import { slotOfEquipId } from './gear-keys.ts';
import { isTrajectoryId } from './trajectories.ts';
import type { BoardTeam, BuildUnit, GearSlot, UsableTeam } from './types.ts';

export type ViolationKind =
  | 'stars-range'
  | 'sigil-range'
  | 'too-many-pieces'
  | 'bad-slot-digit'
  | 'duplicate-slot'
  | 'substat-count'
  | 'skill-level-missing'
  | 'poten-level-missing'
  | 'multiple-trajectories';

interface Violation {
  kind: ViolationKind;
  raidGroupId: number | null;
  bossRank: number;
  unitIndex: number;
}

interface InvariantsResult {
  /** Units examined, and those with a violation. */
  total: number;
  violating: number;
  byKind: Partial<Record<ViolationKind, number>>;
  violations: Violation[];
  /** The violating units, by the name that `unitRefOf` gives them, to find them on their boards. */
  unitRefs: Set<string>;
  /** Whether so many units are violating that the boards cannot be trusted. The builds report asks `blowsFuse` about hard ones only. */
  fuse: boolean;
}

/** Units left out, each under the first reason that applied. */
export interface DroppedCounts {
  pieces: number;
  board: number;
  filler: number;
  invariant: number;
}

/** The part of the units above which violations blow the fuse. */
const INVARIANT_FUSE_RATE = 0.01;

const STARS_MAX = 3;
const PIECES = 6;
export const SUBSTATS = 4;

export function hasSixPieces({ equipment }: BuildUnit): boolean {
  return equipment.length === PIECES;
}

/** Whether a potential other than a trajectory is in use. */
function hasLiveBoard({ potens }: BuildUnit): boolean {
  return potens.some(({ potenId, level }) => !isTrajectoryId(potenId) && level !== null && level >= 1);
}

/** A unit at level 1 only fills a place in the team. */
function notFiller({ level }: BuildUnit): boolean {
  return level !== 1;
}

/** Names one unit of one team of a boss's board. The boards of each server must be checked apart. */
function unitRefOf(raidGroupId: number | null, bossRank: number, unitIndex: number): string {
  return `${raidGroupId}:${bossRank}:${unitIndex}`;
}

export function checkInvariants(teams: readonly BoardTeam[]): InvariantsResult {
  const result: InvariantsResult = {
    total: 0,
    violating: 0,
    byKind: {},
    violations: [],
    unitRefs: new Set(),
    fuse: false,
  };
  for (const { raidGroupId, bossRank, characters } of teams) {
    for (const [unitIndex, unit] of characters.entries()) {
      const kinds = violationsOf(unit);
      result.total++;
      if (kinds.length === 0) continue;
      result.violating++;
      result.unitRefs.add(unitRefOf(raidGroupId, bossRank, unitIndex));
      for (const kind of kinds) {
        result.byKind[kind] = (result.byKind[kind] ?? 0) + 1;
        result.violations.push({ kind, raidGroupId, bossRank, unitIndex });
      }
    }
  }
  result.fuse = blowsFuse(result.violating, result.total);
  return result;
}

export function blowsFuse(violating: number, total: number): boolean {
  return total > 0 && violating / total > INVARIANT_FUSE_RATE;
}

/** One entry for each violation. */
function violationsOf({ stars, sigil, equipment, skillLevels, potens }: BuildUnit): ViolationKind[] {
  const kinds: ViolationKind[] = [];
  if (!inRange(stars, 0, STARS_MAX)) kinds.push('stars-range');
  if (!inRange(sigil, 0, SIGIL_MAX)) kinds.push('sigil-range');
  if (equipment.length > PIECES) kinds.push('too-many-pieces');
  const taken = new Set<GearSlot>();
  for (const { equipId, subStats } of equipment) {
    const slot = slotOfEquipId(equipId);
    if (slot === null) kinds.push('bad-slot-digit');
    else if (taken.has(slot)) kinds.push('duplicate-slot');
    else taken.add(slot);
    if (subStats.length !== SUBSTATS || subStats.some(({ value }) => value === null)) {
      kinds.push('substat-count');
    }
  }
  for (const slot of ['attack', 'special', 'hyper'] as const) {
    if (skillLevels[slot] === undefined) kinds.push('skill-level-missing');
  }
  for (const { level } of potens) {
    if (level === null) kinds.push('poten-level-missing');
  }
  if (potens.filter(({ potenId }) => isTrajectoryId(potenId)).length > 1) kinds.push('multiple-trajectories');
  return kinds;
}

/** Whether a violation makes a build unusable. With a wrong number of substats alone it still counts. */
export function isHard({ kind }: Violation): boolean {
  return kind !== 'substat-count';
}

/** Adds to each team the units whose builds count. */
export function filterBuildRows(
  teams: readonly BoardTeam[],
  { violations }: InvariantsResult,
): { teams: UsableTeam[]; dropped: DroppedCounts } {
  const broken = new Set(
    violations
      .filter(isHard)
      .map(({ raidGroupId, bossRank, unitIndex }) => unitRefOf(raidGroupId, bossRank, unitIndex)),
  );
  const dropped: DroppedCounts = { pieces: 0, board: 0, filler: 0, invariant: 0 };
  const reasonToDrop = (unit: BuildUnit, ref: string): keyof DroppedCounts | null => {
    if (!hasSixPieces(unit)) return 'pieces';
    if (!hasLiveBoard(unit)) return 'board';
    if (!notFiller(unit)) return 'filler';
    return broken.has(ref) ? 'invariant' : null;
  };
  const filtered = teams.map((team) => {
    const usable = team.characters.filter((unit, unitIndex) => {
      const reason = reasonToDrop(unit, unitRefOf(team.raidGroupId, team.bossRank, unitIndex));
      if (reason) dropped[reason]++;
      return reason === null;
    });
    return { ...team, usable };
  });
  return { teams: filtered, dropped };
}
