// Tips: an element declares its own with `tipProps`, and one layer shows them all.
export {
  readTip,
  type TipContent,
  type TipStop,
  type TipTone,
  tipItem,
  tipProps,
  tipStop,
  tipsWithin,
  tipText,
} from './tips/content.ts';
export { SpokenTip } from './tips/SpokenTip.tsx';
export { TipLayer } from './tips/TipLayer.tsx';
