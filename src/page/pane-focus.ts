// Keeps the keyboard where the player is, when the control that they used goes away or is switched off for a while.
import { type FocusEvent, type RefCallback, useCallback, useLayoutEffect, useRef } from 'react';

const PANE = '.pane';
/** What the keys scroll. */
const SCROLLERS = `.screen-fixed__list, ${PANE}`;
/** With what the player chooses the language. */
const LANGUAGE = '[data-chooses="language"]';

/**
 * `view` differs whenever something else is shown, `language` whenever all of it is built anew. The answer goes to the
 * element that holds the panes.
 */
export function useFocusInPanes(
  view: string,
  language: number,
): {
  ref: RefCallback<HTMLElement>;
  onFocus(event: FocusEvent): void;
} {
  const main = useRef<HTMLElement>(null);
  const shown = useRef({ view, language });
  /** Where the focus was last in each pane: a list that comes back has it on the row that was opened. */
  const last = useRef(new WeakMap<Element, HTMLElement>());
  /** What the player uses, until they press something that takes no focus. */
  const used = useRef<HTMLElement>(null);
  /** The language has changed, and the screen on which it was chosen is yet to be drawn. */
  const awaitsChoice = useRef(false);

  useLayoutEffect(() => {
    const before = shown.current;
    if (before.view === view && before.language === language) return;
    shown.current = { view, language };
    awaitsChoice.current = before.language !== language;
    const { activeElement, body } = document;
    if (
      activeElement !== null &&
      activeElement !== body &&
      activeElement.checkVisibility({ visibilityProperty: true })
    )
      return;
    const pane = main.current?.querySelector<HTMLElement>(`:scope > ${PANE}:not([hidden])`);
    if (pane) (last.current.get(pane) ?? pane).focus({ preventScroll: true });
  }, [view, language]);

  const ref = useCallback((element: HTMLElement) => {
    main.current = element;
    const watcher = new MutationObserver((changes) => {
      const choice = awaitsChoice.current ? element.querySelector<HTMLElement>(LANGUAGE) : null;
      if (choice !== null && document.activeElement?.matches(`body, ${PANE}`)) choice.focus();
      else if (used.current !== null && document.activeElement === document.body)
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
    if (target !== pane) awaitsChoice.current = false;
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
