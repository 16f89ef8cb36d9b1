// Computes where a tip's bubble is placed.

/** The distance between trigger and bubble. */
const TIP_GAP = 6;
/** The least distance between the bubble and the window's edges. */
const TIP_EDGE = 8;
/** The least width of a bubble beside a row. With less, it would be a column of single words. */
const LEAST_WIDTH = 190;

interface Size {
  width: number;
  height: number;
}

type Box = Size & { left: number; top: number };

interface Place {
  left: number;
  top: number;
}

/**
 * Below the trigger and centred, or above if there is no room below. Never past the window's edges. `above` tells which
 * it is; the bubble looks the same either way.
 */
export function placeTip(trigger: Box, bubble: Size, viewport: Size): Place & { above: boolean } {
  const left = centred(trigger, bubble, viewport);
  const below = trigger.top + trigger.height + TIP_GAP;
  const lowest = viewport.height - TIP_EDGE - bubble.height;
  if (below <= lowest) return { left, top: below, above: false };
  const flipped = trigger.top - bubble.height - TIP_GAP;
  if (flipped >= TIP_EDGE) return { left, top: flipped, above: true };
  return { left, top: Math.max(TIP_EDGE, lowest), above: false };
}

/** Above the trigger if there is room. For a table's heads and first row, so that the other rows stay in sight. */
export function placeAbove(trigger: Box, bubble: Size, viewport: Size): Place {
  const top = trigger.top - bubble.height - TIP_GAP;
  if (top < TIP_EDGE) return placeTip(trigger, bubble, viewport);
  return { left: centred(trigger, bubble, viewport), top };
}

/** To the left of a table's row, so that the whole table stays in sight. */
export function placeBeside(row: Box, bubble: Size, viewport: Size): Place {
  const lowest = viewport.height - TIP_EDGE - bubble.height;
  const top = Math.max(TIP_EDGE, Math.min(row.top, lowest));
  return { left: row.left - TIP_GAP - bubble.width, top };
}

/** How wide a bubble to the left of a row may be, or null if there is too little room. */
export function roomBeside(row: Pick<Box, 'left'>): number | null {
  const room = row.left - TIP_GAP - TIP_EDGE;
  return room < LEAST_WIDTH ? null : room;
}

function centred(trigger: Box, bubble: Size, viewport: Size): number {
  const left = trigger.left + trigger.width / 2 - bubble.width / 2;
  return Math.max(TIP_EDGE, Math.min(left, viewport.width - TIP_EDGE - bubble.width));
}
