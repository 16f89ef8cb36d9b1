// Where a tip's bubble stands beside its trigger.

/** Between trigger and bubble. */
const TIP_GAP = 6;
/** The least distance from the window's edges. */
const TIP_EDGE = 8;
/** A bubble narrower than this would be a column of single words. */
const LEAST_WIDTH = 190;

interface Size {
  width: number;
  height: number;
}

type Box = Size & { left: number; top: number };

interface Place {
  left: number;
  top: number;
  /** Whether it stands above the trigger, so that a test need not work it out. */
  above: boolean;
}

/** Below the trigger and centred on it; above where there is no room; never past the window's edges. */
export function placeTip(trigger: Box, bubble: Size, viewport: Size): Place {
  const left = centred(trigger, bubble, viewport);
  const below = trigger.top + trigger.height + TIP_GAP;
  const lowest = viewport.height - TIP_EDGE - bubble.height;
  if (below <= lowest) return { left, top: below, above: false };
  const flipped = trigger.top - bubble.height - TIP_GAP;
  if (flipped >= TIP_EDGE) return { left, top: flipped, above: true };
  return { left, top: Math.max(TIP_EDGE, lowest), above: false };
}

/** Above the trigger wherever there is room: for the heads and the first row of a table, whose other rows stay in sight. */
export function placeAbove(trigger: Box, bubble: Size, viewport: Size): Place {
  const top = trigger.top - bubble.height - TIP_GAP;
  if (top < TIP_EDGE) return placeTip(trigger, bubble, viewport);
  return { left: centred(trigger, bubble, viewport), top, above: true };
}

/** Before a row's first cell and level with it: the whole table stays in sight. */
export function placeBeside(row: Box, bubble: Size, viewport: Size): Place {
  const lowest = viewport.height - TIP_EDGE - bubble.height;
  const top = Math.max(TIP_EDGE, Math.min(row.top, lowest));
  return { left: row.left - TIP_GAP - bubble.width, top, above: false };
}

/** How wide a bubble may be between the window's edge and a table's row; null where that is too little. */
export function roomBeside(row: Pick<Box, 'left'>): number | null {
  const room = row.left - TIP_GAP - TIP_EDGE;
  return room < LEAST_WIDTH ? null : room;
}

function centred(trigger: Box, bubble: Size, viewport: Size): number {
  const left = trigger.left + trigger.width / 2 - bubble.width / 2;
  return Math.max(TIP_EDGE, Math.min(left, viewport.width - TIP_EDGE - bubble.width));
}
