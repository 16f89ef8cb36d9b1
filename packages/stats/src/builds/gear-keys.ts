// Sums up a unit's gear in short texts that can be counted: its sets, its main stats and the pattern they make.
import type { BuildPiece, BuildUnit, GearSlot, ItemToSet, SetTable } from './types.ts';

/** A set with the number of its pieces that are worn. */
interface WornSet {
  setId: number;
  pieces: number;
}

/** The slot by the second digit of a nine-digit gear id: boards name a piece by its id alone. */
const SLOT_BY_DIGIT: readonly (GearSlot | null)[] = [
  null,
  'weapon',
  'gloves',
  'armor',
  'shoes',
  'necklace',
  'ring',
];

/** Accessories whose ids are too short for that digit. The last two are both necklaces. */
const SLOT_BY_EQUIP_ID: ReadonlyMap<number, GearSlot> = new Map([
  [901172, 'necklace'],
  [901173, 'ring'],
  [901174, 'necklace'],
  [901175, 'ring'],
  [901176, 'necklace'],
  [901177, 'ring'],
  [901178, 'necklace'],
  [901179, 'ring'],
  [901180, 'necklace'],
  [901181, 'ring'],
  [901182, 'necklace'],
  [901183, 'ring'],
  [901184, 'necklace'],
  [901185, 'ring'],
  [901186, 'necklace'],
  [901187, 'necklace'],
]);

/** How many pieces of one set make it a build's anchor. */
const ANCHOR_PIECES = 4;

const NONE = 'none';

export function slotOfEquipId(equipId: number | null): GearSlot | null {
  if (equipId === null) return null;
  return SLOT_BY_EQUIP_ID.get(equipId) ?? SLOT_BY_DIGIT[Math.floor(equipId / 10_000_000) % 10] ?? null;
}

/** The sets that a unit wears: "5x4+2x2" is four pieces of set 5 and two of set 2. Null when no piece is of a set. */
export function setComboKey(equipment: readonly BuildPiece[], itemToSet: ItemToSet): string | null {
  const worn = new Map<number, number>();
  for (const { equipId } of equipment) {
    const setId = itemToSet[`${equipId}`];
    if (setId !== undefined) worn.set(setId, (worn.get(setId) ?? 0) + 1);
  }
  if (worn.size === 0) return null;
  const sets = [...worn].sort(([a, inA], [b, inB]) => inB - inA || a - b);
  return sets.map(([setId, pieces]) => `${setId}x${pieces}`).join('+');
}

export function mainStatsOf(unit: BuildUnit): Partial<Record<GearSlot, string>> {
  const mains: Partial<Record<GearSlot, string>> = {};
  for (const { equipId, mainStat } of unit.equipment) {
    const slot = slotOfEquipId(equipId);
    if (slot && mainStat?.stat) mains[slot] = mainStat.stat;
  }
  return mains;
}

/** The sets with the main stats of the three slots that vary: "5x4+2x2|R:critRate|N:critDmg|S:spd". */
export function comboKeyOf(unit: BuildUnit, itemToSet: ItemToSet): string {
  const { ring = NONE, necklace = NONE, shoes = NONE } = mainStatsOf(unit);
  return `${setComboKey(unit.equipment, itemToSet) ?? NONE}|R:${ring}|N:${necklace}|S:${shoes}`;
}

/** Takes a key of `comboKeyOf` apart. A main stat is null when it is missing or "none". */
export function splitComboKey(comboKey: string): {
  combo: string;
  ring: string | null;
  necklace: string | null;
  shoes: string | null;
} {
  const [combo, ...mains] = comboKey.split('|');
  const main = (prefix: string) => {
    const stat = mains.find((part) => part.startsWith(prefix))?.slice(prefix.length);
    return stat === undefined || stat === NONE ? null : stat;
  };
  return { combo: combo || NONE, ring: main('R:'), necklace: main('N:'), shoes: main('S:') };
}

/** The sets of a combination such as "5x4+2x2". "none" has no sets. */
export function parseComboKey(combo: string): WornSet[] {
  return combo.split('+').flatMap((part) => {
    const [setId = Number.NaN, pieces = Number.NaN] = part.split('x').map(Number);
    return Number.isFinite(setId) && Number.isFinite(pieces) ? { setId, pieces } : [];
  });
}

/** The set that a build is made around, when one has pieces enough. */
export function anchorSetOf(combo: string): WornSet | null {
  return largestOf(parseComboKey(combo).filter(({ pieces }) => pieces >= ANCHOR_PIECES));
}

/** The set that completes a build beside its anchor, as its id or "none". */
export function fillerSetOf(combo: string, sets: SetTable, anchor: WornSet | null): string {
  const complete = parseComboKey(combo).filter(({ setId, pieces }) => {
    const needParts = sets[`${setId}`]?.needParts;
    return setId !== anchor?.setId && needParts !== undefined && pieces >= needParts;
  });
  return `${largestOf(complete)?.setId ?? NONE}`;
}

/** Of two sets with as many pieces, the one with the lower id. */
function largestOf(sets: readonly WornSet[]): WornSet | null {
  return sets.toSorted((a, b) => b.pieces - a.pieces || a.setId - b.setId)[0] ?? null;
}

/** The key of a build pattern: the anchor set with the ring's main stat. */
export function patternKeyOf(anchor: WornSet | null, ringMain: string | null): string {
  return `set:${anchor?.setId ?? NONE}|ring:${ringMain ?? NONE}`;
}
