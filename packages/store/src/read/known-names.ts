// What units are called: by the stored matches, else by the catalog.
import type { StoreContext } from '../context.ts';
import { countedTeams } from './counted-teams.ts';
import { untilChanged } from './unchanged.ts';

/** A unit's name; the last by the alphabet when matches of different times name it differently. */
export function unitNames({ driver, unitName }: StoreContext): (templateId: number) => string | null {
  const known = untilChanged(driver, 'names', () => {
    const names = new Map<number, string>();
    for (const { templateId, name } of countedTeams(driver).units) {
      templateId.forEach((template, unit) => {
        if (template !== null) addName(names, template, name[unit]!);
      });
    }
    return names;
  });
  return (templateId) => known.get(templateId) ?? unitName(templateId);
}

export function addName(names: Map<number, string>, templateId: number, name: string | null): void {
  if (name === null) return;
  const known = names.get(templateId);
  if (known === undefined || name > known) names.set(templateId, name);
}
