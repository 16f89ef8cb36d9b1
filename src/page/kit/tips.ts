// Tips: small bubbles with an explanation. An element gets one with `tipProps`, and `TipLayer` shows it.
export {
  readTip,
  type TipAttributes,
  type TipContent,
  type TipTone,
  tipItem,
  tipProps,
  tipStop,
  tipsWithin,
  tipText,
} from './tips/content.ts';
export { SpokenTip } from './tips/SpokenTip.tsx';
export { TipLayer } from './tips/TipLayer.tsx';
