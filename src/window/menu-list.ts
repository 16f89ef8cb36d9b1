// The entries of an open menu, by mouse and by keyboard.
import type { MenuRole } from '../bridge/json-channel.ts';
import type { DrawnItem } from './window-calls.ts';

/** Draws a menu. The caller puts it into the document. */
export function drawMenuList(
  label: string,
  entries: readonly DrawnItem[],
  choose: (role: MenuRole) => void,
): HTMLElement {
  const menu = document.createElement('div');
  menu.role = 'menu';
  menu.ariaLabel = label;
  menu.append(...entries.map((entry) => drawItem(entry, choose)));
  return menu;
}

function drawItem(item: DrawnItem, choose: (role: MenuRole) => void): HTMLElement {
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
  button.addEventListener('click', () => choose(item.role));
  return button;
}

export function menuItems(place: HTMLElement): HTMLButtonElement[] {
  return [...place.querySelectorAll<HTMLButtonElement>('.item')];
}

/** Moves the focus on in a list. After the last entry comes the first one. */
export function moveFocus(list: readonly HTMLButtonElement[], step: number): void {
  const at = list.indexOf(document.activeElement as HTMLButtonElement);
  // From outside the list, a step back leads to its end.
  const next = at === -1 && step < 0 ? -1 : at + step;
  list.at(next % list.length)?.focus();
}

/** Lies between an open menu and everything else, so that a press beside the menu only closes it. */
export function menuCover(onPress: () => void): HTMLElement {
  const cover = document.createElement('div');
  cover.className = 'cover';
  cover.addEventListener('pointerdown', (event) => {
    event.preventDefault();
    onPress();
  });
  return cover;
}

/** Calls the action of a pressed key, if it has one here, in place of what the browser does with the key. */
export function onKeys(place: HTMLElement, actions: Readonly<Record<string, () => void>>): void {
  place.addEventListener('keydown', (event) => {
    if (!Object.hasOwn(actions, event.key)) return;
    event.preventDefault();
    actions[event.key]!();
  });
}
