import { expect, test } from 'vitest';
import { buildMenu } from './menu-keys.ts';
import type { Menu } from './shell.ts';

const MENUS: Menu[] = [
  {
    label: 'App',
    items: [{ label: 'Services', items: [] }, 'separator', { label: 'Hide', items: [] }],
  },
  {
    label: 'Edit',
    items: [
      { label: 'Show all', items: [] },
      'separator',
      { label: 'Redo', role: 'redo' },
      'separator',
      { label: 'Speech', items: [{ label: 'Start', items: [] }] },
      'separator',
      { label: 'Front', role: 'front' },
      { label: 'In', role: 'zoomIn' },
    ],
  },
];

test('what only the system can do is left out, with the separators around it', () => {
  const { drawn, keys } = buildMenu(MENUS, 'linux');
  expect(drawn).toEqual([
    {
      label: 'Edit',
      items: [
        { label: 'Redo', role: 'redo', shortcut: 'Ctrl+Shift+Z' },
        'separator',
        { label: 'Front', role: 'front', shortcut: '' },
        { label: 'In', role: 'zoomIn', shortcut: 'Ctrl++' },
      ],
    },
  ]);
  expect(keys.get('mod+plus')).toBe('zoomIn');
});

test('macOS writes its keys as signs', () => {
  const [edit] = buildMenu(MENUS, 'darwin').drawn;
  expect(edit?.items[0]).toMatchObject({ shortcut: '⇧⌘Z' });
});
