// Finds the icon of a thing: most kinds are kept under the key that the thing's record names.
import { entryOf, recordOf, textOf } from './file-values.ts';
import { iconEntry } from './records.ts';
import type { Tables } from './tables.ts';
import type { CatalogId, IconEntry } from './types.ts';

type IconKey = (tables: Tables, id: CatalogId) => string | null;

const namedIn =
  (table: keyof Tables): IconKey =>
  (tables, id) =>
    recordOf(tables[table], id, ({ icon }) => textOf(icon));
const idIn =
  (table: keyof Tables): IconKey =>
  (tables, id) =>
    recordOf(tables[table], id, (_, key) => key);
const itself: IconKey = (_, id) => (typeof id === 'string' ? id : null);

const KEYS: ReadonlyMap<string, IconKey> = new Map([
  ['unit-small', namedIn('units')],
  ['unit-medium', namedIn('units')],
  ['unit-portrait', idIn('units')],
  ['skill', namedIn('skills')],
  ['equipment', namedIn('items')],
  ['set', namedIn('sets')],
  ['stat', itself],
  ['buff', namedIn('buffs')],
  ['ui', itself],
  ['potential-bg', itself],
  ['potential', idIn('potentials')],
  ['break-skill', namedIn('breakSkills')],
]);

/** For whoever goes through the pictures of every kind. */
export const ICON_KINDS: readonly string[] = [...KEYS.keys()];

/** The classes and elements that have pictures of their own. */
export const UNIT_CLASSES = ['striker', 'defender', 'ranger', 'caster', 'supporter', 'assassin'] as const;
export const UNIT_ELEMENTS = ['order', 'moon', 'star', 'chaos', 'sun'] as const;

export const DEFAULT_ICON_BASE_URL = 'orvane-asset://icons';

export function findIcon(tables: Tables, kind: string, id: CatalogId): IconEntry | null {
  const key = KEYS.get(kind)?.(tables, id) ?? null;
  const entry = key === null ? null : entryOf(tables.icons, `${kind}/${key}`);
  return entry && iconEntry(entry);
}
