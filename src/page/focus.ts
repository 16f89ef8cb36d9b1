// Keeps the keyboard where the player is, when the control that they used goes away with its screen.
import { type FocusEvent, type RefObject, useLayoutEffect, useRef } from 'react';

const PANE = '.pane';

/** `key` differs whenever something else is shown. The answer goes to the element that holds the panes. */
export function useFocusInPanes(key: string): {
  ref: RefObject<HTMLElement | null>;
  onFocus(event: FocusEvent): void;
} {
  const ref = useRef<HTMLElement>(null);
  const shown = useRef(key);
  /** Where the focus was last in each pane: a list that comes back has it on the row that was opened. */
  const last = useRef(new WeakMap<Element, HTMLElement>());

  useLayoutEffect(() => {
    if (shown.current === key) return;
    shown.current = key;
    const { activeElement, body } = document;
    if (activeElement !== null && activeElement !== body && activeElement.checkVisibility()) return;
    const pane = ref.current?.querySelector<HTMLElement>(`:scope > ${PANE}:not([hidden])`);
    if (pane) (last.current.get(pane) ?? pane).focus({ preventScroll: true });
  }, [key]);

  const onFocus = ({ target }: FocusEvent) => {
    const pane = target.closest(PANE);
    if (pane !== null && target instanceof HTMLElement) last.current.set(pane, target);
  };
  return { ref, onFocus };
}
