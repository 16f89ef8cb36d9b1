// What the window shows: one value, replaced whole whenever the player goes somewhere else.
import type { RailScreen } from './kit/Rail.tsx';

type CosmoScreen = 'cosmo-bosses' | 'cosmo-attempts';

export type View =
  | { screen: RailScreen }
  /** `pseudonym`: the opponent from whose screen the match was opened. */
  | { screen: 'match'; matchId: string; from: RailScreen | 'opponent'; pseudonym?: string }
  | { screen: 'opponent'; pseudonym: string }
  | { screen: 'cosmo-attempt'; battleUid: string; from: CosmoScreen };

export const START: View = { screen: 'history' };

const COSMO_SCREENS: readonly RailScreen[] = ['cosmo-bosses', 'cosmo-attempts'];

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
  return view.screen === 'cosmo-attempt' || COSMO_SCREENS.includes(view.screen as RailScreen);
}

/** A list stays alive behind what was opened from it. */
export function keepsHistory(view: View): boolean {
  return view.screen === 'history' || (view.screen === 'match' && view.from === 'history');
}

export function keepsOpponents(view: View): boolean {
  return railScreen(view) === 'opponents';
}

/** The opponent who is shown, or who stays alive behind a match that was opened from there. */
export function opponentOf(view: View): string | null {
  return 'pseudonym' in view ? (view.pseudonym ?? null) : null;
}

export function keepsCosmoAttempts(view: View): boolean {
  return (
    view.screen === 'cosmo-attempts' || (view.screen === 'cosmo-attempt' && view.from === 'cosmo-attempts')
  );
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
  switch (view.screen) {
    case 'opponent':
      return { screen: 'match', matchId, from: 'opponent', pseudonym: view.pseudonym };
    case 'match':
    case 'cosmo-attempt':
      return { screen: 'match', matchId, from: view.from };
    default:
      return { screen: 'match', matchId, from: view.screen };
  }
}

export function attemptFrom(view: View, battleUid: string): View {
  const from =
    view.screen === 'cosmo-attempt'
      ? view.from
      : view.screen === 'cosmo-bosses'
        ? 'cosmo-bosses'
        : 'cosmo-attempts';
  return { screen: 'cosmo-attempt', battleUid, from };
}

/** Where Back leads; a view without a Back stays. */
export function backFrom(view: View): View {
  switch (view.screen) {
    case 'match':
      if (view.from !== 'opponent') return { screen: view.from };
      return view.pseudonym === undefined
        ? { screen: 'opponents' }
        : { screen: 'opponent', pseudonym: view.pseudonym };
    case 'opponent':
      return { screen: 'opponents' };
    case 'cosmo-attempt':
      return { screen: view.from };
    default:
      return view;
  }
}
