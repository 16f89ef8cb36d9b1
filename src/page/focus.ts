// Keeps the keyboard where the player is, when the control that they used goes away or is switched off for a while.
import { type FocusEvent, type RefCallback, useCallback, useLayoutEffect, useRef } from 'react';

const PANE = '.pane';
/** What the keys scroll. */
const SCROLLERS = `.screen-fixed__list, ${PANE}`;

/** `key` differs whenever something else is shown. The answer goes to the element that holds the panes. */
export function useFocusInPanes(key: string): {
  ref: RefCallback<HTMLElement>;
  onFocus(event: FocusEvent): void;
} {
  const main = useRef<HTMLElement>(null);
  const shown = useRef(key);
  /** Where the focus was last in each pane: a list that comes back has it on the row that was opened. */
  const last = useRef(new WeakMap<Element, HTMLElement>());
  /** What the player uses, until they press something that takes no focus. */
  const used = useRef<HTMLElement>(null);

  useLayoutEffect(() => {
    if (shown.current === key) return;
    shown.current = key;
    const { activeElement, body } = document;
    if (activeElement !== null && activeElement !== body && activeElement.checkVisibility()) return;
    const pane = main.current?.querySelector<HTMLElement>(`:scope > ${PANE}:not([hidden])`);
    if (pane) (last.current.get(pane) ?? pane).focus({ preventScroll: true });
  }, [key]);

  const ref = useCallback((element: HTMLElement) => {
    main.current = element;
    const watcher = new MutationObserver((changes) => {
      if (used.current !== null && document.activeElement === document.body)
        successorOf(used.current, changes)?.focus({ preventScroll: true });
    });
    watcher.observe(element, { childList: true, subtree: true, attributeFilter: ['disabled'] });
    const forget = () => {
      used.current = null;
    };
    document.addEventListener('pointerdown', forget, true);
    return () => {
      watcher.disconnect();
      document.removeEventListener('pointerdown', forget, true);
    };
  }, []);

  const onFocus = ({ target }: FocusEvent) => {
    const pane = target.closest(PANE);
    if (pane === null || !(target instanceof HTMLElement)) return;
    last.current.set(pane, target);
    used.current = target;
  };
  return { ref, onFocus };
}

/** Who has the focus after a control that lost it: itself once it works again, the button beside it, or what scrolls there. */
function successorOf(control: HTMLElement, changes: readonly MutationRecord[]): HTMLElement | null {
  if (control.isConnected) return control.matches(':disabled') ? null : control;
  const change = changes.find(({ removedNodes }) => [...removedNodes].some((node) => node.contains(control)));
  if (change === undefined) return null;
  const { previousSibling, nextSibling, target } = change;
  const beside = [previousSibling, nextSibling].find(
    (node) => node instanceof HTMLButtonElement && node.isConnected,
  );
  if (beside) return beside as HTMLElement;
  const scroller = (target as Element).closest<HTMLElement>(SCROLLERS);
  if (scroller !== null) scroller.tabIndex = -1;
  return scroller;
}
