// The menu of a right click in a text field: what the application's menu can do to text.

import type { MenuRole } from '../bridge/json-channel.ts';
import { drawMenuList, menuCover, menuItems, moveFocus, onKeys } from './menu-list.ts';
import type { DrawnItem } from './window-calls.ts';

export function openTextMenu(
  entries: readonly DrawnItem[],
  at: { x: number; y: number },
  choose: (role: MenuRole) => void,
): void {
  const field = document.activeElement as HTMLElement | null;
  const cover = menuCover(close);
  const menu = drawMenuList('', entries, (role) => {
    close();
    choose(role);
  });

  function close(): void {
    cover.remove();
    menu.remove();
    field?.focus();
  }

  onKeys(menu, {
    ArrowDown: () => moveFocus(menuItems(menu), 1),
    ArrowUp: () => moveFocus(menuItems(menu), -1),
    Home: () => menuItems(menu)[0]?.focus(),
    End: () => menuItems(menu).at(-1)?.focus(),
    Escape: close,
    Tab: close,
  });
  menu.classList.add('free');
  // While a box is open, nothing outside it can be used. The menu for a field in the box must stand inside it, too.
  (document.querySelector('dialog[open]') ?? document.body).append(cover, menu);
  menu.style.left = `${Math.max(0, Math.min(at.x, innerWidth - menu.offsetWidth))}px`;
  menu.style.top = `${Math.max(0, Math.min(at.y, innerHeight - menu.offsetHeight))}px`;
  menuItems(menu)[0]?.focus();
}
