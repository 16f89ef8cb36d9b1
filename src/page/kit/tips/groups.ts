// Leads the keyboard through tips that stand together: Tab reaches one of them, arrow keys the others.
import { CONTROLS, TIP_CONTROLS } from './keeper.ts';

const GROUP = '[data-tips]';
type Way = 'next' | 'previous' | 'below' | 'above';
const ARROWS: Readonly<Record<string, Way>> = {
  ArrowRight: 'next',
  ArrowLeft: 'previous',
  ArrowDown: 'below',
  ArrowUp: 'above',
};

/** A screen that is kept behind another is hidden by the visibility of its pane. */
const isSeen = (element: Element) => element.checkVisibility({ visibilityProperty: true });

/** The tips that the keyboard can stand on: nothing in a control takes the focus, and a group in a group is its own. */
function tipsOf(group: Element): HTMLElement[] {
  const bounds = `${GROUP}, ${CONTROLS}, [aria-hidden="true"]`;
  const tips = group.querySelectorAll<HTMLElement>('[data-tip]');
  return [...tips].filter((tip) => tip.closest(bounds) === group && isSeen(tip));
}

/**
 * Works for the whole page until the answer is called. The elements stay as they are until a key is pressed, so that
 * hundreds of tips cost nothing while they are drawn.
 */
export function leadThroughTips(): () => void {
  /** By which tip Tab reaches each group: the one where the player was last, or the first. */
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
      // Around a tip the same keys may mean something else, as the next step of a fight.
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

/** Whether the key is one that leads through a group. */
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

/** Pins the tip, as a click does. */
function press({ key, target }: TipKey): boolean {
  if (key !== 'Enter' && key !== ' ') return false;
  if (target.hasAttribute('data-tip-pin') || target.closest(TIP_CONTROLS) === null) target.click();
  return true;
}

/** Left and right follow the order of the page and so reach every tip; up and down go to the nearest one there. */
function neighbour(from: HTMLElement, tips: readonly HTMLElement[], way: Way): HTMLElement | undefined {
  const at = tips.indexOf(from);
  if (way === 'next') return tips[at + 1];
  if (way === 'previous') return tips[at - 1];
  const start = from.getBoundingClientRect();
  const there = tips.flatMap((tip) => {
    const { top, bottom, left, width } = tip.getBoundingClientRect();
    const gap = way === 'below' ? top - start.bottom : start.top - bottom;
    const aside = Math.abs(left + width / 2 - (start.left + start.width / 2));
    // Neighbouring lines may overlap by a rounded pixel. A line further away counts more than a place further aside.
    return gap < -1 ? [] : [{ tip, distance: 4 * gap + aside }];
  });
  return there.sort((a, b) => a.distance - b.distance)[0]?.tip;
}
