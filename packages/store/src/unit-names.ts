// Finds unit names in the protocol's lookups, for units that were only seen in a draft.

/**
 * Returns a function that gives the name of a unit template, or null if it is not listed. It takes the lookups as text,
 * so that a store can name units without the engine's code for reading lookups.
 */
export function catalogUnitNames(unitsJsonText: string): (templateId: number) => string | null {
  const { units } = JSON.parse(unitsJsonText) as { units?: Record<string, UnitEntry | undefined> | null };
  return (templateId) => {
    const entry = units?.[templateId];
    return nameOf(entry?.display_name) ?? nameOf(entry?.name);
  };
}

interface UnitEntry {
  display_name?: unknown;
  name?: unknown;
}

function nameOf(value: unknown): string | null {
  return typeof value === 'string' && value !== '' ? value : null;
}
