// Opens, moves and closes tips, by what the player does anywhere on the page.
import { isSame } from '../same.ts';
import { groupTip, readTip, type ShownTip } from './content.ts';

/** How long the pointer has to rest on a trigger before its tip opens. */
const HOVER_INTENT_MS = 250;
/** Within this time after a tip has closed, the next one opens at once. */
const SCAN_WINDOW_MS = 400;

/** Controls, which can get the focus themselves. Tips inside them cannot. */
export const CONTROLS = 'button, a[href], input, select, textarea, summary, [role="button"], [role="tab"]';
/** A click on these pins no tip. `data-works-button` marks an element that handles the clicks for its button. */
export const TIP_CONTROLS = `${CONTROLS}, [data-works-button]`;

const TIP_ATTRIBUTES = ['data-tip', 'data-tip-title', 'data-tip-meta', 'data-tip-tone'];

export interface OpenTip {
  trigger: Element;
  shown: ShownTip;
  pinned: boolean;
}

const triggerOf = (target: EventTarget | null): Element | null =>
  target instanceof Element ? target.closest('[data-tip]') : null;

/** The element whose tip opens when `target` gets the focus: its trigger, or a button with a group of tips. */
const reachedBy = (target: Element): Element | null =>
  triggerOf(target) ?? (target.matches(`:is(${CONTROLS})[data-tips]`) ? target : null);

const contentOf = (trigger: Element): ShownTip | null =>
  trigger.hasAttribute('data-tips') && !trigger.hasAttribute('data-tip')
    ? groupTip(trigger)
    : readTip((name) => trigger.getAttribute(name));

const inside = (element: Element | null, target: EventTarget | null): boolean =>
  target instanceof Node && element !== null && element.contains(target);

function operatesControl(target: Element): boolean {
  if (target.closest(TIP_CONTROLS)) return true;
  const control = target.closest('label')?.control;
  return control ? !control.matches(':disabled, [aria-disabled="true"]') : false;
}

function overlapsWindow(element: Element): boolean {
  const { top, right, bottom, left } = element.getBoundingClientRect();
  return bottom > 0 && right > 0 && top < innerHeight && left < innerWidth;
}

/**
 * Watches the page until the returned function is called. `onChange` gets the tip to show, or null. If it gets the same
 * tip again, the tip has to be placed again. `bubble` returns the element that shows the tip.
 */
export function keepTips(bubble: () => Element | null, onChange: (tip: OpenTip | null) => void): () => void {
  let tip: OpenTip | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let closedAt = Number.NEGATIVE_INFINITY;
  /** True from a key press until the mouse moves. An element that scrolls under the resting mouse opens no tip. */
  let mouseRests = false;
  const watcher = new MutationObserver(follow);

  function show(next: OpenTip): void {
    if (tip === null)
      watcher.observe(document, {
        childList: true,
        subtree: true,
        attributes: true,
        attributeFilter: TIP_ATTRIBUTES,
      });
    tip = next;
    onChange(tip);
  }

  function open(trigger: Element, pinned: boolean): void {
    const shown = contentOf(trigger);
    if (shown !== null) show({ trigger, shown, pinned });
  }

  function close(): void {
    clearTimeout(timer);
    if (tip === null) return;
    closedAt = performance.now();
    tip = null;
    watcher.disconnect();
    onChange(null);
  }

  /** Updates the open tip when its trigger changes, and closes it when the trigger is gone. */
  function follow(): void {
    if (tip === null) return;
    const shown = tip.trigger.isConnected ? contentOf(tip.trigger) : null;
    if (shown === null) close();
    else if (!isSame(shown, tip.shown)) show({ ...tip, shown });
  }

  function pointerOver({ pointerType, target }: PointerEvent): void {
    if (mouseRests) return;
    const trigger = pointerType === 'mouse' ? triggerOf(target) : null;
    if (trigger === null || trigger === tip?.trigger) return;
    clearTimeout(timer);
    if (tip?.pinned) return;
    const scanning = tip !== null || performance.now() - closedAt < SCAN_WINDOW_MS;
    if (scanning) open(trigger, false);
    else timer = setTimeout(open, HOVER_INTENT_MS, trigger, false);
  }

  function pointerMove(event: PointerEvent): void {
    if (!mouseRests) return;
    mouseRests = false;
    pointerOver(event);
  }

  function pointerOut({ pointerType, target, relatedTarget }: PointerEvent): void {
    const trigger = pointerType === 'mouse' ? triggerOf(target) : null;
    if (trigger === null || inside(trigger, relatedTarget)) return;
    clearTimeout(timer);
    if (tip?.trigger === trigger && !tip.pinned) close();
  }

  function click({ target }: MouseEvent): void {
    const trigger = triggerOf(target);
    if (trigger === null) {
      if (!inside(bubble(), target)) close();
      return;
    }
    clearTimeout(timer);
    const operates = operatesControl(target as Element) && !trigger.hasAttribute('data-tip-pin');
    if (operates || (tip?.pinned && tip.trigger === trigger)) close();
    else open(trigger, true);
  }

  function focusIn({ target }: FocusEvent): void {
    if (!(target instanceof Element) || !target.matches(':focus-visible')) return;
    const trigger = reachedBy(target);
    if (trigger !== null) open(trigger, false);
  }

  function focusOut({ target }: FocusEvent): void {
    if (tip !== null && !tip.pinned && inside(tip.trigger, target)) close();
  }

  function keyDown({ key }: KeyboardEvent): void {
    mouseRests = true;
    if (key === 'Escape') close();
  }

  function moved({ type, target }: Event): void {
    if (tip === null || (type === 'scroll' && inside(bubble(), target))) return;
    const focused = tip.trigger.matches(':focus-visible, :has(:focus-visible)');
    if (!tip.pinned && focused && overlapsWindow(tip.trigger)) open(tip.trigger, false);
    else close();
  }

  const hearing = new AbortController();
  const { signal } = hearing;
  document.addEventListener('pointerover', pointerOver, { signal });
  document.addEventListener('pointermove', pointerMove, { signal });
  document.addEventListener('pointerout', pointerOut, { signal });
  document.addEventListener('click', click, { signal });
  document.addEventListener('focusin', focusIn, { signal });
  document.addEventListener('focusout', focusOut, { signal });
  document.addEventListener('keydown', keyDown, { signal });
  addEventListener('scroll', moved, { signal, capture: true });
  addEventListener('resize', moved, { signal });
  return () => {
    hearing.abort();
    clearTimeout(timer);
    watcher.disconnect();
  };
}
