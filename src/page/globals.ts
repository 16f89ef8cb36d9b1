// Types for the page: the global `orvane`, and custom properties such as `--value` in a `style`.
import type { OrvaneBridge } from '../bridge/bridge.ts';

declare global {
  /** Set by the bridge script; missing in a plain browser tab. */
  var orvane: OrvaneBridge | undefined;
}

declare module 'react' {
  interface CSSProperties {
    [value: `--${string}`]: string | number | undefined;
  }
}
