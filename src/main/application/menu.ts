// The application menu in the interface language. On macOS it also lists entries that only the system's own menu bar
// can show, such as Services. Today's window draws its menu itself, and leaves them out.
import { APP_NAME, type MessageKey } from '@orvane/shared';
import type { Menu, MenuItem, MenuRole, SystemItem } from '../shell/shell.ts';
import { t } from '../words/words.ts';

/**
 * Builds the whole menu as plain data from the platform and from whether the application is
 * packaged. Nothing is kept between calls: labels are translated while the template is built, so
 * the caller must build it anew after a change of language. Entries the window can carry out get a
 * role from `item`, while `systemItem` makes entries that have a label and perhaps entries of
 * their own, but no role.
 */
interface MenuSurroundings {
  platform: string;
  packaged: boolean;
}

export function menuTemplate({ platform, packaged }: MenuSurroundings): Menu[] {
  const mac = platform === 'darwin';
  // Placed exactly once: at the end of the application menu on macOS, and as the only entry of the
  // File menu elsewhere, where macOS has "close" instead.
  const quit: MenuItem = { label: t('menu.quit', { platform, app: APP_NAME }), role: 'quit' };
  const application: Menu = {
    label: APP_NAME,
    items: [
      item('menu.app.about', 'about'),
      'separator',
      systemItem('menu.app.services'),
      'separator',
      systemItem('menu.app.hide'),
      systemItem('menu.app.hideOthers'),
      systemItem('menu.app.showAll'),
      'separator',
      quit,
    ],
  };
  // On macOS this gives five menus, elsewhere four, as the application menu is left out. The
  // developer tools are listed only when the application is not packaged.
  return [
    ...(mac ? [application] : []),
    { label: t('menu.file'), items: [mac ? item('menu.file.closeWindow', 'close') : quit] },
    { label: t('menu.edit'), items: editItems(mac) },
    {
      label: t('menu.view'),
      items: [
        item('menu.view.reload', 'reload'),
        item('menu.view.forceReload', 'forceReload'),
        ...(packaged ? [] : [item('menu.view.toggleDevTools', 'toggleDevTools')]),
        'separator',
        item('menu.view.actualSize', 'resetZoom'),
        item('menu.view.zoomIn', 'zoomIn'),
        item('menu.view.zoomOut', 'zoomOut'),
        'separator',
        item('menu.view.toggleFullScreen', 'toggleFullScreen'),
      ],
    },
    {
      label: t('menu.window'),
      items: [
        item('menu.window.minimize', 'minimize'),
        item('menu.window.zoom', 'zoom'),
        mac ? item('menu.window.front', 'front') : item('menu.window.close', 'close'),
      ],
    },
  ];
}

/**
 * Keeps one order for both cases: elsewhere the 6 common entries, separator included, are followed
 * directly by the 2 last ones, which makes 8. On macOS the paste variant goes between them, and a
 * separator and two submenus follow, which makes 12.
 */
function editItems(mac: boolean): MenuItem[] {
  const common: MenuItem[] = [
    item('menu.edit.undo', 'undo'),
    item('menu.edit.redo', 'redo'),
    'separator',
    item('menu.edit.cut', 'cut'),
    item('menu.edit.copy', 'copy'),
    item('menu.edit.paste', 'paste'),
  ];
  const end = [item('menu.edit.delete', 'delete'), item('menu.edit.selectAll', 'selectAll')];
  if (!mac) return [...common, ...end];
  return [
    ...common,
    item('menu.edit.pasteAndMatchStyle', 'pasteAndMatchStyle'),
    ...end,
    'separator',
    systemItem(
      'menu.edit.substitutions',
      systemItem('menu.edit.showSubstitutions'),
      systemItem('menu.edit.smartQuotes'),
      systemItem('menu.edit.smartDashes'),
      systemItem('menu.edit.textReplacement'),
    ),
    systemItem(
      'menu.edit.speech',
      systemItem('menu.edit.startSpeaking'),
      systemItem('menu.edit.stopSpeaking'),
    ),
  ];
}

/**
 * The application's name is passed for every key, so a text may use it without the caller knowing
 * which ones do.
 */
function item(key: MessageKey, role: MenuRole): MenuItem {
  return { label: t(key, { app: APP_NAME }), role };
}

/**
 * The further arguments become the submenu; without them `items` is an empty list, not undefined.
 */
function systemItem(key: MessageKey, ...items: SystemItem[]): SystemItem {
  return { label: t(key, { app: APP_NAME }), items };
}
