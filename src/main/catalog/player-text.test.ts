/*
 * Checks that playerTexts replaces control and direction characters with visible signs, leaves
 * right-to-left letters alone, and passes null through.
 */
import { expect, it } from 'vitest';
import { playerTexts } from './player-text.ts';

it.each([
  ['clears the screen', '\u001b[2J', '␛[2J'],
  ['begins a line', 'a\nb\u2028c', 'a␊b\ufffdc'],
  ['turns round what follows', 'a\u202eb\u2069', 'a\ufffdb\ufffd'],
  ['is written from right to left', 'محمد', 'محمد'],
])('a name that %s can be shown', (_, name, shown) => {
  expect(playerTexts({ displayName: name, guild: name, region: null })).toEqual({
    displayName: shown,
    guild: shown,
    region: null,
  });
});
