// The application menu as a bar above the page, by mouse and by keyboard.

import type { MenuRole } from '../bridge/json-channel.ts';
import { drawMenuList, menuCover, menuItems, moveFocus, onKeys } from './menu-list.ts';
import type { DrawnItem, DrawnMenu } from './window-calls.ts';

interface MenuEvents {
  choose(role: MenuRole): void;
  /** The menu is closed: the focus belongs to the page again. */
  leave(): void;
}

export function createMenuBar(bar: HTMLElement, events: MenuEvents) {
  const cover = menuCover(leave);
  const heads = () => [...bar.querySelectorAll<HTMLButtonElement>('.head')];
  const openHead = () => heads().find((head) => head.ariaExpanded === 'true');

  function close(): void {
    cover.remove();
    bar.querySelector('[role=menu]')?.remove();
    for (const head of heads()) head.ariaExpanded = 'false';
  }

  function leave(): void {
    close();
    events.leave();
  }

  function open(head: HTMLButtonElement, entries: readonly DrawnItem[]): void {
    close();
    head.ariaExpanded = 'true';
    document.body.append(cover);
    head.after(
      drawMenuList(head.textContent, entries, (role) => {
        leave();
        events.choose(role);
      }),
    );
  }

  function drawMenu(menu: DrawnMenu): HTMLElement {
    const place = document.createElement('div');
    const head = document.createElement('button');
    head.className = 'head';
    head.role = 'menuitem';
    head.ariaHasPopup = 'menu';
    head.ariaExpanded = 'false';
    head.tabIndex = -1;
    head.textContent = menu.label;
    head.addEventListener('pointerdown', (event) => {
      event.preventDefault();
      if (head.ariaExpanded === 'true') close();
      else open(head, menu.items);
      head.focus();
    });
    head.addEventListener('pointerenter', () => {
      if (openHead() && openHead() !== head) head.click();
    });
    // A click with `detail` 0 comes from the keyboard, a screen reader or `head.click()`. A pointer has opened the menu
    // before, on `pointerdown`.
    head.addEventListener('click', (event) => {
      if (event.detail > 0) return;
      open(head, menu.items);
      menuItems(bar)[0]?.focus();
    });
    place.append(head);
    return place;
  }

  function moveHead(step: number): void {
    const wasOpen = openHead();
    // The focus may be on an entry of the open menu. The next menu is counted from the head above that entry.
    wasOpen?.focus();
    close();
    moveFocus(heads(), step);
    if (wasOpen) (document.activeElement as HTMLButtonElement).click();
  }

  const shown = () => (openHead() ? menuItems(bar) : heads());
  onKeys(bar, {
    ArrowRight: () => moveHead(1),
    ArrowLeft: () => moveHead(-1),
    ArrowDown: () =>
      openHead() ? moveFocus(menuItems(bar), 1) : (document.activeElement as HTMLElement).click(),
    ArrowUp: () => moveFocus(menuItems(bar), -1),
    Home: () => shown()[0]?.focus(),
    End: () => shown().at(-1)?.focus(),
    Escape: leave,
    Tab: leave,
  });

  return {
    set(menus: readonly DrawnMenu[]): void {
      close();
      bar.replaceChildren(...menus.map(drawMenu));
    },
    toggleFocus(): void {
      if (bar.contains(document.activeElement)) leave();
      else heads()[0]?.focus();
    },
  };
}
