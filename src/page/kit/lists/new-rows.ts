// Takes the keyboard to the first of the rows that a player asked for: the button that brings them moves away below.
import type { MouseEvent } from 'react';

/** For the click on such a button. Whoever goes elsewhere while the rows are on their way stays there. */
export function goToNewRows({ currentTarget: button }: MouseEvent<HTMLElement>): void {
  const screen = button.closest('.pane');
  if (screen === null) return;
  const controls = () => [...screen.querySelectorAll<HTMLElement>('button, a[href]')];
  const before = controls();
  const last = before[before.indexOf(button) - 1];
  if (last === undefined) return;
  // A long list says how many rows it has, also of those that it does not draw.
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
