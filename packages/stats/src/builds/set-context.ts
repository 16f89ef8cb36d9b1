// What is known of the sets that gear belongs to.
import { isPlainObject } from '@orvane/base';
import type { StoredUnitBuild } from '@orvane/store/types';
import type { ItemToSet, SetContext } from './types.ts';

/** What the gear table says of sets and tiers; whatever it lacks is left out. */
export function equipSetContext(gearTable: unknown): SetContext {
  const { items, sets, itemInfo } = isPlainObject(gearTable) ? gearTable : {};
  return {
    itemToSet: Object.fromEntries(
      entriesOf(items).filter((entry): entry is [string, number] => typeof entry[1] === 'number'),
    ),
    sets: mapRecords(sets, ({ needParts }) => (typeof needParts === 'number' ? { needParts } : {})),
    itemInfo: isPlainObject(itemInfo)
      ? mapRecords(itemInfo, ({ tier }) => (typeof tier === 'number' ? { tier } : {}))
      : null,
  };
}

function entriesOf(table: unknown): [string, unknown][] {
  return isPlainObject(table) ? Object.entries(table) : [];
}

/** Reads each record of a table, and leaves out whatever else it holds. */
function mapRecords<Read>(
  table: unknown,
  read: (record: Record<string, unknown>) => Read,
): Record<string, Read> {
  return Object.fromEntries(
    entriesOf(table).flatMap(([id, entry]) => (isPlainObject(entry) ? [[id, read(entry)] as const] : [])),
  );
}

/** The set of each piece in the gear table. For a piece that the table lacks, the set that was recorded with it. */
export function itemToSetWithRows({ itemToSet }: SetContext, units: readonly StoredUnitBuild[]): ItemToSet {
  const known = { ...itemToSet };
  for (const unit of units) learnSets(known, unit);
  return known;
}

/**
 * Adds the recorded sets of one build's gear where the table has none: they also tell the set of the same piece in builds
 * that recorded none.
 */
export function learnSets(itemToSet: ItemToSet, { equipment }: StoredUnitBuild): void {
  for (const { templateId, setId } of equipment) {
    if (templateId !== null && setId !== null) itemToSet[templateId] ??= setId;
  }
}
