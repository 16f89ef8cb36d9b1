// The application menu as a bar above the page, by mouse and by keyboard.
import type { DrawnItem, DrawnMenu } from './boxes.ts';

interface MenuEvents {
  choose(id: number): void;
  /** The menu is done with and the focus belongs to the page again. */
  leave(): void;
}

export function createMenuBar(bar: HTMLElement, events: MenuEvents) {
  const cover = document.createElement('div');
  cover.id = 'cover';
  cover.addEventListener('pointerdown', (event) => {
    event.preventDefault();
    close();
    events.leave();
  });

  const heads = () => [...bar.querySelectorAll<HTMLButtonElement>('.head')];
  const openHead = () => heads().find((head) => head.ariaExpanded === 'true');
  const items = () => [...bar.querySelectorAll<HTMLButtonElement>('.item')];

  function close(): void {
    cover.remove();
    bar.querySelector('[role=menu]')?.remove();
    for (const head of heads()) head.ariaExpanded = 'false';
  }

  function open(head: HTMLButtonElement, entries: readonly DrawnItem[]): void {
    close();
    head.ariaExpanded = 'true';
    const menu = document.createElement('div');
    menu.role = 'menu';
    menu.ariaLabel = head.textContent;
    menu.append(...entries.map(drawItem));
    document.body.append(cover);
    head.after(menu);
  }

  function drawItem(item: DrawnItem): HTMLElement {
    if (item === 'separator') return document.createElement('hr');
    const button = document.createElement('button');
    button.className = 'item';
    button.role = 'menuitem';
    button.tabIndex = -1;
    button.append(item.label);
    if (item.shortcut) {
      const keys = document.createElement('kbd');
      keys.textContent = item.shortcut;
      button.append(keys);
    }
    button.addEventListener('pointerenter', () => button.focus());
    button.addEventListener('click', () => {
      close();
      events.leave();
      events.choose(item.id);
    });
    return button;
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
    // By keyboard, and for a reader of the screen; a pointer has opened it before.
    head.addEventListener('click', (event) => {
      if (event.detail > 0) return;
      open(head, menu.items);
      items()[0]?.focus();
    });
    place.append(head);
    return place;
  }

  function move(list: HTMLButtonElement[], step: number): void {
    const at = list.indexOf(document.activeElement as HTMLButtonElement);
    list.at((at === -1 && step < 0 ? at : at + step) % list.length)?.focus();
  }

  function moveHead(step: number): void {
    const wasOpen = openHead();
    if (wasOpen) wasOpen.focus();
    close();
    move(heads(), step);
    if (wasOpen) (document.activeElement as HTMLButtonElement).click();
  }

  bar.addEventListener('keydown', (event) => {
    const inMenu = openHead() !== undefined;
    const moves: Record<string, () => void> = {
      ArrowRight: () => moveHead(1),
      ArrowLeft: () => moveHead(-1),
      ArrowDown: () => (inMenu ? move(items(), 1) : (document.activeElement as HTMLElement).click()),
      ArrowUp: () => move(items(), -1),
      Home: () => (inMenu ? items() : heads())[0]?.focus(),
      End: () => (inMenu ? items() : heads()).at(-1)?.focus(),
      Escape: leave,
      Tab: leave,
    };
    if (!Object.hasOwn(moves, event.key)) return;
    event.preventDefault();
    moves[event.key]!();
  });

  function leave(): void {
    close();
    events.leave();
  }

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
