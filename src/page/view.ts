// What the window shows, as one value, and where the player can go from there.
import { COSMO_SCREENS, type RailScreen } from './kit/rail-screens.ts';

type CosmoScreen = (typeof COSMO_SCREENS)[number];

export type View =
  | { screen: RailScreen }
  | { screen: 'match'; matchId: string; from: RailScreen }
  /** A match that was opened from the screen of this opponent. */
  | { screen: 'match'; matchId: string; from: 'opponent'; pseudonym: string }
  | { screen: 'opponent'; pseudonym: string }
  | { screen: 'cosmo-attempt'; battleUid: string; from: CosmoScreen };

export const START: View = { screen: 'history' };

/** A key that is the same for two views that show the same thing. */
export function viewKey(view: View): string {
  switch (view.screen) {
    case 'match':
      return `match:${view.matchId}`;
    case 'opponent':
      return `opponent:${view.pseudonym}`;
    case 'cosmo-attempt':
      return `cosmo-attempt:${view.battleUid}`;
    default:
      return view.screen;
  }
}

export function isCosmoView(view: View): boolean {
  return view.screen === 'cosmo-attempt' || COSMO_SCREENS.some((screen) => screen === view.screen);
}

/** Whether the list of matches stays alive, as it is shown or a match was opened from it. */
export function keepsHistory(view: View): boolean {
  return railScreen(view) === 'history';
}

export function keepsOpponents(view: View): boolean {
  return railScreen(view) === 'opponents';
}

/** The opponent whose screen is shown, or stays alive behind a match that was opened from it. */
export function opponentOf(view: View): string | null {
  return 'pseudonym' in view ? view.pseudonym : null;
}

export function keepsCosmoAttempts(view: View): boolean {
  return railScreen(view) === 'cosmo-attempts';
}

/** The screen that the rail marks. For a match, an opponent or an attempt, it is the list from which it was opened. */
export function railScreen(view: View): RailScreen {
  switch (view.screen) {
    case 'match':
      return view.from === 'opponent' ? 'opponents' : view.from;
    case 'opponent':
      return 'opponents';
    case 'cosmo-attempt':
      return view.from;
    default:
      return view.screen;
  }
}

export function matchFrom(view: View, matchId: string): View {
  return view.screen === 'opponent'
    ? { screen: 'match', matchId, from: 'opponent', pseudonym: view.pseudonym }
    : { screen: 'match', matchId, from: railScreen(view) };
}

export function attemptFrom(view: View, battleUid: string): View {
  if (view.screen === 'cosmo-attempt') return { ...view, battleUid };
  const from = view.screen === 'cosmo-bosses' ? 'cosmo-bosses' : 'cosmo-attempts';
  return { screen: 'cosmo-attempt', battleUid, from };
}

/** The view to which Back leads. A view without Back is returned unchanged. */
export function backFrom(view: View): View {
  if (view.screen === 'match' && view.from === 'opponent') {
    return { screen: 'opponent', pseudonym: view.pseudonym };
  }
  const screen = railScreen(view);
  return screen === view.screen ? view : { screen };
}
