// Keeps the focus on the shown screen, also when the focused element is removed or hidden.
import { type FocusEvent, type RefObject, useEffect, useLayoutEffect, useRef } from 'react';

const SHOWN = '.pane:not([hidden])';
const SCROLLS = /^(Arrow|Page|Home$|End$| $)/;

interface FocusInPanes {
  ref: RefObject<HTMLElement | null>;
  onFocus(event: FocusEvent): void;
}

/** `view` is different whenever something else is shown. The result belongs on the element around the panes. */
export function useFocusInPanes(view: string): FocusInPanes {
  const ref = useRef<HTMLElement>(null);
  const shown = useRef(view);
  /** The last focused element of each pane. Back in a list, the focus is on the row that was opened. */
  const last = useRef(new WeakMap<Element, HTMLElement>());

  useLayoutEffect(() => {
    // Nothing takes the focus at the start: the first Tab key leads to the rail.
    if (shown.current === view) return;
    shown.current = view;
    const { activeElement, body } = document;
    const isKept = activeElement !== body && activeElement?.checkVisibility({ visibilityProperty: true });
    const pane = ref.current?.querySelector<HTMLElement>(SHOWN);
    if (pane && !isKept) (last.current.get(pane) ?? pane).focus({ preventScroll: true });
  }, [view]);

  // Makes keys such as Page Down scroll the list even if it has lost the focus. This happens when the focused row
  // scrolls out of a long list, and at a click above the list.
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
