// When a player loads older rows, moves the focus to the first of them. Else it would stay on the button, far below.
import type { MouseEvent } from 'react';

/** The click handler of that button. If the player moves the focus while the rows load, it is left alone. */
export function goToNewRows({ currentTarget: button }: MouseEvent<HTMLElement>): void {
  const screen = button.closest('.pane');
  if (screen === null) return;
  const controls = () => [...screen.querySelectorAll<HTMLElement>('button, a[href]')];
  const before = controls();
  const last = before[before.indexOf(button) - 1];
  if (last === undefined) return;
  // A long list does not draw all rows, but `aria-setsize` has their number.
  const known = Number(last.closest('[aria-setsize]')?.ariaSetSize ?? 0);
  const watcher = new MutationObserver(() => {
    if (button.isConnected && document.activeElement !== button) return watcher.disconnect();
    const now = controls();
    const next =
      known > 0
        ? screen.querySelector<HTMLElement>(`[aria-posinset="${known + 1}"] button`)
        : last.isConnected && now[now.indexOf(last) + 1];
    if (!next || next === button) return;
    watcher.disconnect();
    next.focus();
  });
  watcher.observe(screen, { childList: true, subtree: true });
}
