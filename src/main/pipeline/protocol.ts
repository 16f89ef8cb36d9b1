// The game's protocol as it ships with the application: its generations, and what match records take names from.
import { readFileSync } from 'node:fs';
import { loadSchema, SCHEMA_GENERATION_FILES, type SchemaSet, schemaSet } from '@orvane/capture';
import { type MatchLookups, parseCatalogs } from '@orvane/engine';
import { catalogUnitNames } from '@orvane/store';
import { errorMessage } from '../capture/errors.ts';

const FOLDER = new URL('../../../packages/engine/assets/protocol/', import.meta.url);

export interface Protocol {
  schemas: SchemaSet;
  catalogs: MatchLookups;
  /** Names a unit template for the store. */
  unitName: (templateId: number) => string | null;
  /** Why new match records hold only ids where names should be; null when they hold both. */
  namesProblem: string | null;
}

/** Fails when a file is missing or damaged without which no match can be read. */
export function loadProtocol(folder = FOLDER): Protocol {
  const read = (name: string) => readFileSync(new URL(name, folder), 'utf8');
  const generations = SCHEMA_GENERATION_FILES.map(({ file, fromMs }) => ({
    schema: loadSchema(read(file)),
    fromMs,
  }));
  return { schemas: schemaSet(generations), ...loadNames(read) };
}

/** A match without names is worth more than none: they are looked up anew whenever it is shown. */
function loadNames(read: (name: string) => string): Omit<Protocol, 'schemas'> {
  try {
    const units = read('lookups/units.json');
    const catalogs = parseCatalogs(units, read('equip-sets.json'));
    return { catalogs, unitName: catalogUnitNames(units), namesProblem: null };
  } catch (error) {
    const catalogs = { units: {}, equipment: {} };
    return { catalogs, unitName: () => null, namesProblem: errorMessage(error) };
  }
}
