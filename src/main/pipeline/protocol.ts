// The game's protocol as it ships with the application: its generations, and what match records take names from.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { errorMessage, sha256Hex } from '@orvane/base';
import { loadSchema, SCHEMA_GENERATION_FILES, type SchemaSet, schemaSet } from '@orvane/capture';
import { type MatchLookups, parseLookups } from '@orvane/engine';
import { catalogUnitNames, type EquipmentTable } from '@orvane/store';

export const PROTOCOL_FOLDER = fileURLToPath(
  new URL('../../../packages/engine/assets/protocol', import.meta.url),
);

export interface Protocol {
  schemas: SchemaSet;
  lookups: MatchLookups;
  /** Names a unit template for the store. */
  unitName: (templateId: number) => string | null;
  /** What gear is, for matches that were stored with an older table; null when it cannot be read. */
  gearTable: EquipmentTable | null;
  /** Why new match records hold only ids where names should be; null when they hold both. */
  namesProblem: string | null;
}

/**
 * Fails when a file is missing or damaged without which no match can be read. The names may come from elsewhere:
 * a data pack brings newer ones.
 */
export function loadProtocol(namesFolder = PROTOCOL_FOLDER): Protocol {
  const generations = SCHEMA_GENERATION_FILES.map(({ file, fromMs }) => ({
    schema: loadSchema(readFileSync(join(PROTOCOL_FOLDER, file), 'utf8')),
    fromMs,
  }));
  return { schemas: schemaSet(generations), ...loadNames(namesFolder) };
}

/** A match without names is worth more than none: they are looked up anew whenever it is shown. */
export function loadNames(folder: string): Omit<Protocol, 'schemas'> {
  try {
    const units = readFileSync(join(folder, 'lookups', 'units.json'), 'utf8');
    const gear = readFileSync(join(folder, 'equip-sets.json'), 'utf8');
    const lookups = parseLookups(units, gear);
    return {
      lookups,
      unitName: catalogUnitNames(units),
      gearTable: { equipment: lookups.equipment, revision: sha256Hex(gear) },
      namesProblem: null,
    };
  } catch (error) {
    const lookups = { units: {}, equipment: {} };
    return { lookups, unitName: () => null, gearTable: null, namesProblem: errorMessage(error) };
  }
}
