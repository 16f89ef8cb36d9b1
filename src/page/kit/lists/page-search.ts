// The browser's own search finds only what is drawn: once the player turns to it, all lists of the screen draw all rows.
import { useSyncExternalStore } from 'react';

/** The pane in which the search was opened. */
let searched: Element | null = null;

/** True from when the search is opened until the player leaves the screen, also for a list that comes meanwhile. */
export function useSearched(): boolean {
  return useSyncExternalStore(watchKeys, isSearched);
}

const isSearched = () => searched?.checkVisibility({ visibilityProperty: true }) ?? false;

function watchKeys(onChange: () => void): () => void {
  const keyDown = ({ key, code, ctrlKey, metaKey }: KeyboardEvent) => {
    if (key !== 'F3' && !((ctrlKey || metaKey) && (code === 'KeyF' || key === 'f'))) return;
    searched = document.querySelector('.pane:not([hidden])');
    onChange();
  };
  addEventListener('keydown', keyDown);
  return () => removeEventListener('keydown', keyDown);
}
