// The browser's own search finds only what is drawn: once the player turns to it, a table draws all its rows.
import { useEffect, useState } from 'react';

/** True from the first time that the search is opened while the table is there. */
export function useSearched(): boolean {
  const [isSearched, setSearched] = useState(false);
  useEffect(() => {
    const keyDown = ({ key, code, ctrlKey, metaKey }: KeyboardEvent) => {
      if (key === 'F3' || ((ctrlKey || metaKey) && (code === 'KeyF' || key === 'f'))) setSearched(true);
    };
    addEventListener('keydown', keyDown);
    return () => removeEventListener('keydown', keyDown);
  }, []);
  return isSearched;
}
