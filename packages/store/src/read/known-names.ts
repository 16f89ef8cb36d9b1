// What units are called: by the stored matches, else by the catalog.
import type { StoreContext } from '../context.ts';
import { countedTeams } from './counted-teams.ts';

/** A unit's name; the last by the alphabet when matches of different times name it differently. */
export function unitNames({ driver, unitName }: StoreContext): (templateId: number) => string | null {
  const { names } = countedTeams(driver);
  return (templateId) => names.get(templateId) ?? unitName(templateId);
}

export function addName(names: Map<number, string>, templateId: number, name: string | null): void {
  if (name === null) return;
  const known = names.get(templateId);
  if (known === undefined || name > known) names.set(templateId, name);
}
