// The game's protocol as it ships with the application: its generations, and what match records take names from.
import { readFileSync } from 'node:fs';
import { loadSchema, SCHEMA_GENERATION_FILES, type SchemaSet, schemaSet } from '@orvane/capture';
import { type MatchLookups, parseCatalogs } from '@orvane/engine';
import { catalogUnitNames } from '@orvane/store';

const FOLDER = new URL('../../../packages/engine/assets/protocol/', import.meta.url);

export interface Protocol {
  schemas: SchemaSet;
  catalogs: MatchLookups;
  /** Names a unit template for the store. */
  unitName: (templateId: number) => string | null;
}

export function loadProtocol(): Protocol {
  const read = (name: string) => readFileSync(new URL(name, FOLDER), 'utf8');
  const units = read('lookups/units.json');
  return {
    schemas: schemaSet(
      SCHEMA_GENERATION_FILES.map(({ file, fromMs }) => ({ schema: loadSchema(read(file)), fromMs })),
    ),
    catalogs: parseCatalogs(units, read('equip-sets.json')),
    unitName: catalogUnitNames(units),
  };
}
