// Finds the icon of a thing: most kinds are kept under the key that the thing's record names.
import { entryOf, idKey, textOf } from './json.ts';
import { iconEntry } from './records.ts';
import type { Tables } from './tables.ts';
import type { CatalogId, IconEntry, IconKind } from './types.ts';

export const ICON_KINDS: readonly IconKind[] = [
  'unit-small',
  'unit-medium',
  'unit-portrait',
  'skill',
  'equipment',
  'set',
  'stat',
  'buff',
  'ui',
  'potential-bg',
  'potential',
  'break-skill',
];

/** The classes and elements that have pictures of their own. */
export const UNIT_CLASSES = ['striker', 'defender', 'ranger', 'caster', 'supporter', 'assassin'] as const;
export const UNIT_ELEMENTS = ['order', 'moon', 'star', 'chaos', 'sun'] as const;

export const DEFAULT_ICON_BASE_URL = 'orvane-asset://icons';

export function findIcon(tables: Tables, kind: string, id: CatalogId): IconEntry | null {
  const known = ICON_KINDS.find((name) => name === kind);
  const key = known === undefined ? null : iconKey(tables, known, id);
  const entry = key === null ? null : entryOf(tables.icons, `${kind}/${key}`);
  return entry && iconEntry(entry);
}

function iconKey(tables: Tables, kind: IconKind, id: CatalogId): string | null {
  const namedBy = (table: Tables[keyof Tables]) => {
    const key = idKey(id);
    return key === null ? null : textOf(entryOf(table, key)?.icon);
  };
  const idIn = (table: Tables[keyof Tables]) => {
    const key = idKey(id);
    return key !== null && entryOf(table, key) ? key : null;
  };
  switch (kind) {
    case 'unit-small':
    case 'unit-medium':
      return namedBy(tables.units);
    case 'unit-portrait':
      return idIn(tables.units);
    case 'skill':
      return namedBy(tables.skills);
    case 'equipment':
      return namedBy(tables.items);
    case 'set':
      return namedBy(tables.sets);
    case 'buff':
      return namedBy(tables.buffs);
    case 'break-skill':
      return namedBy(tables.breakSkills);
    case 'potential':
      return idIn(tables.potentials);
    case 'stat':
    case 'ui':
    case 'potential-bg':
      return typeof id === 'string' && id !== '' ? id : null;
  }
}
