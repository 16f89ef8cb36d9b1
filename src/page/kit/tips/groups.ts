// Makes tips reachable by keyboard. In an element with `data-tips`, Tab reaches one tip and the arrow keys the others.
import { CONTROLS, TIP_CONTROLS } from './keeper.ts';

const GROUP = '[data-tips]';
type Way = 'next' | 'previous' | 'below' | 'above';
const ARROWS: Readonly<Record<string, Way>> = {
  ArrowRight: 'next',
  ArrowLeft: 'previous',
  ArrowDown: 'below',
  ArrowUp: 'above',
};

/** `visibilityProperty`, as a screen behind another one is hidden with `visibility`. */
const isSeen = (element: Element) => element.checkVisibility({ visibilityProperty: true });

/** The tips of a group that can get the focus. Those inside a button or inside another group are left out. */
function tipsOf(group: Element): HTMLElement[] {
  const bounds = `${GROUP}, ${CONTROLS}, [aria-hidden="true"]`;
  const tips = group.querySelectorAll<HTMLElement>('[data-tip]');
  return [...tips].filter((tip) => tip.closest(bounds) === group && isSeen(tip));
}

/**
 * Works for the whole page until the returned function is called. `tabindex` is only set when Tab is pressed, so that
 * hundreds of tips cost nothing before.
 */
export function leadThroughTips(): () => void {
  /** The tip of each group that Tab reaches: the one that last had the focus, or the first. */
  let entries = new Map<Element, HTMLElement>();

  function offerEntries(): void {
    const groups = [...document.querySelectorAll(GROUP)].filter((group) => group.closest(CONTROLS) === null);
    const focused = document.activeElement;
    for (const entry of entries.values()) entry.tabIndex = -1;
    entries = new Map(
      groups.flatMap((group) => {
        const tips = tipsOf(group);
        const entry =
          tips.find((tip) => tip === focused) ?? tips.find((tip) => tip === entries.get(group)) ?? tips[0];
        return entry === undefined ? [] : [[group, entry]];
      }),
    );
    for (const entry of entries.values()) entry.tabIndex = 0;
  }

  function keyDown(event: KeyboardEvent): void {
    if (event.key === 'Tab') offerEntries();
    else if (standsOnTip(event) && (walk(event) || press(event))) {
      event.preventDefault();
      // The elements around a tip may use the same keys, as a fight does for its next step.
      event.stopPropagation();
    }
  }

  document.addEventListener('keydown', keyDown, true);
  return () => document.removeEventListener('keydown', keyDown, true);
}

type TipKey = KeyboardEvent & { target: HTMLElement };

function standsOnTip(event: KeyboardEvent): event is TipKey {
  const { target, ctrlKey, altKey, metaKey, shiftKey } = event;
  const isPlain = !(ctrlKey || altKey || metaKey || shiftKey);
  return isPlain && target instanceof HTMLElement && target.matches(`[data-tip]:not(${CONTROLS})`);
}

/** Moves the focus to another tip of the group. True if the key was an arrow key. */
function walk({ key, target }: TipKey): boolean {
  const way = ARROWS[key];
  const group = target.closest(GROUP);
  if (way === undefined || group === null) return false;
  const next = neighbour(target, tipsOf(group), way);
  if (next !== undefined) {
    next.tabIndex = -1;
    next.focus();
  }
  return true;
}

/** Pins the tip with Enter or Space, as a click does. True if it was one of these keys. */
function press({ key, target }: TipKey): boolean {
  if (key !== 'Enter' && key !== ' ') return false;
  if (target.hasAttribute('data-tip-pin') || target.closest(TIP_CONTROLS) === null) target.click();
  return true;
}

/** Left and right follow the order of the elements, so they reach every tip. Up and down go to the nearest tip. */
function neighbour(from: HTMLElement, tips: readonly HTMLElement[], way: Way): HTMLElement | undefined {
  const at = tips.indexOf(from);
  if (way === 'next') return tips[at + 1];
  if (way === 'previous') return tips[at - 1];
  const start = from.getBoundingClientRect();
  const there = tips.flatMap((tip) => {
    const { top, bottom, left, width } = tip.getBoundingClientRect();
    const gap = way === 'below' ? top - start.bottom : start.top - bottom;
    const aside = Math.abs(left + width / 2 - (start.left + start.width / 2));
    // Lines may overlap by a pixel. A vertical distance counts four times as much as a horizontal one.
    return gap < -1 ? [] : [{ tip, distance: 4 * gap + aside }];
  });
  return there.sort((a, b) => a.distance - b.distance)[0]?.tip;
}
