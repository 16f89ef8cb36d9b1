// What the window shows: one value, replaced whole whenever the player goes somewhere else.
import { COSMO_SCREENS, type RailScreen } from './kit/rail-screens.ts';

type CosmoScreen = (typeof COSMO_SCREENS)[number];

export type View =
  | { screen: RailScreen }
  | { screen: 'match'; matchId: string; from: RailScreen }
  /** Opened from the screen of this opponent. */
  | { screen: 'match'; matchId: string; from: 'opponent'; pseudonym: string }
  | { screen: 'opponent'; pseudonym: string }
  | { screen: 'cosmo-attempt'; battleUid: string; from: CosmoScreen };

export const START: View = { screen: 'history' };

/** The same for two views exactly when they show the same thing. */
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

/** A list stays alive behind what was opened from it. */
export function keepsHistory(view: View): boolean {
  return railScreen(view) === 'history';
}

export function keepsOpponents(view: View): boolean {
  return railScreen(view) === 'opponents';
}

/** The opponent who is shown, or who stays alive behind a match that was opened from there. */
export function opponentOf(view: View): string | null {
  return 'pseudonym' in view ? view.pseudonym : null;
}

export function keepsCosmoAttempts(view: View): boolean {
  return railScreen(view) === 'cosmo-attempts';
}

/** The screen that the rail marks: a detail counts as where it was opened from. */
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

/** Where Back leads; a view without a Back stays. */
export function backFrom(view: View): View {
  switch (view.screen) {
    case 'match':
      return view.from === 'opponent'
        ? { screen: 'opponent', pseudonym: view.pseudonym }
        : { screen: view.from };
    case 'opponent':
      return { screen: 'opponents' };
    case 'cosmo-attempt':
      return { screen: view.from };
    default:
      return view;
  }
}
