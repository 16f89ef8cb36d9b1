// Makes a double click do what a single one does. The second click is dropped if the first one has brought another
// screen or another button under the mouse.
import { type MouseEvent, useRef } from 'react';

interface OnClicks {
  onMouseDownCapture(event: MouseEvent): void;
  onClickCapture(event: MouseEvent): void;
}

/** `view` is different for every screen. The returned handlers belong on the element around the screens. */
export function useDoubleClicks(view: string): OnClicks {
  /** The screen and the button that the first click of a double click hit. */
  const first = useRef('');
  function hear(event: MouseEvent<Element>): void {
    // Compared by text, as React may turn the pressed button's element into another button.
    const words = (event.target as Element).closest('button')?.textContent;
    const met = `${view} ${words}`;
    if (event.detail < 2) first.current = met;
    if (first.current === met) return;
    event.preventDefault();
    event.stopPropagation();
  }
  // The press alone would already select a word of the new screen, or move the focus.
  return { onMouseDownCapture: hear, onClickCapture: hear };
}
