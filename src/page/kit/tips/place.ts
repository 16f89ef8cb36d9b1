// Where a tip's bubble stands beside its trigger.

/** Between trigger and bubble. */
const TIP_GAP = 6;
/** The least distance from the window's edges. */
const TIP_EDGE = 8;

interface Size {
  width: number;
  height: number;
}

interface Place {
  left: number;
  top: number;
  above: boolean;
}

/** Below the trigger and centred on it; above where there is no room; never past the window's edges. */
export function placeTip(trigger: Size & { left: number; top: number }, bubble: Size, viewport: Size): Place {
  const centred = trigger.left + trigger.width / 2 - bubble.width / 2;
  const left = Math.max(TIP_EDGE, Math.min(centred, viewport.width - TIP_EDGE - bubble.width));
  const below = trigger.top + trigger.height + TIP_GAP;
  const lowest = viewport.height - TIP_EDGE - bubble.height;
  if (below <= lowest) return { left, top: below, above: false };
  const flipped = trigger.top - bubble.height - TIP_GAP;
  if (flipped >= TIP_EDGE) return { left, top: flipped, above: true };
  return { left, top: Math.max(TIP_EDGE, lowest), above: false };
}
