// Adds the names of units and gear to a match record, from the two lookup files that ship with the protocol. If a file
// or the record has an unknown shape, the error has the text that Python would give: the record keeps it as its lookup
// warning, and is hashed with it. `parseLookups` words its errors alike, though they reach only logs and messages: one
// file's faults then read the same wherever they are found.
import { dictGet, isDict, PythonError, pyStr, pyTruthy, pyTypeName } from '@orvane/capture';
import type { DecodedMatch, GearRecord, MatchLookups } from '../types.ts';

export const MATCH_FORMAT = 'dadadureva-match-v0.3';
export const LOOKUP_SOURCE = 'bundled lookup snapshot, 2026-09-01; unknown IDs remain numeric';

/** The members of a gear record that `enrichGear` reads or adds. */
export type NamedGear = Pick<GearRecord, 'template_id' | 'name' | 'slot' | 'family' | 'grade' | 'set'>;

function pyItem(object: unknown, key: string): unknown {
  if (!isDict(object)) {
    throw new PythonError('TypeError', `'${pyTypeName(object)}' object is not subscriptable`);
  }
  if (!Object.hasOwn(object, key)) throw new PythonError('KeyError', `'${key}'`);
  return object[key];
}

function requireDict(value: unknown): Record<string, unknown> {
  if (isDict(value)) return value;
  throw new PythonError('AttributeError', `'${pyTypeName(value)}' object has no attribute 'get'`);
}

function pyGet(object: unknown, key: string, fallback: unknown = null): unknown {
  const record = requireDict(object);
  return Object.hasOwn(record, key) ? record[key] : fallback;
}

function pyIterable(value: unknown): unknown[] {
  if (Array.isArray(value)) return value;
  throw new PythonError('TypeError', `'${pyTypeName(value)}' object is not iterable`);
}

export function parseLookups(unitsJson: string, equipSetsJson: string): MatchLookups {
  const units = pyItem(JSON.parse(unitsJson), 'units') as MatchLookups['units'];
  return { units, equipment: JSON.parse(equipSetsJson) };
}

/** Adds the names of all units and gear to the record, and returns the same record. */
export function enrichMatch(document: DecodedMatch, lookups: MatchLookups): DecodedMatch {
  // `self` and `opponent` are the same objects as in `sides`. In a document that was parsed from its text, they are
  // copies.
  const sides = new Set<unknown>([document.self, document.opponent, ...Object.values(document.sides)]);
  for (const side of sides) {
    if (!isDict(side)) continue;
    for (const unit of pyIterable(pyGet(side, 'units', []))) {
      const record = requireDict(unit);
      const entry = pyGet(lookups.units, pyStr(dictGet(record, 'template_id')));
      if (pyTruthy(entry)) {
        record.name = pyGet(entry, 'name');
        record.display_name = pyGet(entry, 'display_name');
        record.character = entry;
      }
      for (const piece of pyIterable(pyGet(record, 'equipment', []))) {
        enrichGear(requireDict(piece) as NamedGear, lookups.equipment);
      }
    }
  }
  // A record that has its names is of this format, even if it was read from an older one.
  document.format = MATCH_FORMAT;
  document.lookup = { source: LOOKUP_SOURCE };
  return document;
}

/** Adds the name, slot, family, grade and set to a piece of gear. */
export function enrichGear(piece: NamedGear, equipment: unknown): void {
  const table = (name: string) => pyGet(equipment, name, {});
  const key = pyStr(piece.template_id);
  const info = pyGet(table('itemInfo'), key, {});
  const model = pyGet(info, 'model', '');
  if (typeof model !== 'string') {
    throw new PythonError('AttributeError', `'${pyTypeName(model)}' object has no attribute 'rsplit'`);
  }
  const modelEntry = pyGet(table('models'), model, {});
  const setId = pyGet(table('items'), key);
  const setEntry = pyGet(table('sets'), pyStr(setId), {});
  const grade = pyGet(info, 'grade');
  const gradeEntry = typeof grade === 'string' ? pyGet(table('grades'), grade) : null;

  piece.name = local(pyGet(modelEntry, 'name'));
  // Gear that the table does not list has an empty model, and so neither slot nor family.
  piece.slot = pyTitle(model.slice(model.lastIndexOf('_') + 1)) || null;
  piece.family = pyTitle(model.split('_TIER_')[0]!.replaceAll('_', ' ')) || null;
  piece.grade = local(gradeEntry);
  piece.set = {
    id: setId,
    name: local(pyGet(setEntry, 'name')),
    pieces_required: pyGet(setEntry, 'needParts'),
  };
}

/** The English text of an object with one text for each language; any other value as it is. */
function local(value: unknown): unknown {
  return isDict(value) ? dictGet(value, 'en') : value;
}

/** Python's `str.title`: upper case for the first letter of each word, lower case for the others. */
export function pyTitle(text: string): string {
  let title = '';
  let afterCased = false;
  for (const character of text) {
    title += afterCased ? character.toLowerCase() : character.toUpperCase();
    afterCased = /\p{Cased}/u.test(character);
  }
  return title;
}
