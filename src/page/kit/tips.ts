// Tips: an element declares its own with `tipProps`, and one layer shows them all.
export {
  readTip,
  type ShownTip,
  type TipContent,
  type TipItem,
  type TipStop,
  type TipTone,
  tipItem,
  tipProps,
  tipStop,
  tipsWithin,
  tipText,
} from './tips/content.ts';
export { HOVER_INTENT_MS, SCAN_WINDOW_MS, TIP_CONTROLS } from './tips/keeper.ts';
export { placeTip, TIP_EDGE, TIP_GAP } from './tips/place.ts';
export { SpokenTip } from './tips/SpokenTip.tsx';
export { TipLayer } from './tips/TipLayer.tsx';
