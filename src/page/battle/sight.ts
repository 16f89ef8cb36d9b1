// Scrolls a fight so that the selected step stays in sight, and docks the board, made small, above the steps.
import type { RefCallback } from 'react';
import { flushSync } from 'react-dom';

const paneOf = (fight: Element) => fight.closest('.pane')!;
const selectedIn = (fight: Element) => fight.querySelector('.step[data-selected]')!;
const topOf = (element: Element) => element.getBoundingClientRect().top;

/** How many px are left to scroll until the board docks. The steps' scroll margin is the docked board's height. */
function wayToDock(fight: Element): number {
  const steps = fight.querySelector('.turns')!;
  return topOf(steps) - topOf(paneOf(fight)) - Number.parseFloat(getComputedStyle(steps).scrollMarginTop);
}

/** Docks the board, which makes it small, once the steps have scrolled up to it. */
export const dockBoard: RefCallback<HTMLElement> = (board: HTMLElement) => {
  const fight = board.parentElement!;
  const pane = paneOf(fight);
  function follow(): void {
    const isDocked = wayToDock(fight) < 1;
    // The styles fill up the docked board to its full height, so that the steps below do not move.
    if (isDocked && !board.hasAttribute('data-docked'))
      board.style.setProperty('--full-board', `${board.offsetHeight}px`);
    board.toggleAttribute('data-docked', isDocked);
  }
  pane.addEventListener('scroll', follow);
  return () => pane.removeEventListener('scroll', follow);
};

/** Scrolls to the selected step if it is out of sight. A step that was clicked stays under the pointer. */
export function showSelected(fight: Element): void {
  selectedIn(fight).scrollIntoView({ block: 'nearest' });
}

/** For the step controls: docks the board first if it and the selected step do not both fit into the window. */
export function followSelected(fight: Element): void {
  const isBoardWhole = topOf(fight.querySelector('.battle-board')!) >= topOf(paneOf(fight));
  const isStepWhole =
    selectedIn(fight).getBoundingClientRect().bottom <= topOf(fight.querySelector('.step-controls')!);
  if (!isBoardWhole || !isStepWhole) paneOf(fight).scrollBy(0, Math.max(0, wayToDock(fight)));
  showSelected(fight);
}

/** Makes a change that adds or removes lines above the selected step, and keeps the step in place on the screen. */
export function holdSelected(fight: Element, change: () => void): void {
  const before = topOf(selectedIn(fight));
  flushSync(change);
  if (before > 0 && before < innerHeight) paneOf(fight).scrollBy(0, topOf(selectedIn(fight)) - before);
}
