// The whole application menu in the interface language. On macOS it names also what only a menu bar of the system can do,
// such as Services and Speech, for a shell that has one. The browser's window draws its menu itself, without those.
import { APP_NAME, type MessageKey } from '@orvane/shared';
import type { Menu, MenuItem, MenuRole } from '../shell/shell.ts';
import { t } from '../words/words.ts';

interface MenuSurroundings {
  platform: string;
  packaged: boolean;
}

export function menuTemplate({ platform, packaged }: MenuSurroundings): Menu[] {
  const mac = platform === 'darwin';
  const quit: MenuItem = { label: t('menu.quit', { platform, app: APP_NAME }), role: 'quit' };
  const application: Menu = {
    label: APP_NAME,
    items: [
      item('menu.app.about', 'about'),
      'separator',
      item('menu.app.services', 'services'),
      'separator',
      item('menu.app.hide', 'hide'),
      item('menu.app.hideOthers', 'hideOthers'),
      item('menu.app.showAll', 'showAll'),
      'separator',
      quit,
    ],
  };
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
    {
      label: t('menu.edit.substitutions'),
      items: [
        item('menu.edit.showSubstitutions', 'showSubstitutions'),
        item('menu.edit.smartQuotes', 'toggleSmartQuotes'),
        item('menu.edit.smartDashes', 'toggleSmartDashes'),
        item('menu.edit.textReplacement', 'toggleTextReplacement'),
      ],
    },
    {
      label: t('menu.edit.speech'),
      items: [
        item('menu.edit.startSpeaking', 'startSpeaking'),
        item('menu.edit.stopSpeaking', 'stopSpeaking'),
      ],
    },
  ];
}

function item<R extends MenuRole>(key: MessageKey, role: R): { label: string; role: R } {
  return { label: t(key, { app: APP_NAME }), role };
}
