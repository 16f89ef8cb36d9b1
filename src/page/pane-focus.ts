// Keeps the keyboard on the screen that is shown, also when what had the focus has gone.
import { type FocusEvent, type RefObject, useEffect, useLayoutEffect, useRef } from 'react';

const SHOWN = '.pane:not([hidden])';
const SCROLLS = /^(Arrow|Page|Home$|End$| $)/;

interface FocusInPanes {
  ref: RefObject<HTMLElement | null>;
  onFocus(event: FocusEvent): void;
}

/** `view` differs whenever something else is shown. The answer goes to the element that holds the panes. */
export function useFocusInPanes(view: string): FocusInPanes {
  const ref = useRef<HTMLElement>(null);
  const shown = useRef(view);
  /** Where the focus was last in each pane: a list that comes back has it on the row that was opened. */
  const last = useRef(new WeakMap<Element, HTMLElement>());

  useLayoutEffect(() => {
    // At the start there is nothing yet that could have lost the focus.
    if (shown.current === view) return;
    shown.current = view;
    const { activeElement, body } = document;
    const isKept = activeElement !== body && activeElement?.checkVisibility({ visibilityProperty: true });
    const pane = ref.current?.querySelector<HTMLElement>(SHOWN);
    if (pane && !isKept) (last.current.get(pane) ?? pane).focus({ preventScroll: true });
  }, [view]);

  // A row that scrolled out of a long list took the focus along, and a click above a list does not reach it: the next key
  // scrolls the list all the same.
  useEffect(() => {
    function keyDown({ key }: KeyboardEvent): void {
      const pane = ref.current?.querySelector<HTMLElement>(SHOWN);
      const { activeElement, body } = document;
      if ((activeElement !== body && activeElement !== pane) || !SCROLLS.test(key)) return;
      (pane?.querySelector<HTMLElement>('.screen-fixed__list') ?? pane)?.focus({ preventScroll: true });
    }
    document.addEventListener('keydown', keyDown, true);
    return () => document.removeEventListener('keydown', keyDown, true);
  }, []);

  function onFocus({ target }: FocusEvent): void {
    const pane = target.closest('.pane');
    if (pane !== null) last.current.set(pane, target as HTMLElement);
  }
  return { ref, onFocus };
}
