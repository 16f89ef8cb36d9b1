// A double click does what a single one does: its second half is not meant for the screen that the first one brought, nor for
// a button that has taken the place of the pressed one.
import { type MouseEvent, useRef } from 'react';

interface OnClicks {
  onMouseDownCapture(event: MouseEvent): void;
  onClickCapture(event: MouseEvent): void;
}

/** `view` differs whenever another screen is shown. The answer goes to the element that holds the screens. */
export function useDoubleClicks(view: string): OnClicks {
  /** What the first half of a double click met. */
  const first = useRef('');
  function hear(event: MouseEvent<Element>): void {
    // Another button may take the very element of the pressed one: its words tell them apart.
    const words = (event.target as Element).closest('button')?.textContent;
    const met = `${view} ${words}`;
    if (event.detail < 2) first.current = met;
    if (first.current === met) return;
    event.preventDefault();
    event.stopPropagation();
  }
  return { onMouseDownCapture: hear, onClickCapture: hear };
}
