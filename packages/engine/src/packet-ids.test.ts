/*
 * Walks the ids 0 to 2999 and joins neighbouring hits into runs, so that an id wrongly added or
 * dropped shows as a changed range.
 */
import { expect, test } from 'vitest';
import { arenaPacket } from './packet-ids.ts';

test('arena and battle packets are told from the lobby by their ids', () => {
  const ranges: [first: number, last: number][] = [];
  for (let id = 0; id < 3000; id++) {
    if (!arenaPacket(id)) continue;
    const open = ranges.at(-1);
    if (open?.[1] === id - 1) open[1] = id;
    else ranges.push([id, id]);
  }
  expect(ranges).toEqual([
    [210, 211],
    [600, 699],
    [1609, 1609],
    [1627, 1647],
    [1682, 1682],
    [1687, 1694],
    [1697, 1699],
  ]);
});
