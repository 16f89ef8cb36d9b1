// Lets the browser's own search find all rows: once the player opens it, the lists of the screen draw every row.
import { useSyncExternalStore } from 'react';

/** The pane in which the search was opened. */
let searched: Element | null = null;

/**
 * True from the moment the search is opened until the player leaves the screen. A list that stays alive behind what was
 * opened from it keeps all its rows, so that Back finds it as it was.
 */
export function useSearched(): boolean {
  return useSyncExternalStore(watchKeys, isSearched);
}

const isSearched = () => searched?.isConnected ?? false;

function watchKeys(onChange: () => void): () => void {
  const keyDown = ({ key, code, ctrlKey, metaKey }: KeyboardEvent) => {
    // On a keyboard of another alphabet, the F key writes another letter.
    if (key !== 'F3' && !((ctrlKey || metaKey) && (code === 'KeyF' || key === 'f'))) return;
    searched = document.querySelector('.pane:not([hidden])');
    onChange();
  };
  addEventListener('keydown', keyDown);
  return () => removeEventListener('keydown', keyDown);
}
