// Goes to any screen of the page with the same clicks as a player.
import { FIRST_ROW } from '../../src/main/shots/walk.ts';
import { GROUPS } from '../../src/page/kit/rail-screens.ts';
import type { OpenedPage } from './opened-page.ts';

export const BATTLE_TAB = '[role="tab"][id$="-tab-battle"]';

/** Screens that are not in the rail: where the way to them begins, and what to click from there. */
export const DETAILS: Readonly<Record<string, { from: string; clicks: readonly string[] }>> = {
  match: { from: 'history', clicks: [FIRST_ROW] },
  battle: { from: 'history', clicks: [FIRST_ROW, BATTLE_TAB] },
  opponent: { from: 'opponents', clicks: [FIRST_ROW] },
  'cosmo-attempt': { from: 'cosmo-attempts', clicks: [FIRST_ROW] },
};

export const SCREENS: readonly string[] = [
  ...GROUPS.flatMap(({ screens }) => screens),
  ...Object.keys(DETAILS),
];

/** After this time, a control counts as missing. Playwright's usual wait is much longer. */
export const SOON = { timeout: 5_000 };

export async function goToScreen({ page, settled }: OpenedPage, screen: string): Promise<void> {
  const { from, clicks } = DETAILS[screen] ?? { from: screen, clicks: [] };
  for (const click of [`[data-rail] [data-screen="${from}"]`, ...clicks]) {
    await page.locator(click).first().click(SOON);
    await settled();
  }
}
