// A double click opens what a single one does: its second half is not meant for the screen that the first one brought.
import { type MouseEvent, useRef } from 'react';

interface OnClicks {
  onMouseDownCapture(event: MouseEvent): void;
  onClickCapture(event: MouseEvent): void;
}

/** `view` differs whenever something else is shown. The answer goes to the element that holds it. */
export function useDoubleClicks(view: string): OnClicks {
  const clicked = useRef(view);
  function hear(event: MouseEvent): void {
    if (event.detail < 2) clicked.current = view;
    if (clicked.current === view) return;
    event.preventDefault();
    event.stopPropagation();
  }
  return { onMouseDownCapture: hear, onClickCapture: hear };
}
