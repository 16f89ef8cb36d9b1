// Finds what is malformed in a build, and whether the fold can use it.
import { inRange } from '../values.ts';
import { slotOfEquipId } from './gear-keys.ts';
import { isTrajectoryId } from './trajectories.ts';
import type { BuildUnit, GearSlot } from './types.ts';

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
const SIGIL_MAX = 7;
const PIECES = 6;
export const SUBSTATS = 4;

/** Whether a potential other than a trajectory is in use. */
function hasLiveBoard({ potens }: BuildUnit): boolean {
  return potens.some(({ potenId, level }) => !isTrajectoryId(potenId) && level !== null && level >= 1);
}

/** Whether too many units are malformed for the data to be sound. */
export function blowsFuse(violating: number, total: number): boolean {
  return total > 0 && violating / total > INVARIANT_FUSE_RATE;
}

/** One entry for each violation. */
export function violationsOf({ stars, sigil, equipment, skillLevels, potens }: BuildUnit): ViolationKind[] {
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
    if (subStats.length !== SUBSTATS) kinds.push('substat-count');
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
export function isHard(kind: ViolationKind): boolean {
  return kind !== 'substat-count';
}

/** Null for a build that counts. */
export function reasonToDrop(
  unit: BuildUnit,
  violations: readonly ViolationKind[],
): keyof DroppedCounts | null {
  if (unit.equipment.length !== PIECES) return 'pieces';
  if (!hasLiveBoard(unit)) return 'board';
  // A unit at level 1 only fills a place.
  if (unit.level === 1) return 'filler';
  return violations.some(isHard) ? 'invariant' : null;
}
