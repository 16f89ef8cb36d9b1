// What of a fight stays in sight while its steps scroll: the selected one, and above them the board, which then is small.
import type { RefCallback } from 'react';
import { flushSync } from 'react-dom';

const paneOf = (fight: Element) => fight.closest('.pane')!;
const selectedIn = (fight: Element) => fight.querySelector('.step[data-selected]')!;
const topOf = (element: Element) => element.getBoundingClientRect().top;

/** How far the steps have to scroll until they leave only the small board its room, which is their scroll margin. */
function wayToDock(fight: Element): number {
  const steps = fight.querySelector('.turns')!;
  return topOf(steps) - topOf(paneOf(fight)) - Number.parseFloat(getComputedStyle(steps).scrollMarginTop);
}

/** Makes the board small once the steps have come up to it. */
export const dockBoard: RefCallback<HTMLElement> = (board: HTMLElement) => {
  const fight = board.parentElement!;
  const pane = paneOf(fight);
  function follow(): void {
    const isDocked = wayToDock(fight) < 1;
    // The large board leaves its height behind, so that nothing below it moves.
    if (isDocked && !board.hasAttribute('data-docked'))
      board.style.setProperty('--full-board', `${board.offsetHeight}px`);
    board.toggleAttribute('data-docked', isDocked);
  }
  pane.addEventListener('scroll', follow, { passive: true });
  return () => pane.removeEventListener('scroll', follow);
};

/** Scrolls only as far as it has to: a step that was clicked stays under the pointer. */
export function showSelected(fight: Element): void {
  selectedIn(fight).scrollIntoView({ block: 'nearest' });
}

/** The same on the way from step to step. Where the whole board has no room beside them, it docks at once. */
export function followSelected(fight: Element): void {
  const isBoardWhole = topOf(fight.querySelector('.battle-board')!) >= topOf(paneOf(fight));
  const isStepWhole =
    selectedIn(fight).getBoundingClientRect().bottom <= topOf(fight.querySelector('.step-controls')!);
  if (!isBoardWhole || !isStepWhole) paneOf(fight).scrollBy(0, Math.max(0, wayToDock(fight)));
  showSelected(fight);
}

/** What a change lists or leaves out above the selected step moves it nowhere, where it is in sight. */
export function holdSelected(fight: Element, change: () => void): void {
  const before = topOf(selectedIn(fight));
  flushSync(change);
  if (before > 0 && before < innerHeight) paneOf(fight).scrollBy(0, topOf(selectedIn(fight)) - before);
}
