// The application menu: what of it the window can show, and which keys choose its entries.
import type { EditRole, MenuRole, WindowRole } from '../../bridge/json-channel.ts';
import type { DrawnItem, DrawnMenu } from '../../window/window-calls.ts';
import type { Menu, MenuItem } from './shell.ts';

/** The keys of each role, the first as shown. "mod" is Command on macOS and Ctrl elsewhere. */
const WINDOW_KEYS: Readonly<Record<WindowRole, readonly string[]>> = {
  about: [],
  quit: ['mod+q'],
  close: ['mod+w'],
  reload: ['mod+r', 'f5'],
  forceReload: ['mod+shift+r'],
  toggleDevTools: ['mod+shift+i', 'f12'],
  resetZoom: ['mod+0'],
  zoomIn: ['mod+plus'],
  zoomOut: ['mod+minus'],
  toggleFullScreen: ['f11'],
  minimize: ['mod+m'],
  zoom: [],
  front: [],
};
const EDIT_KEYS: Readonly<Record<EditRole, readonly string[]>> = {
  undo: ['mod+z'],
  redo: ['mod+shift+z'],
  cut: ['mod+x'],
  copy: ['mod+c'],
  paste: ['mod+v'],
  pasteAndMatchStyle: ['mod+shift+v'],
  delete: [],
  selectAll: ['mod+a'],
};
const ROLE_KEYS = { ...WINDOW_KEYS, ...EDIT_KEYS };

export interface BuiltMenu {
  drawn: DrawnMenu[];
  /** The entries that do something to text, for the menu of a right click. */
  forText: DrawnItem[];
  /** By key, as "mod+shift+r". */
  keys: Map<string, MenuRole>;
}

export function buildMenu(menus: readonly Menu[], platform: string): BuiltMenu {
  const drawn = menus
    .map(({ label, items }) => ({ label, items: tidy(items.flatMap((item) => drawItem(item, platform))) }))
    .filter(({ items }) => items.length > 0);
  const items = drawn.flatMap((menu) => menu.items);
  const roles = items.flatMap((item) => (item === 'separator' ? [] : item.role));
  return {
    drawn,
    forText: tidy(items.filter((item) => item === 'separator' || Object.hasOwn(EDIT_KEYS, item.role))),
    keys: new Map(roles.flatMap((role) => ROLE_KEYS[role].map((key) => [key, role]))),
  };
}

/** Empty for an entry that only the system's own menu bar can show. */
function drawItem(item: MenuItem, platform: string): DrawnItem[] {
  if (item === 'separator') return [item];
  if (!('role' in item)) return [];
  const { label, role } = item;
  const [key] = ROLE_KEYS[role];
  return [{ label, role, shortcut: key === undefined ? '' : keyLabel(key, platform) }];
}

/** No separator at either end, and never two together. */
function tidy(items: readonly DrawnItem[]): DrawnItem[] {
  const kept = items.filter((item, index) => item !== 'separator' || items[index - 1] !== 'separator');
  if (kept[0] === 'separator') kept.shift();
  if (kept.at(-1) === 'separator') kept.pop();
  return kept;
}

const KEY_SIGNS: Readonly<Record<string, string>> = { mod: 'Ctrl', shift: 'Shift', plus: '+', minus: '-' };
const MAC_SIGNS: Readonly<Record<string, string>> = { mod: '⌘', shift: '⇧', plus: '+', minus: '-' };

/** A key as this system writes it: "Ctrl+Shift+R", "⇧⌘R". */
function keyLabel(key: string, platform: string): string {
  const isMac = platform === 'darwin';
  const signs = isMac ? MAC_SIGNS : KEY_SIGNS;
  const parts = (isMac ? key.replace('mod+shift', 'shift+mod') : key).split('+');
  return parts.map((part) => signs[part] ?? part.toUpperCase()).join(isMac ? '' : '+');
}
