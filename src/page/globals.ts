// What the page's types know beyond its libraries: the bridge's global, and styles that carry values for a style sheet.
import type { OrvaneBridge } from '../bridge/bridge.ts';

declare global {
  /** Handed over by the bridge script; missing in a plain browser tab. */
  var orvane: OrvaneBridge | undefined;
}

declare module 'react' {
  interface CSSProperties {
    [value: `--${string}`]: string | number | undefined;
  }
}
