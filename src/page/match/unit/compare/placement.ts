// Finds out which pieces of two builds to compare with each other, even if some of their slots are unknown.
import type { GearPieceView, StatLineView } from '@orvane/shared';
import { GEAR_SLOT_TERM } from '../../../kit/terms.ts';
import { UNKNOWN, type Verdict, verdict } from './rows.ts';

type GearSlot = keyof typeof GEAR_SLOT_TERM;
export const SLOTS = Object.keys(GEAR_SLOT_TERM) as GearSlot[];

export interface Placement {
  placed: ReadonlyMap<GearSlot, GearPieceView>;
  /** The pieces without a slot, and those whose slot another piece has already taken. */
  loose: readonly GearPieceView[];
}

/** Null if the slot is missing or not known to Orvane. */
export function slotOf({ slot }: GearPieceView): GearSlot | null {
  return SLOTS.find((known) => known === slot) ?? null;
}

export const isSlotless = (piece: GearPieceView): boolean => slotOf(piece) === null;

export function placePieces(pieces: readonly GearPieceView[]): Placement {
  const placed = new Map<GearSlot, GearPieceView>();
  const loose: GearPieceView[] = [];
  for (const piece of pieces) {
    const slot = slotOf(piece);
    if (slot === null || placed.has(slot)) loose.push(piece);
    else placed.set(slot, piece);
  }
  return { placed, loose };
}

/** Gives a piece without a slot the one in which the other build wears the same item, if that slot is free. */
export function adoptSlots(own: Placement, other: Placement): Placement {
  const placed = new Map(own.placed);
  const loose: GearPieceView[] = [];
  for (const piece of own.loose) {
    const isItsSlot = (slot: GearSlot) =>
      !placed.has(slot) && other.placed.get(slot)?.templateId === piece.templateId;
    const slot = isSlotless(piece) ? SLOTS.find(isItsSlot) : undefined;
    if (slot === undefined) loose.push(piece);
    else placed.set(slot, piece);
  }
  return { placed, loose };
}

export type Pair = readonly [left: GearPieceView | null, right: GearPieceView | null];

/** Pairs the loose pieces: equal pieces first, then equal items, then any two pieces without a slot. */
export function pairLoose(left: readonly GearPieceView[], right: readonly GearPieceView[]): Pair[] {
  const pairs = left.map((a): [GearPieceView, GearPieceView | null] => [a, null]);
  const free = new Set(right);
  const passes: ((a: GearPieceView, b: GearPieceView) => boolean)[] = [
    (a, b) => gearKey(a) !== null && gearKey(a) === gearKey(b),
    (a, b) => a.templateId === b.templateId,
    (a, b) => isSlotless(a) && isSlotless(b),
  ];
  for (const fits of passes)
    for (const pair of pairs) {
      pair[1] ??= [...free].find((b) => fits(pair[0], b)) ?? null;
      if (pair[1] !== null) free.delete(pair[1]);
    }
  return [...pairs, ...[...free].map((b): Pair => [null, b])];
}

export function lineKey({ statId, valueRaw }: StatLineView): string | null {
  return statId === null || valueRaw === null ? null : `${statId}:${valueRaw}`;
}

/** A key that is the same for two pieces with the same item, level and stats; null when one of these is unknown. */
export function gearKey({ templateId, level, mainStat, substats }: GearPieceView): string | null {
  const main = mainStat === null ? null : lineKey(mainStat);
  const subs = substats.map(lineKey);
  if (level === null || main === null || subs.includes(null)) return null;
  return [templateId, level, main, subs.sort().join(',')].join('/');
}

export function pieceVerdict(a: GearPieceView | null, b: GearPieceView | null): Verdict {
  if (a?.templateId !== b?.templateId) return verdict(true);
  if (a === null || b === null) return verdict(false);
  const [keyA, keyB] = [gearKey(a), gearKey(b)];
  return keyA === null || keyB === null ? UNKNOWN : verdict(keyA !== keyB);
}
