// Names units by the protocol's unit lookups, for those that were only seen in a draft.

/**
 * Gives the function that names a unit template: null for one that is not listed. It takes the lookups as text, so that a
 * store can have its names without the engine's reading of them.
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
